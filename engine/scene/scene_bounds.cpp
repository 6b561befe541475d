#include "engine/scene/scene_bounds.h"

#include <algorithm>
#include <cmath>
#include <numeric>
#include <utility>

#include "engine/mesh/measures.h"
#include "engine/mesh/object_contact.h"
#include "engine/mesh/ray_tests.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/room_lookups.h"

namespace {

constexpr int largestTouchingFaceCount = 512; // larger objects are joined by their boxes alone
constexpr float contactDistance = 0.1f;
constexpr int groundSamples = 16;
constexpr int objectGrain = 8; // that one thread measures at a time

std::array<float, 6> CalculatedBox(const Object3D& object) {
    std::array<float, 6> box = {1e7f, -1e7f, 1e7f, -1e7f, 1e7f, -1e7f};
    for (const ObjectVertex& vertex : object.vertices) {
        const Vec3& p = vertex.calcPosition;
        box = {std::min(box[0], p.x), std::max(box[1], p.x), std::min(box[2], p.y),
               std::max(box[3], p.y), std::min(box[4], p.z), std::max(box[5], p.z)};
    }
    return box;
}

Vec3 CentreOf(const Object3D& object) {
    const PositionBox box = CalculatedBoxOf(object);
    return (box.min + box.max) * 0.5f;
}

bool IsExterior(const Object3D& object) {
    return object.status == exteriorStatus;
}

void Measure(Object3D& object) {
    MeasureCalculatedBox(object);
    object.radius = ObjectRadius(object);
    ComputeBoxCentreAndHalfDiagonal(object);
}

// Games ask for it in each frame: of an instance that is turned otherwise than its source it is the
// box around the turned box, which may be larger than what is seen.
std::array<float, 6> BoxOfInstance(const Object3D& instance, const Object3D& source) {
    if (StandingRotation(instance) == StandingRotation(source)) {
        const Vec3 way = StandingPosition(instance) - StandingPosition(source);
        const std::array<float, 3> move = {way.x, way.y, way.z};
        std::array<float, 6> box = source.calcBox;
        for (int side = 0; side < 6; side++) {
            box[side] += move[side / 2];
        }
        return box;
    }
    const auto [min, max] = BoxInWorld(instance, source.boxMin, source.boxMax);
    return {min.x, max.x, min.y, max.y, min.z, max.z};
}

bool HasGroundBelow(const Object3D& object, const Vec3& from, float depth) {
    return IsOverBox(from, object.calcBox, contactDistance) &&
           RayHitsObject(object, from, from + Vec3{0, depth, 0}, from).has_value();
}

// Of two different objects, the first with the lower number.
bool AreNeighbours(const SceneRecord& scene, int a, int b) {
    const Object3D& first = *scene.worldObjects[a];
    const Object3D& second = *scene.worldObjects[b];
    if (FaceCount(first) < largestTouchingFaceCount &&
        FaceCount(second) < largestTouchingFaceCount && ObjectsInContact(first, second)) {
        return AreWorldObjectsJoined(scene, a, b);
    }
    return IsExterior(first) == IsExterior(second) && IsInsideBox(CentreOf(second), first.calcBox);
}

// In ascending order.
void FindObjectsNear(const SceneRecord& scene, const PositionBox& bounds, std::vector<int>& found) {
    found.clear();
    ForEachWorldObjectNear(scene, bounds, [&](int object) { found.push_back(object); });
    std::ranges::sort(found);
}

// Two objects of which neither is new touch if they did before.
void ConnectNeighbours(SceneRecord& scene, const std::vector<bool>& isNew) {
    const int count = WorldObjectCount(scene);
    std::vector<std::vector<ObjectId>> touched;
    for (WorldObjectState& state : scene.worldStates) {
        state.neighbours.clear();
        touched.push_back(std::exchange(state.touching, {}));
        std::ranges::sort(touched.back()); // at crowded places they are many
    }
    const auto touch = [&](int a, int b) {
        return isNew[a] || isNew[b]
                   ? AreNeighbours(scene, a, b)
                   : std::ranges::binary_search(touched[a], scene.worldStates[b].id);
    };
    const auto connect = [&](int a, int b) {
        scene.worldStates[a].neighbours.push_back(b);
        scene.worldStates[b].neighbours.push_back(a);
    };
    std::vector<std::vector<int>> touching(count); // of those behind each object
    ParallelFor(count, objectGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            if (scene.worldObjects[i]->vertices.empty()) {
                continue;
            }
            const PositionBox box = CalculatedBoxOf(*scene.worldObjects[i]);
            FindObjectsNear(scene, WidenedBox(box, contactDistance), touching[i]);
            std::erase_if(touching[i], [&](int other) { return other <= i || !touch(i, other); });
        }
    });
    for (int i = 0; i < count; i++) {
        for (const int other : touching[i]) {
            connect(i, other);
            scene.worldStates[i].touching.push_back(scene.worldStates[other].id);
            scene.worldStates[other].touching.push_back(scene.worldStates[i].id);
        }
    }

    // Objects that stand alone belong to the rooms that they stand in.
    std::vector<int> near;
    for (int i = 0; i < count; i++) {
        if (!scene.worldStates[i].neighbours.empty() || scene.worldObjects[i]->vertices.empty()) {
            continue;
        }
        const Vec3 centre = CentreOf(*scene.worldObjects[i]);
        FindObjectsNear(scene, {centre, centre}, near);
        for (const int room : near) {
            const Object3D& object = *scene.worldObjects[room];
            if (object.status != solidStatus && IsInsideBox(centre, object.calcBox)) {
                connect(room, i);
            }
        }
    }
}

} // namespace

PositionBox BoxInWorld(const Object3D& object, const Vec3& min, const Vec3& max) {
    const Mat4 placement = StandingPlacement(object);
    const Vec3 middle = Transformed((min + max) * 0.5f, placement), half = (max - min) * 0.5f;
    const auto reachAlong = [&](int axis) {
        return std::abs(placement[axis]) * half.x + std::abs(placement[4 + axis]) * half.y +
               std::abs(placement[8 + axis]) * half.z;
    };
    const Vec3 reach = {reachAlong(0), reachAlong(1), reachAlong(2)};
    return {middle - reach, middle + reach};
}

void MeasureCalculatedBox(Object3D& object) {
    object.calcBox = CalculatedBox(object);
}

void ComputeObjectBounds(SceneRecord& scene) {
    ComputeWorldObjectBoxes(scene);
    ConnectNeighbours(scene, std::vector<bool>(scene.worldObjects.size(), true));
}

void UpdateWorldObjectBounds(SceneRecord& scene, std::span<const int> objects) {
    ParallelFor(static_cast<int>(objects.size()), objectGrain, [&](int begin, int end) {
        for (const int i : objects.subspan(begin, end - begin)) {
            TransformObjectVertices(*scene.worldObjects[i]);
            Measure(*scene.worldObjects[i]);
        }
    });
    IndexWorldObjectBoxes(scene);
    std::vector<bool> isNew(scene.worldObjects.size());
    for (const int i : objects) {
        isNew[i] = true;
    }
    ConnectNeighbours(scene, isNew);
}

void ComputeWorldObjectBoxes(SceneRecord& scene) {
    ParallelFor(WorldObjectCount(scene), objectGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            Measure(*scene.worldObjects[i]);
        }
    });
    IndexWorldObjectBoxes(scene);
}

void IndexWorldObjectBoxes(SceneRecord& scene) {
    std::vector<PositionBox> boxes;
    for (const std::unique_ptr<Object3D>& object : scene.worldObjects) {
        boxes.push_back(CalculatedBoxOf(*object));
    }
    scene.worldBoxes = std::make_unique<BoxTree>(BuildBoxTree(boxes));
    ForgetRooms(scene);
}

void ComputeAddedObjectBounds(SceneRecord& scene, int first) {
    first = std::max(first, 0);
    std::vector<int> objects(std::max(AddedObjectCount(scene) - first, 0));
    std::iota(objects.begin(), objects.end(), first);
    UpdateAddedObjectBounds(scene, objects);
}

void UpdateAddedObjectBounds(SceneRecord& scene, std::span<const int> objects) {
    ParallelFor(static_cast<int>(objects.size()), objectGrain, [&](int begin, int end) {
        for (const int i : objects.subspan(begin, end - begin)) {
            if (SourceOfInstance(scene, i) < 0) {
                TransformObjectVertices(*scene.addedObjects[i]);
                Measure(*scene.addedObjects[i]);
            }
        }
    });
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        const int sourceNumber = SourceOfInstance(scene, i);
        if (sourceNumber < 0) {
            continue;
        }
        Object3D& object = *scene.addedObjects[i];
        const Object3D& source = *scene.addedObjects[sourceNumber];
        object.calcBox = BoxOfInstance(object, source);
        object.radius = source.radius;
        object.boxMin = source.boxMin;
        object.boxMax = source.boxMax;
        object.boxCentre = source.boxCentre;
    }
    ForgetRooms(scene); // the middle of the box tells what is in the shade
}

bool AreWorldObjectsJoined(const SceneRecord& scene, int a, int b) {
    const Object3D& first = *scene.worldObjects[a];
    const Object3D& second = *scene.worldObjects[b];
    if (!IsExterior(first) || !IsExterior(second)) {
        return true;
    }
    const float depth =
        std::max(first.calcBox[3] - first.calcBox[2], second.calcBox[3] - second.calcBox[2]);
    const auto above = [](const Object3D& object) {
        const Vec3 centre = CentreOf(object);
        return Vec3{centre.x, object.calcBox[2] - 1, centre.z};
    };
    const Vec3 start = above(first);
    const Vec3 end = above(second);
    if (!HasGroundBelow(first, start, depth) || !HasGroundBelow(second, end, depth)) {
        return true;
    }
    for (int i = 0; i < groundSamples; i++) {
        const Vec3 p = start + (end - start) * (static_cast<float>(i) / groundSamples);
        if (!HasGroundBelow(first, p, depth) && !HasGroundBelow(second, p, depth)) {
            return false;
        }
    }
    return true;
}
