#include "engine/scene/posed_balls.h"

#include <algorithm>
#include <cassert>
#include <iterator>
#include <unordered_map>
#include <utility>
#include <vector>

#include "engine/mesh/measures.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/scene_bounds.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/skinned_vertices.h"

namespace {

PosedBall BallAround(const PosedBall& a, const PosedBall& b) {
    const Vec3 way = b.centre - a.centre;
    const float distance = Vec3Length(way);
    if (distance + b.radius <= a.radius) {
        return a;
    }
    if (distance + a.radius <= b.radius) {
        return b;
    }
    const float radius = (distance + a.radius + b.radius) / 2;
    return {a.centre + way * ((radius - a.radius) / distance), radius};
}

// Poses that stay near the origin leave the ball as it is without them.
PosedBall BallWithPose(const PosedBall& pose, float radius) {
    return Vec3Length(pose.centre) + pose.radius <= radius ? PosedBall{{}, radius} : pose;
}

// ---- Vertex keys

// A ball for each key of a mesh. A run share of the scene.
struct KeyBalls {
    struct Measured {
        uint64_t madeFrom = 0; // the stamp of the mesh
        std::vector<PosedBall> balls;
    };
    std::unordered_map<ObjectId, Measured> ofObjects;
};

PosedBall MeasureKey(const VertexKey& key) {
    if (key.vertices.empty()) {
        return {};
    }
    Vec3 lower = key.vertices[0].position, upper = lower;
    for (const KeyVertex& vertex : key.vertices) {
        const Vec3& p = vertex.position;
        lower = {std::min(lower.x, p.x), std::min(lower.y, p.y), std::min(lower.z, p.z)};
        upper = {std::max(upper.x, p.x), std::max(upper.y, p.y), std::max(upper.z, p.z)};
    }
    return {(lower + upper) * 0.5f, Vec3Length(upper - lower) / 2};
}

PosedBall BallOfKeys(const SceneRecord& scene, ObjectRef object, std::span<const int> keys) {
    const ObjectRef shown = ShownObject(scene, object);
    const Object3D& mesh = ObjectOf(scene, shown);
    (void)scene.runShares.Get<KeyBalls>(); // makes it
    auto& [madeFrom, balls] =
        scene.runShares.IfMade<KeyBalls>()->ofObjects[StateOf(scene, shown).id];
    if (std::exchange(madeFrom, mesh.changed.Stamp()) != mesh.changed.Stamp() ||
        balls.size() != mesh.keys.size()) {
        balls.clear();
        std::ranges::transform(mesh.keys, std::back_inserter(balls), MeasureKey);
    }
    const auto ballOf = [&](int key) { return balls[std::clamp(key, 0, KeyCount(mesh) - 1)]; };
    PosedBall ball = ballOf(keys[0]);
    for (const int key : keys.subspan(1)) {
        ball = BallAround(ball, ballOf(key));
    }
    return ball;
}

// Nothing is seen at its origin.
bool IsBesideOrigin(const Object3D& mesh) {
    const Vec3 rounding = (mesh.boxMax - mesh.boxMin) * SMALL_EPSILON;
    return !BoxesOverlap(mesh.boxMin - rounding, mesh.boxMax + rounding, {}, {});
}

} // namespace

PosedBall MovedBall(const PosedBall& ball, const Mat4& matrix) {
    const auto scaleOf = [&matrix](int row) {
        return Vec3Length({matrix[row], matrix[row + 1], matrix[row + 2]});
    };
    return {Transformed(ball.centre, matrix),
            ball.radius * std::max({scaleOf(0), scaleOf(4), scaleOf(8)})};
}

PosedBall BallOfBox(const Object3D& mesh, const Mat4& matrix) {
    return MovedBall({mesh.boxCentre, BoxRadius(mesh)}, matrix);
}

PosedBall CarriedBall(const Object3D& mesh, std::span<const Mat4> matrices) {
    assert(!matrices.empty());
    PosedBall ball = BallOfBox(mesh, matrices[0]);
    for (const Mat4& matrix : matrices.subspan(1)) {
        ball = BallAround(ball, BallOfBox(mesh, matrix));
    }
    return ball;
}

PosedBall BallOfObject(const SceneRecord& scene, ObjectRef object, const Mat4& matrix) {
    const float radius = ObjectOf(scene, object).radius;
    const Skeleton* skeleton = BendingSkeleton(scene, object);
    if (skeleton != nullptr && !skeleton->boneMatrices.empty()) {
        const PosedBall pose = CarriedBall(ObjectOf(scene, object), skeleton->boneMatrices);
        const bool isInWorld = skeleton->poseCursor >= 0; // bodies carry the bones
        return isInWorld ? pose : MovedBall(BallWithPose(pose, radius), matrix);
    }
    const Object3D& mesh = MeshOf(scene, object);
    if (object.added && !mesh.keys.empty()) {
        const AddedObjectState& state = scene.addedStates[object.index];
        const PosedBall pose =
            BallOfKeys(scene, object, std::array{state.morphKey1, state.morphKey2});
        return MovedBall(BallWithPose(pose, radius), matrix);
    }
    return IsBesideOrigin(mesh) ? BallOfBox(mesh, matrix) : MovedBall({{}, radius}, matrix);
}

PosedBall StandingBall(const SceneRecord& scene, ObjectRef object) {
    const Object3D& mesh = ObjectOf(scene, object);
    PoseFigure(scene, object);
    return HasPoses(scene, object) || IsBesideOrigin(mesh) || mesh.placedByMatrix
               ? BallOfObject(scene, object, StandingPlacement(mesh))
               : PosedBall{StandingPosition(mesh), mesh.radius};
}

bool HasPoses(const SceneRecord& scene, ObjectRef object) {
    return object.added ? !MeshOf(scene, object).keys.empty()
                        : BendingSkeleton(scene, object) != nullptr;
}

PosedBall OwnBallOfClone(const SceneRecord& scene, const Clone& clone, float radius) {
    if (clone.kind == CloneKind::AddedObject) { // without a pose, as most of them are
        return {{}, radius};
    }
    const ObjectRef source = {ShowsAddedObject(clone.kind), clone.source};
    const Object3D& mesh = MeshOf(scene, source);
    const std::array<int, 4> keys = {clone.keyA, clone.keyB,
                                     clone.twoAnimations ? clone.sndKeyA : clone.keyA,
                                     clone.twoAnimations ? clone.sndKeyB : clone.keyB};
    PosedBall ball = {{}, radius};
    if (clone.kind == CloneKind::SkinnedWorldObject) {
        const Skeleton* skeleton = scene.worldSkeletons[clone.source].get();
        for (const int key : keys) {
            if (skeleton != nullptr && key >= 0 && key < std::ssize(skeleton->keyMaxTranslation)) {
                ball = BallAround(ball, {skeleton->keyMaxTranslation[key], radius});
            }
        }
    } else if (!mesh.keys.empty()) {
        ball = BallWithPose(BallOfKeys(scene, source, keys), radius);
    }
    return ball;
}
