// Where a shot meets the tagged objects, and moves that are stopped by what is in their way.

#include "engine/game/thread_shares.h"
#include "engine/runtime/collisions/collision_move.h"
#include "engine/scene/scene_record.h"
#include "engine/scriptapi/collisions/probes.h"

namespace {

// The nearest hit within 1000 times the direction's length.
int32_t FindImpact(ScriptCall& call) {
    constexpr float directionLengths = 1000, farthest = 1000;
    const SceneRecord& scene = CurrentScene(call);
    const Vec3 start = call.Vector(0), direction = call.Vector(1);
    const Probe probe = {start, direction, start, start + direction * directionLengths};
    float nearest = farthest;
    const auto test = [&](const SceneMesh& mesh, int side, const LastHit& objects) {
        FaceRules rules = FacingRules(call, probe);
        rules.facing = side;
        for (const RayHit& hit : HitsOf(call, mesh, probe, rules)) {
            if (hit.distance < nearest) {
                nearest = hit.distance;
                ReportHit(call, hit, objects);
            }
        }
    };
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        if (scene.worldStates[i].tag != 0) {
            test(StandingMesh(call, {false, i}), ShownSide(scene, i), {.lastHitWorldIndex = i});
        }
    }
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        if (scene.addedStates[i].tag != 0) {
            test(ShownMesh(call, i), 1, {.lastHitAddedIndex = i});
        }
    }

    const CollisionResult& result = ThreadShare<CollisionResult>(call);
    Vec3 tangent;
    Vec3PerpendicularBasis(tangent, result.lastHitNormal, 0);
    Vec3 cotangent = Cross(result.lastHitNormal, tangent);
    Vec3Normalize(cotangent);
    call.SetVector(2, result.lastHitPoint);
    call.SetVector(3, tangent);
    call.SetVector(4, cotangent);
    return nearest < farthest;
}

// The shape of the body that moved last: games move the same one frame after frame.
struct MovedBody {
    std::unique_ptr<CollisionMoveBody> movedBody;
};

int32_t MoveWithCollisions(ScriptCall& call) {
    if (FindAddedMesh(call, 0) != nullptr) {
        MovePhysicCollision(CurrentScene(call), call.Int(0), call.Vector(1),
                            RunShare<MovedBody>(call).movedBody);
    }
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"calcImpact", FindImpact},
    {"calcIntersection", FindImpact},
    {"movePhysicCollision", MoveWithCollisions},
    {"setCollisionEnveloppe", Answer<0>}, // each physics step sets its own
};

} // namespace

void BindCollisionsImpactFunctions(Session& session) {
    BindHandlers(session, handlers);
}
