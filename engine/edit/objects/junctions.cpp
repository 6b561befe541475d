#include "engine/edit/objects/junctions.h"

#include <algorithm>
#include <cmath>
#include <limits>

#include "engine/edit/core/instances.h"
#include "engine/geometry/boundary_loops.h"
#include "engine/geometry/junction.h"
#include "engine/mesh/bounding_tree.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/near_copies.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/object_merge.h"
#include "engine/mesh/transforms.h"
#include "engine/mesh/vertex_helpers.h"
#include "engine/scene/scene_record.h"

namespace {

using Mesh = std::unique_ptr<Object3D>;
using Loops = std::vector<BoundaryLoop>;

// Where they stand as seen from the point, all turned the same way round.
std::vector<Mesh> ShapesAbout(SceneRecord& scene, const std::vector<ObjectRef>& objects,
                              const Vec3& point) {
    const bool areRooms = std::ranges::all_of(objects, [&](ObjectRef object) {
        return !object.added && ObjectOf(scene, object).status == roomStatus;
    });
    std::vector<Mesh> shapes;
    for (const ObjectRef object : objects) {
        Mesh& shape = shapes.emplace_back(CopyOfShown(scene, object));
        StandAbout(*shape, point);
        BakeObjectTransform(*shape);
        PutObject(*shape, {});
        shape->keys.clear();
        shape->status = areRooms ? roomStatus : exteriorStatus;
    }
    return shapes;
}

// Of each object the loop that comes closest to the middle between one loop of each.
Loops ClosestLoops(const std::vector<Loops>& loops) {
    const size_t count = loops.size();
    std::vector<std::vector<Vec3>> centres(count);
    size_t choices = 1;
    for (size_t i = 0; i < count; i++) {
        std::ranges::transform(loops[i], std::back_inserter(centres[i]), LoopCentroid);
        choices *= loops[i].size();
    }
    std::vector<size_t> closest(count), chosen(count);
    std::vector<float> distances(count, std::numeric_limits<float>::infinity());
    for (size_t choice = 0; choice < choices; choice++) {
        Vec3 middle;
        for (size_t i = 0, rest = choice; i < count; rest /= loops[i].size(), i++) {
            chosen[i] = rest % loops[i].size();
            middle += centres[i][chosen[i]] * (1 / static_cast<float>(count));
        }
        for (size_t i = 0; i < count; i++) {
            const float distance = Vec3Length(centres[i][chosen[i]] - middle);
            if (distance < distances[i]) {
                distances[i] = distance;
                closest[i] = chosen[i];
            }
        }
    }
    Loops result;
    for (size_t i = 0; i < count; i++) {
        result.push_back(loops[i][closest[i]]);
    }
    return result;
}

// Also the vertices that FindBoundaryLoops took for one with the loop's.
void SelectOnlyLoop(Object3D& mesh, const BoundaryLoop& loop) {
    std::vector<Vec3> points = loop.points;
    std::ranges::sort(points, {}, &Vec3::x);
    const float reach = std::sqrt(TINY_EPSILON);
    for (ObjectVertex& vertex : mesh.vertices) {
        const Vec3 place = Position(vertex);
        const auto isSame = [&](const Vec3& point) { return Vec3Length(point - place) < reach; };
        const auto first = std::ranges::lower_bound(points, place.x - reach, {}, &Vec3::x);
        const auto last = std::ranges::upper_bound(points, place.x + reach, {}, &Vec3::x);
        vertex.keyFlag = std::any_of(first, last, isSame) ? 1 : 0;
    }
}

Mesh JoinEitherWay(const Object3D& first, const Object3D& second, const JobControl& control) {
    Mesh junction = BuildJunction(first, second, &control);
    return junction != nullptr || control.cancelled ? std::move(junction)
                                                    : BuildJunction(second, first, &control);
}

// With the selected vertices of both.
Mesh Joined(const Object3D& first, const Object3D& second) {
    Mesh joined = DuplicateObject3D(first);
    MergeObjectInto(*joined, &second);
    for (int i = 0; i < VertexCount(first); i++) {
        joined->vertices[i].keyFlag = first.vertices[i].keyFlag;
    }
    for (int i = 0; i < VertexCount(second); i++) {
        joined->vertices[VertexCount(first) + i].keyFlag = second.vertices[i].keyFlag;
    }
    return joined;
}

// The object at the end of all three comes first: the fork leads from it to the others.
void SortForFork(std::vector<Mesh>& shapes) {
    const Mesh all = Joined(*Joined(*shapes[0], *shapes[1]), *shapes[2]);
    for (ObjectFace& face : all->faces) {
        face.tag = 0;
    }
    const std::unique_ptr<BoundingTreeNode> box = ComputeTaggedFacesBox(*all, 0);
    const Vec3 axis = box->axes[LongestAxis(*box)];
    const auto start = [&](const Mesh& shape) {
        float least = std::numeric_limits<float>::infinity();
        for (const ObjectVertex& vertex : shape->vertices) {
            least = std::min(least, Vec3Dot(Position(vertex), axis));
        }
        return least;
    };
    std::ranges::stable_sort(shapes, std::greater(), start);
}

// Null: there is no junction.
Mesh JoinClosestBorders(std::vector<Mesh>& shapes, const JobControl& control) {
    constexpr size_t mostBorders = 64; // all ways to choose one of each are compared
    std::vector<Loops> loops;
    for (const Mesh& shape : shapes) {
        for (ObjectVertex& vertex : shape->vertices) {
            vertex.keyFlag = 1;
        }
        loops.push_back(FindBoundaryLoops(*shape, mostBorders));
        if (loops.back().empty()) {
            return nullptr;
        }
    }
    const Loops closest = ClosestLoops(loops);
    for (size_t i = 0; i < shapes.size(); i++) {
        SelectOnlyLoop(*shapes[i], closest[i]);
    }
    if (shapes.size() == 2) {
        return JoinEitherWay(*shapes[0], *shapes[1], control);
    }
    SortForFork(shapes);
    size_t fullCount = 2; // a fork without gaps has as many faces and one for each point
    for (const BoundaryLoop& loop : closest) {
        fullCount += loop.points.size();
    }
    Mesh fork;
    for (size_t turn = 0; turn < shapes.size() && !control.cancelled; turn++) {
        Mesh other = BuildJunction(*shapes[0], *Joined(*shapes[1], *shapes[2]), &control);
        if (other != nullptr && (fork == nullptr || other->faces.size() > fork->faces.size())) {
            fork = std::move(other);
        }
        if (fork != nullptr && fork->faces.size() >= fullCount) {
            break;
        }
        std::ranges::rotate(shapes, shapes.begin() + 1);
    }
    return fork;
}

struct Junction {
    Vec3 point; // from which the shapes and the result count
    std::vector<Mesh> shapes;
    bool bySelectedVertices = false;
    Mesh result;
};

void Build(Junction& junction, JobControl& control) {
    std::vector<Mesh>& shapes = junction.shapes;
    const float scale = ScaleToJoin(shapes);
    for (const Mesh& shape : shapes) {
        ScaleVertexPositions(*shape, scale);
    }
    junction.result = junction.bySelectedVertices ? JoinEitherWay(*shapes[0], *shapes[1], control)
                                                  : JoinClosestBorders(shapes, control);
    if (junction.result != nullptr) {
        ScaleVertexPositions(*junction.result, 1 / scale);
    }
}

Outcome PlaceJunction(Edit& edit, Junction& junction) {
    SceneRecord& scene = edit.scene;
    if (junction.result == nullptr) {
        return Refused("Can not apply the junction edges function.");
    }
    PutBack(*junction.result, junction.point, CenterObjectOnBounds);
    const SceneSelection selection = scene;
    const bool isPlaced =
        AddNewObject(scene, scene.editTargetAdded, std::move(junction.result)).has_value();
    static_cast<SceneSelection&>(scene) = selection;
    return isPlaced ? Done("JUNCTION EDGES CLOSE") : TooManyObjects(scene.editTargetAdded);
}

} // namespace

Outcome JunctionEdgesClosing(Edit& edit) {
    SceneRecord& scene = edit.scene;
    std::vector<ObjectRef> objects = MarkedObjects(scene);
    if (scene.multiSelectMode) {
        if (objects.size() > 3) {
            return Refused(
                "Can not apply the junction fucntion with more than 3 selected objects.");
        }
        if (objects.size() < 2) {
            return Refused("Can not apply the junction edges function.");
        }
    } else {
        const std::optional<ObjectRef> current = CurrentObject(scene), second = SecondObject(scene);
        if (!scene.vertexSelectMode) {
            return Refused("You must have vertex selection activated.");
        }
        if (!current || !second || current == second) {
            return Refused("You must have vertex selected between two different objects.");
        }
        objects = {*current, *second};
    }
    const Vec3 point = PointNear(ObjectOf(scene, objects.front()));
    return Later(
        "Junction Edges Closing",
        Junction{point, ShapesAbout(scene, objects, point), !scene.multiSelectMode, nullptr}, Build,
        PlaceJunction);
}
