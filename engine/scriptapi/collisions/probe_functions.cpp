// Probes of objects where they stand.

#include "engine/game/thread_shares.h"
#include "engine/scene/scene_record.h"
#include "engine/scriptapi/collisions/probes.h"

namespace {

FaceRules RulesFor(const ScriptCall& call, const SceneMesh& mesh, const Probe& probe) {
    FaceRules rules = NearRules(call, probe);
    if (mesh.isMarker) {
        rules.ignoredTextures = nullptr;
    }
    if (mesh.isOwnMarker) {
        rules.nearPoint.reset();
    }
    return rules;
}

std::vector<RayHit> HitsOnAdded(const ScriptCall& call, int object, const Probe& probe) {
    const SceneMesh mesh = ShownToProbes(call, object);
    return HitsOf(call, mesh, probe, RulesFor(call, mesh, probe));
}

std::vector<RayHit> HitsOnWorld(const ScriptCall& call, int object, const Probe& probe) {
    const SceneMesh mesh = StandingMesh(call, {false, object});
    FaceRules rules = NearRules(call, probe);
    rules.facing = ShownSide(CurrentScene(call), object);
    return HitsOf(call, mesh, probe, rules);
}

int32_t ProbeAdded(ScriptCall& call) {
    return FindAddedMesh(call, 0) != nullptr &&
           ReportLast(call, HitsOnAdded(call, call.Int(0), ProbeOf(call, 1, 2)),
                      {.lastHitAddedIndex = call.Int(0)});
}

int32_t ProbeAddedForTopmost(ScriptCall& call) {
    if (FindAddedMesh(call, 0) == nullptr) {
        return 0;
    }
    float topmost = 10000;
    ThreadShare<CollisionResult>(call).lastHitPoint.y = topmost; // what scripts read after a miss
    return ReportTopmost(call, HitsOnAdded(call, call.Int(0), ProbeOf(call, 1, 2)),
                         {.lastHitAddedIndex = call.Int(0)}, topmost);
}

int32_t ProbeWorld(ScriptCall& call) {
    return FindWorldObject(call, 0) != nullptr &&
           ReportLast(call, HitsOnWorld(call, call.Int(0), ProbeOf(call, 1, 2)),
                      {.lastHitWorldIndex = call.Int(0)});
}

int32_t ProbeTagged(ScriptCall& call) {
    const SceneRecord& scene = CurrentScene(call);
    const Probe probe = ProbeOf(call, 0, 1);
    float topmost = 100000;
    bool found = false;
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        if (scene.worldStates[i].tag != 0) {
            found |=
                ReportTopmost(call, HitsOnWorld(call, i, probe), {.lastHitWorldIndex = i}, topmost);
        }
    }
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        if (scene.addedStates[i].tag != 0 && !scene.addedStates[i].noCollide) {
            found |=
                ReportTopmost(call, HitsOnAdded(call, i, probe), {.lastHitAddedIndex = i}, topmost);
        }
    }
    return found;
}

int32_t ProbeBox(ScriptCall& call) {
    const Probe probe = ProbeOf(call, 0, 1);
    return SegmentHitsBox(call.Vector(2), call.Vector(3), probe.from, probe.to);
}

int32_t SetFaceMargin(ScriptCall& call) {
    const float margin = call.Float(0);
    SessionShare<FaceMargin>(call) = margin >= 0 ? FaceMargin{margin} : FaceMargin();
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"collideAdded", ProbeAdded}, {"collideAddedUp", ProbeAddedForTopmost},
    {"collideWorld", ProbeWorld}, {"collideTagged", ProbeTagged},
    {"collideBounds", ProbeBox},  {"minimalCollide", SetFaceMargin},
};

} // namespace

void BindCollisionsProbeFunctions(Session& session) {
    BindHandlers(session, handlers);
    KeepForEachThread(
        session, [](Session & its) -> auto& { return SessionShare<FaceMargin>(its); });
}
