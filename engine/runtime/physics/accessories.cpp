#include "engine/runtime/physics/accessories.h"

#include <algorithm>

#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"

namespace {

constexpr float farthest = 100000; // squared

struct PlacedPoint {
    Vec3 position, normal;
};

std::vector<PlacedPoint> PlacedPoints(const Object3D& object, const Mat4& place) {
    Mat4 turn;
    Mat4RotationPart(place, turn);
    std::vector<PlacedPoint> points;
    points.reserve(object.vertices.size());
    for (const ObjectVertex& vertex : object.vertices) {
        points.push_back({Transformed(Position(vertex), place), Transformed(vertex.normal, turn)});
    }
    return points;
}

// The two objects as they stand when one is worn by the other.
struct Fitting {
    Object3D& accessory;
    Object3D& figure;
    Mat4 placeOfAccessory, placeOfFigure;
};

Fitting Fit(SceneRecord& scene, int accessory, int figure, const ObjectPlace* place) {
    Fitting fitting = {
        ObjectOf(scene, {false, accessory}), ObjectOf(scene, {false, figure}), {}, {}};
    if (place != nullptr) {
        Mat4RotateEulerDegreesVec(fitting.placeOfAccessory, place->rotation);
        Mat4TranslateVec(fitting.placeOfAccessory, place->position);
        fitting.placeOfFigure = StandingPlacement(fitting.figure);
    }
    return fitting;
}

bool HasOneBone(const SceneRecord& scene, int accessory) {
    return CountBones(*scene.worldSkeletons[accessory]) == 1;
}

// The accessory gets a copy of the figure's bones, and is worn from now on.
void Wear(SceneRecord& scene, int accessory, int figure, const Fitting& fitting,
          const ObjectPlace* place) {
    ReplaceWorldSkeleton(scene, accessory,
                         std::make_unique<Skeleton>(*scene.worldSkeletons[figure]));
    if (place != nullptr) {
        Mat4 turn;
        BakeMatricesIntoObject(fitting.accessory, fitting.placeOfAccessory,
                               Mat4RotationPart(fitting.placeOfAccessory, turn));
        PutObject(fitting.accessory, {});
    }
    fitting.accessory.changed = true;
}

} // namespace

bool BindPropToBonesTree(SceneRecord& scene, int accessory, int figure,
                         const AccessoryOptions& options) {
    if (!HasOneBone(scene, accessory)) {
        return false;
    }
    const Fitting fitting = Fit(scene, accessory, figure, options.place);
    const std::vector<PlacedPoint> worn = PlacedPoints(fitting.accessory, fitting.placeOfAccessory);
    const std::vector<PlacedPoint> body = PlacedPoints(fitting.figure, fitting.placeOfFigure);

    // Candidates, sorted along x so that the search can end early.
    Vec3 low = {farthest, farthest, farthest}, high = -low;
    for (const PlacedPoint& point : worn) {
        low = {std::min(low.x, point.position.x), std::min(low.y, point.position.y),
               std::min(low.z, point.position.z)};
        high = {std::max(high.x, point.position.x), std::max(high.y, point.position.y),
                std::max(high.z, point.position.z)};
    }
    std::vector<int> candidates;
    for (int i = 0; i < std::ssize(body); i++) {
        const Vec3& at = body[i].position;
        const bool isInside = at.x > low.x && at.x < high.x && at.y > low.y && at.y < high.y &&
                              at.z > low.z && at.z < high.z;
        if (options.allVertices || isInside) {
            candidates.push_back(i);
        }
    }
    const auto xOf = [&](int vertex) { return body[vertex].position.x; };
    std::ranges::stable_sort(candidates, {}, xOf);

    const float side = fitting.accessory.status != 0 ? 1.0f : -1.0f;
    for (int i = 0; i < std::ssize(worn); i++) {
        const PlacedPoint& point = worn[i];
        int best = -1;
        float bestDistance = farthest;
        const auto look = [&](int vertex) {
            const Vec3 way = point.position - body[vertex].position;
            const float distance = Vec3LengthSquared(way);
            const bool isNearer =
                distance < bestDistance || (distance == bestDistance && vertex < best);
            if (isNearer && (options.bothSides || Vec3Dot(point.normal, way) * side < 0)) {
                best = vertex;
                bestDistance = distance;
            }
            const float along = way.x * way.x;
            return along <= bestDistance; // farther ones along x may still be nearer
        };
        const auto middle = std::ranges::lower_bound(candidates, point.position.x, {}, xOf);
        for (auto next = middle; next != candidates.end() && look(*next); ++next) {
        }
        for (auto next = middle; next != candidates.begin() && look(*std::prev(next)); --next) {
        }
        ObjectVertex& vertex = fitting.accessory.vertices[i];
        vertex.bones = {};
        vertex.weights = {1, 0, 0, 0};
        if (best >= 0) {
            vertex.bones = fitting.figure.vertices[best].bones;
            vertex.weights = fitting.figure.vertices[best].weights;
        }
    }
    Wear(scene, accessory, figure, fitting, options.place);
    return true;
}

bool BindPropToBone(SceneRecord& scene, int accessory, int figure, int bone,
                    const ObjectPlace* place) {
    const std::vector<Bone>& bones = scene.worldSkeletons[figure]->bones;
    if (!HasOneBone(scene, accessory) || bone >= std::ssize(bones)) {
        return false;
    }
    const Fitting fitting = Fit(scene, accessory, figure, place);
    if (bone < 0) {
        Vec3 centre;
        for (const PlacedPoint& point : PlacedPoints(fitting.accessory, fitting.placeOfAccessory)) {
            centre += point.position * (1.0f / VertexCount(fitting.accessory));
        }
        float nearest = farthest;
        bone = 0;
        for (int i = 0; i < std::ssize(bones); i++) {
            const Vec3 pivot = Transformed(bones[i].pivot, fitting.placeOfFigure);
            const float distance = Vec3LengthSquared(pivot - centre);
            if (distance < nearest) {
                nearest = distance;
                bone = i;
            }
        }
    }
    const auto number = static_cast<uint16_t>(bone);
    for (ObjectVertex& vertex : fitting.accessory.vertices) {
        vertex.bones = {number, number, 0, 0};
        vertex.weights = {1, 0, 0, 0};
    }
    Wear(scene, accessory, figure, fitting, place);
    return true;
}
