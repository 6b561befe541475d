#include "engine/edit/shaping/metaball_balls.h"

#include <algorithm>
#include <array>
#include <cmath>

#include "engine/edit/core/fixed_messages.h"
#include "engine/edit/core/instances.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/meshes/volume_booleans.h"
#include "engine/edit/objects/creation.h"
#include "engine/edit/objects/object_motion.h"
#include "engine/math/axes.h"
#include "engine/mesh/bounding_tree.h"
#include "engine/mesh/face_tags.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/nearest_hit.h"
#include "engine/mesh/object_bounds.h"
#include "engine/mesh/transforms.h"
#include "engine/mesh/vertex_helpers.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"
#include "engine/shapes/spheres.h"

namespace {

// ---- One ball or tube for an object

bool AddBallOfObject(SceneRecord& scene, ObjectRef object) {
    constexpr float tubeProportion = 1.5f;
    const std::unique_ptr<Object3D> mesh = CopyOfShown(scene, object);
    for (ObjectFace& face : mesh->faces) {
        face.tag = 1;
    }
    BakeObjectTransform(*mesh);
    const std::unique_ptr<BoundingTreeNode> box = ComputeTaggedFacesBox(*mesh, 1);
    std::array<float, 3> halves;
    Vec3 centre = box->centre;
    for (int axis = 0; axis < 3; axis++) {
        halves[axis] = (box->maxExtent[axis] - box->minExtent[axis]) / 2;
        centre += box->axes[axis] * ((box->maxExtent[axis] + box->minExtent[axis]) / 2);
    }
    // Without a single longest side the last one counts.
    const int main = halves[0] > std::max(halves[1], halves[2])   ? 0
                     : halves[1] > std::max(halves[0], halves[2]) ? 1
                                                                  : 2;
    const float across = std::hypot(halves[(main + 1) % 3], halves[(main + 2) % 3]);
    const Vec3 way = box->axes[main] * halves[main];
    return halves[main] > tubeProportion * across
               ? AddLinkedMetaballBallPair(scene, centre - way, centre + way, across / 2)
               : AddMetaballBall(scene, centre, across / 2);
}

// ---- A grid of balls for an object

struct Columns {
    int count = 1;
    bool isWide = false, isMiddling = false;

    explicit Columns(float extent) {
        constexpr int narrow = 3, most = 6;
        const int wanted = extent < most ? static_cast<int>(extent) + 1 : most + 1;
        isWide = wanted > most;
        isMiddling = wanted > narrow && !isWide;
        count = std::min(wanted, most);
    }
    // The outer ones, and some between them.
    bool IsKept(int column) const {
        return column == 0 || column == count - 1 || (isMiddling && column == count / 2) ||
               (isWide && (column == 2 || column == 4));
    }
};

// Where a vertical line meets the object, each height once.
std::vector<float> HeightsAt(const Object3D& mesh, const ObjectBounds& bounds, float x, float z) {
    const float margin = 1 + bounds.max.y - bounds.min.y;
    const Vec3 from = {x, bounds.min.y - margin, z}, to = {x, bounds.max.y + margin, z};
    std::vector<float> heights;
    for (const FaceMeeting& meeting : FindFacesOnProbe(mesh, MakeFaceProbe(from, to))) {
        heights.push_back(from.y + meeting.distance);
    }
    std::ranges::sort(heights);
    const auto isSame = [&](float a, float b) { return b - a < SMALL_EPSILON * margin; };
    heights.erase(std::unique(heights.begin(), heights.end(), isSame), heights.end());
    return heights;
}

bool FillWithBalls(SceneRecord& scene, ObjectRef object) {
    constexpr float ballRadius = 0.5f, ballShare = 0.15f;
    const std::unique_ptr<Object3D> mesh = CopyOfShown(scene, object);
    const ObjectBounds bounds = ComputeObjectWorldBounds(*mesh);
    const Vec3 extent = bounds.max - bounds.min;
    const Columns columns(extent.x), rows(extent.z);
    const float layers = std::max(1.f, std::floor((std::floor(extent.y) + 1) / 2));
    const float cellX = extent.x / static_cast<float>(columns.count);
    const float cellZ = extent.z / static_cast<float>(rows.count);
    const float cell = std::max({cellX, cellZ, extent.y / layers});

    std::vector<std::vector<float>> heights;
    for (int k = 0; k < columns.count; k++) {
        for (int l = 0; l < rows.count; l++) {
            heights.push_back(HeightsAt(*mesh, bounds,
                                        bounds.min.x + (static_cast<float>(k) + 0.5f) * cellX,
                                        bounds.min.z + (static_cast<float>(l) + 0.5f) * cellZ));
        }
    }
    const auto isEmpty = [&](int k, int l) {
        return k >= 0 && l >= 0 && k < columns.count && l < rows.count &&
               heights[k * rows.count + l].empty();
    };
    std::vector<Vec3> centres;
    for (int k = 0; k < columns.count; k++) {
        for (int l = 0; l < rows.count; l++) {
            const std::vector<float>& hits = heights[k * rows.count + l];
            const bool isKept = columns.IsKept(k) || rows.IsKept(l) || isEmpty(k - 1, l) ||
                                isEmpty(k + 1, l) || isEmpty(k, l - 1) || isEmpty(k, l + 1);
            if (hits.empty() || !isKept) {
                continue;
            }
            Vec3 centre = {bounds.min.x + (static_cast<float>(k) + 0.5f) * cellX, 0,
                           bounds.min.z + (static_cast<float>(l) + 0.5f) * cellZ};
            centre.y = hits.size() > 2 ? hits[1] : (bounds.min.y + bounds.max.y) / 2;
            centres.push_back(centre);
            if (hits.size() > 2) {
                centre.y = hits[hits.size() - 2];
                centres.push_back(centre);
            }
        }
    }
    const float size =
        static_cast<float>(centres.size()) * ballShare * cell / std::max(Vec3Length(extent), 1e-6f);
    return std::ranges::all_of(centres, [&](const Vec3& centre) {
        return AddMetaballBall(scene, centre, ballRadius * size);
    });
}

const ObjectVertex* LastSelectedVertex(const Object3D& mesh) {
    for (int i = VertexCount(mesh) - 1; i >= 0; i--) {
        if (mesh.vertices[i].keyFlag != 0) {
            return &mesh.vertices[i];
        }
    }
    return nullptr;
}

} // namespace

bool AddMetaballBall(SceneRecord& scene, const Vec3& centre, float radius) {
    constexpr int ballSegments = 6;
    auto ball = std::make_unique<Object3D>();
    CreateSphereTriangleMesh(*ball, radius, ballSegments);
    ClearObjectTags(*ball);
    ball->name = "BALL +";
    ball->status = positiveBallStatus;
    ball->sceneId = scene.currentGroup;
    PutObject(*ball, {centre, {}});
    return AddWorldObject(scene, std::move(ball)) >= 0;
}

bool AddLinkedMetaballBallPair(SceneRecord& scene, const Vec3& a, const Vec3& b, float radius) {
    const int first = WorldObjectCount(scene);
    return AddMetaballBall(scene, a, radius) && AddMetaballBall(scene, b, radius) &&
           AddWorldObjectLink(scene, first, first + 1, {}, 1) >= 0;
}

Outcome ApproximateWithMetaballs(Edit& edit) {
    SceneRecord& scene = edit.scene;
    std::vector<ObjectRef> objects = Targets(scene);
    std::erase_if(objects, [&](ObjectRef object) {
        return MeshOf(scene, object).faces.empty() || IsMetaballPart(ObjectOf(scene, object)) ||
               (!scene.multiSelectMode && SkeletonOf(scene, object) != nullptr);
    });
    if (objects.empty()) {
        return NothingToDo();
    }
    edit.bench.metaballsDirty = true;
    for (const ObjectRef object : objects) {
        if (!(scene.multiSelectMode ? AddBallOfObject : FillWithBalls)(scene, object)) {
            return Refused("There is no room left for the balls or their links.");
        }
    }
    return Done();
}

Outcome ChangeMetaballTube(Edit& edit, int sign) {
    SceneRecord& scene = edit.scene;
    const std::optional<ObjectRef> first = CurrentObject(scene), second = SecondObject(scene);
    if (!first || !second || first->added || first == second) {
        return NothingToDo();
    }
    edit.bench.metaballsDirty = true;
    if (sign != 0) {
        return AddWorldObjectLink(scene, first->index, second->index, {},
                                  static_cast<float>(sign)) >= 0
                   ? Done()
                   : Refused("There is no room left for more links.");
    }
    bool isAnyRemoved = false;
    while (RemoveWorldObjectLink(scene, first->index, second->index) != LinkRemoval::Nothing ||
           RemoveWorldObjectLink(scene, second->index, first->index) != LinkRemoval::Nothing) {
        isAnyRemoved = true;
    }
    return isAnyRemoved ? Done() : NothingToDo();
}

Outcome ScaleMetaballs(Edit& edit, bool adding, float factor) {
    bool isAnyScaled = false;
    for (const auto& mesh : edit.scene.worldObjects) {
        if (mesh->status == (adding ? positiveBallStatus : negativeBallStatus)) {
            ScaleVertexPositions(*mesh, factor);
            mesh->changed = true;
            isAnyScaled = true;
        }
    }
    edit.bench.metaballsDirty = true;
    return isAnyScaled ? Done() : NothingToDo();
}

Outcome ConvertMetaballs(Edit& edit, int status) {
    SceneRecord& scene = edit.scene;
    const bool makesBalls = status == positiveBallStatus || status == negativeBallStatus;
    bool isAnyConverted = false;
    for (const ObjectRef object : Targets(scene)) {
        Object3D& mesh = ObjectOf(scene, object);
        const bool isBall = IsMetaballPart(mesh);
        if (object.added || (!makesBalls && !isBall) || mesh.status == status) {
            continue;
        }
        // Balls and exterior objects are stored inside out.
        if (!IsTurnedInward(scene, object)) {
            TurnFacesRound(mesh);
        }
        mesh.status = status;
        mesh.changed = true;
        isAnyConverted = true;
    }
    edit.bench.metaballsDirty = true;
    return !isAnyConverted ? NothingToDo()
                           : Done(makesBalls ? "CONVERT TO METABALLS" : "CONVERT FROM METABALLS");
}

Outcome FitMetaballCells(Edit& edit, int axis) {
    constexpr float smallestCell = 0.5f, settingsPerUnit = 10.050251f;
    SceneRecord& scene = edit.scene;
    const std::optional<ObjectRef> current = CurrentObject(scene);
    if (!current || !HasSelectedVertices(ObjectOf(scene, *current))) {
        return Refused(selectVerticesMessage);
    }
    float min = 1e30f, max = -1e30f;
    for (const ObjectVertex& vertex : ObjectOf(scene, *current).vertices) {
        if (vertex.keyFlag != 0) {
            min = std::min(min, AxisValue(Position(vertex), axis));
            max = std::max(max, AxisValue(Position(vertex), axis));
        }
    }
    const float setting = (max - min - smallestCell) * settingsPerUnit;
    scene.metaballSettings[0] =
        static_cast<int>(std::clamp(setting, 1.f, static_cast<float>(largestMetaballSetting)));
    return Done();
}

Outcome FitMetaballValue(Edit& edit, const Object3D& surface) {
    constexpr float settingsPerPotential = 70;
    SceneRecord& scene = edit.scene;
    const std::optional<ObjectRef> current = CurrentObject(scene);
    if (scene.editTargetAdded) {
        return Refused("Toggle Added mode not allowed.");
    }
    if (!current || !scene.vertexSelectMode ||
        LastSelectedVertex(ObjectOf(scene, *current)) == nullptr) {
        return Refused(selectVerticesMessage);
    }
    Object3D& mesh = ObjectOf(scene, *current);
    TransformObjectVertices(mesh);
    const Vec3 point = LastSelectedVertex(mesh)->calcPosition;
    float gap = 1e6f, nearest = 1e6f, radius = 0;
    const Vec3 origin = PlaceOf(surface).position;
    for (const ObjectVertex& vertex : surface.vertices) {
        gap = std::min(gap, Vec3Length(Position(vertex) + origin - point));
    }
    for (const auto& ball : scene.worldObjects) {
        const float distance = Vec3Length(PlaceOf(*ball).position - point);
        if (ball->status == positiveBallStatus && distance < nearest) {
            nearest = distance;
            radius = ObjectRadius(*ball);
        }
    }
    if (surface.vertices.empty() || !(radius > 0)) {
        return Refused("You can not apply such operation only with a metaball.");
    }
    scene.metaballSettings[1] =
        static_cast<int>(std::clamp(settingsPerPotential / (nearest / radius + gap), 1.f,
                                    static_cast<float>(largestMetaballSetting)));
    return Done();
}
