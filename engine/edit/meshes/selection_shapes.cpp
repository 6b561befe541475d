#include "engine/edit/meshes/selection_shapes.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numeric>

#include "engine/edit/core/instances.h"
#include "engine/geometry/point_tree.h"
#include "engine/geometry/rigid_fit.h"
#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/smooth_seams.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/scene_record.h"

namespace {

// In the vertex keys as well.
void MoveVertex(Object3D& mesh, int vertex, const Vec3& way) {
    SetPosition(mesh.vertices[vertex], Position(mesh.vertices[vertex]) + way);
    for (VertexKey& key : mesh.keys) {
        key.vertices[vertex].position += way;
    }
}

struct SelectedHeights {
    float low = 0, high = 0, mean = 0;
};

// Upward, so the sign of y is turned.
SelectedHeights HeightsOfSelected(const Object3D& mesh, float sign) {
    std::vector<float> heights;
    for (const ObjectVertex& vertex : mesh.vertices) {
        if (vertex.keyFlag != 0) {
            heights.push_back(vertex.y * sign);
        }
    }
    const auto [low, high] = std::ranges::minmax(heights);
    return {low, high,
            std::reduce(heights.begin(), heights.end()) / static_cast<float>(heights.size())};
}

// Each stage adds a tenth to what lies beyond its height.
void Stretch(Object3D& mesh, float sign) {
    constexpr float mostStages = 16, stretch = 0.1f;
    const SelectedHeights selected = HeightsOfSelected(mesh, sign);
    float end = selected.mean;
    for (const ObjectVertex& vertex : mesh.vertices) {
        end = std::max(end, vertex.y * sign);
    }
    const float thickness = selected.high - selected.low;
    const float stages =
        thickness > 0 ? std::min((end - selected.mean) / thickness + 1, mostStages) : 0;
    const int count = static_cast<int>(stages);
    for (int stage = 0; stage < count; stage++) {
        const float from = selected.mean + static_cast<float>(stage) * (end - selected.mean) /
                                               static_cast<float>(count);
        for (int i = 0; i < VertexCount(mesh); i++) {
            if (const float beyond = mesh.vertices[i].y * sign - from; beyond > 0) {
                MoveVertex(mesh, i, {0, beyond * stretch * sign, 0});
            }
        }
    }
}

// ---- Fits

struct SelectedPoints {
    std::vector<int> vertices;
    std::vector<Vec3> places; // in the world
    Vec3 centre;
};

SelectedPoints TakeSelected(Object3D& mesh) {
    SelectedPoints points;
    TransformObjectVertices(mesh);
    for (int i = 0; i < VertexCount(mesh); i++) {
        if (mesh.vertices[i].keyFlag != 0) {
            points.vertices.push_back(i);
            points.places.push_back(mesh.vertices[i].calcPosition);
        }
    }
    for (const Vec3& place : points.places) {
        points.centre += place * (1.0f / static_cast<float>(points.places.size()));
    }
    return points;
}

void MoveCentreTo(SelectedPoints& points, const Vec3& centre) {
    for (Vec3& place : points.places) {
        place += centre - points.centre;
    }
}

void PlaceInWorld(Object3D& mesh, const SelectedPoints& points) {
    Mat4 toObject;
    Mat4Inverse(toObject, StandingPlacement(mesh));
    for (size_t i = 0; i < points.vertices.size(); i++) {
        const int vertex = points.vertices[i];
        MoveVertex(mesh, vertex,
                   Transformed(points.places[i], toObject) - Position(mesh.vertices[vertex]));
    }
    ComputeNormalsKeepingSeams(mesh);
    mesh.changed = true;
}

// ---- Similar objects

bool LooksLike(const Object3D& a, const Object3D& b) {
    const auto isSameFace = [](const ObjectFace& first, const ObjectFace& second) {
        return first.n0 == second.n0 && first.n1 == second.n1 && first.n2 == second.n2 &&
               first.nt == second.nt;
    };
    const auto isSameVertex = [](const ObjectVertex& first, const ObjectVertex& second) {
        return Position(first) == Position(second);
    };
    return a.envMapped == b.envMapped && std::ranges::equal(a.faces, b.faces, isSameFace) &&
           std::ranges::equal(a.vertices, b.vertices, isSameVertex);
}

// ---- Contours

// Numbers the regions whose faces turn by less than 20 degrees from one to the next, from 0. Each
// takes the free faces around it.
std::vector<int> FindSmoothRegions(const Object3D& mesh, std::vector<int>& sizes) {
    constexpr float leastCosine = 0.94f;
    const std::unique_ptr<Object3D> copy = DuplicateObject3D(mesh);
    BuildFaceNeighboursWelded(*copy);
    std::vector<int> regionOf(mesh.faces.size(), -1);
    for (int start = 0; start < FaceCount(mesh); start++) {
        if (regionOf[start] >= 0) {
            continue;
        }
        const auto region = static_cast<int>(sizes.size());
        std::vector<int> faces = {start};
        regionOf[start] = region;
        const auto spread = [&](size_t i, float least) {
            for (const int next : copy->faces[faces[i]].neighbour) {
                if (next >= 0 && regionOf[next] < 0 &&
                    Vec3Dot(copy->faces[next].normal, copy->faces[faces[i]].normal) > least) {
                    regionOf[next] = region;
                    faces.push_back(next);
                }
            }
        };
        for (size_t i = 0; i < faces.size(); i++) {
            spread(i, leastCosine);
        }
        for (size_t i = 0, count = faces.size(); i < count; i++) {
            spread(i, -2);
        }
        sizes.push_back(static_cast<int>(faces.size()));
    }
    return regionOf;
}

// Up to the first that is much smaller than the one before it, or than the object.
std::vector<char> FindLargestRegions(const std::vector<int>& sizes, int faceCount) {
    constexpr int sharpDrop = 4, smallestPart = 16;
    std::vector<int> bySize(sizes.size());
    std::iota(bySize.begin(), bySize.end(), 0);
    std::ranges::stable_sort(bySize, std::greater(), [&](int region) { return sizes[region]; });
    std::vector<char> isLarge(sizes.size());
    for (int before = faceCount; const int region : bySize) {
        if (sizes[region] * smallestPart < faceCount ||
            (region != bySize.front() && sizes[region] * sharpDrop < before)) {
            break;
        }
        isLarge[region] = 1;
        before = sizes[region];
    }
    return isLarge;
}

} // namespace

Outcome StretchFromSelected(Edit& edit, bool up) {
    const std::optional<ObjectRef> current = CurrentObject(edit.scene);
    if (!edit.scene.vertexSelectMode || !current ||
        !HasSelectedVertices(ObjectOf(edit.scene, *current))) {
        return Refused("You must select a volum of vertices");
    }
    Object3D& mesh = ObjectOf(edit.scene, *current);
    Stretch(mesh, up ? -1.0f : 1.0f);
    for (ObjectVertex& vertex : mesh.vertices) {
        vertex.keyFlag = 0;
    }
    ComputeNormalsKeepingSeams(mesh);
    mesh.changed = true;
    return Done("APPLY STRETCH");
}

Outcome FitSelected(Edit& edit) {
    constexpr float farthest = 100;
    const std::vector<ObjectRef> target = SingleTarget(edit.scene);
    const std::optional<ObjectRef> second = SecondObject(edit.scene);
    if (target.empty() || !second || *second == target.front()) {
        return NothingToDo();
    }
    for (const ObjectRef object : {target.front(), *second}) {
        if (Outcome checked = CheckOwnMeshes(edit.scene, {object}); !IsDone(checked)) {
            return checked;
        }
    }
    Object3D& mesh = ObjectOf(edit.scene, target.front());
    Object3D& other = ObjectOf(edit.scene, *second);
    SelectedPoints moved = TakeSelected(mesh), goal = TakeSelected(other);
    if (moved.vertices.empty() || goal.vertices.empty()) {
        return NoVerticesSelected();
    }
    const Vec3 middle = (moved.centre + goal.centre) * 0.5f;
    if (!std::isfinite(middle.x + middle.y + middle.z)) {
        return Refused("Nan found in vertices, can not proceed. Clean the mesh.");
    }
    JournalLine(edit, "FIT SELECTED");
    MoveCentreTo(moved, middle);
    MoveCentreTo(goal, middle);
    const Mat4 fit = FitPointsRigid(moved.places, goal.places);
    const NearestPointTree tree(goal.places);
    for (Vec3& place : moved.places) {
        place = Transformed(place, fit);
        const Vec3& nearest = goal.places[tree.Nearest(place)];
        place = Vec3Length(nearest - place) < farthest ? nearest : place;
    }
    PlaceInWorld(mesh, moved);
    PlaceInWorld(other, goal);
    return Done("FIT SELECTED");
}

Outcome SelectGroupingForSimilars(Edit& edit) {
    SceneRecord& scene = edit.scene;
    const std::vector<ObjectRef> target = SingleTarget(scene);
    if (target.empty() || !target.front().added || scene.superRender) {
        return NothingToDo();
    }
    const Object3D& mesh = MeshOf(scene, target.front());
    for (const ObjectRef object : AllObjects(scene, true)) {
        const Object3D& other = MeshOf(scene, object);
        StateOf(scene, object).selected = &other == &mesh || LooksLike(mesh, other);
    }
    scene.multiSelectMode = true;
    return Done("SELECTION");
}

Outcome SelectContours(Edit& edit) {
    const std::vector<ObjectRef> target = SingleTarget(edit.scene);
    if (target.empty()) {
        return NothingToDo();
    }
    JournalLine(edit, "SELECT CONTOURS");
    Object3D& mesh = ObjectOf(edit.scene, target.front());
    std::vector<int> sizes;
    const std::vector<int> regionOf = FindSmoothRegions(mesh, sizes);
    const std::vector<char> isLarge = FindLargestRegions(sizes, FaceCount(mesh));
    for (ObjectVertex& vertex : mesh.vertices) {
        vertex.keyFlag = 0;
    }
    for (int i = 0; i < FaceCount(mesh); i++) {
        for (int corner = 0; corner < 3 && isLarge[regionOf[i]] == 0; corner++) {
            mesh.vertices[Corner(mesh.faces[i], corner)].keyFlag = 1;
        }
    }
    mesh.changed = true;
    return Done();
}
