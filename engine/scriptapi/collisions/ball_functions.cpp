// Whether a ball touches the faces of objects.

#include "engine/scene/scene_record.h"
#include "engine/scriptapi/collisions/probes.h"

namespace {

enum Table { world, added };

// The last touched face counts. Scripts read the object's number from worldI, whatever its table.
bool TouchesBall(const ScriptCall& call, const SceneMesh& mesh, int object, const Vec3& centre,
                 float radius) {
    const std::vector<RayHit> hits =
        FindBallHits(mesh.probed, centre, radius, BallReachOf(call),
                     mesh.isMarker ? nullptr : IgnoredTexturesOf(call));
    if (hits.empty()) {
        return false;
    }
    RememberHitOn(call, mesh, hits.back());
    return ReportLast(call, hits, {.lastHitWorldIndex = object});
}

// Only this one meets an instance as the small box that it is stored as.
template <Table table>
int32_t TestBall(ScriptCall& call) {
    const Object3D* object = table == added ? FindAddedObject(call, 0) : FindWorldObject(call, 0);
    if (object == nullptr) {
        return 0;
    }
    const SceneRecord& scene = CurrentScene(call);
    const bool hasMarker = table == added && IsAddedObject(scene, object->collisionSource);
    const SceneMesh mesh = hasMarker ? ShownToProbes(call, call.Int(0))
                                     : StandingMesh(call, {table == added, call.Int(0)});
    return TouchesBall(call, mesh, call.Int(0), VectorFrom(call, 1), call.Float(4));
}

template <Table table>
int32_t TestBallOnTagged(ScriptCall& call) {
    const SceneRecord& scene = CurrentScene(call);
    const int count = table == added ? AddedObjectCount(scene) : WorldObjectCount(scene);
    bool touches = false;
    for (int i = 0; i < count; i++) {
        if (StateOf(scene, {table == added, i}).tag == 0 ||
            (table == added && scene.addedStates[i].noCollide)) {
            continue;
        }
        const SceneMesh mesh =
            table == added ? ShownToProbes(call, i) : StandingMesh(call, {false, i});
        touches |= TouchesBall(call, mesh, i, VectorFrom(call, 0), call.Float(3));
    }
    return touches;
}

constexpr ScriptHandler handlers[] = {
    {"ballAdded", TestBall<added>},
    {"ballWorld", TestBall<world>},
    {"ballTaggedAdded", TestBallOnTagged<added>},
    {"ballTaggedWorld", TestBallOnTagged<world>},
};

} // namespace

void BindCollisionsBallFunctions(Session& session) {
    BindHandlers(session, handlers);
}
