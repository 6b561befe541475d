#include "engine/scriptapi/collisions/probes.h"

#include <cmath>

#include "engine/game/scene_switches.h"
#include "engine/game/thread_shares.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/scene_record.h"

namespace {

// Whoever wants a sleeping object awake has woken it before.
const Object3D& AsItIs(const SceneRecord& scene, ObjectRef object) {
    return ObjectOf(scene, object);
}

int MarkerOf(const SceneRecord& scene, int addedObject) {
    const int marker = scene.addedObjects[addedObject]->collisionSource;
    return IsAddedObject(scene, marker) ? marker : -1;
}

} // namespace

Probe ProbeOf(const ScriptCall& call, int pointArgument, int directionArgument) {
    const BallReach reach = BallReachOf(call);
    Probe probe = {.point = call.Vector(pointArgument),
                   .direction = call.Vector(directionArgument),
                   .from = {},
                   .to = {}};
    Vec3Normalize(probe.direction);
    probe.from = probe.point - probe.direction * reach.front;
    probe.to = probe.point + probe.direction * reach.behind;
    return probe;
}

BallReach BallReachOf(const ScriptCall& call) {
    ScriptNames& names = call.context.state.names;
    return {NamedFloat(names, "TEST_UP"), NamedFloat(names, "TEST_DOWN")};
}

const IgnoredTextures* IgnoredTexturesOf(const ScriptCall& call) {
    return &SceneRunShare<TextureTests>(CurrentScene(call)).textureTestOff;
}

FaceRules FacingRules(const ScriptCall& call, const Probe& probe) {
    return {.ignoredTextures = IgnoredTexturesOf(call), .direction = probe.direction, .facing = 1};
}

FaceRules NearRules(const ScriptCall& call, const Probe& probe) {
    FaceRules rules = FacingRules(call, probe);
    rules.nearPoint = probe.point;
    rules.margin = SessionShare<FaceMargin>(call).faceMargin;
    return rules;
}

int ShownSide(const SceneRecord& scene, int worldObject) {
    return IsStoredInsideOut(scene, {false, worldObject}) ? -1 : 1;
}

SceneMesh StandingMesh(const ScriptCall& call, ObjectRef object) {
    SceneRecord& scene = CurrentScene(call);
    const Object3D& mesh = AsItIs(scene, object);
    const bool isPosed =
        SceneRunShare<PosedMeshes>(scene).posedMeshes.contains(StateOf(scene, object).id);
    return {object,
            {&mesh, isPosed ? std::nullopt : std::optional(StandingPlacement(mesh)), {}, {}}};
}

SceneMesh ShownMesh(const ScriptCall& call, int addedObject) {
    const SceneRecord& scene = CurrentScene(call);
    const ObjectRef object = {true, addedObject};
    return ShownObject(scene, object) == object
               ? StandingMesh(call, object)
               : MeshPlacedBy(call, object, StandingPlacement(ObjectOf(scene, object)));
}

SceneMesh ShownToProbes(const ScriptCall& call, int addedObject) {
    const SceneRecord& scene = CurrentScene(call);
    SceneMesh shown = ShownMesh(call, addedObject);
    if (const int marker = MarkerOf(scene, addedObject); marker >= 0) {
        shown = StandingMesh(call, {true, marker});
        shown.isMarker = shown.isOwnMarker = true;
    } else if (const int ofSource = MarkerOf(scene, shown.object.index); ofSource >= 0) {
        shown = MeshPlacedBy(call, {true, ofSource},
                             StandingPlacement(*scene.addedObjects[addedObject]));
        shown.isMarker = true;
    }
    return shown;
}

SceneMesh MeshPlacedBy(const ScriptCall& call, ObjectRef object, const Mat4& placement,
                       bool lowDetail) {
    const SceneRecord& scene = CurrentScene(call);
    const ObjectRef shown = ShownObject(scene, object);
    const Object3D& mesh = AsItIs(scene, shown);
    return {.object = shown,
            .probed = {lowDetail && mesh.lod ? mesh.lod.get() : &mesh, placement, {}, {}},
            .instance = shown == object ? -1 : object.index};
}

Mat4 PlacementBy(const Vec3& position, const Vec3& rotation) {
    Mat4 placement;
    Mat4RotateEulerDegreesVec(placement, rotation);
    Mat4TranslateVec(placement, position);
    return placement;
}

float RadiusOf(const ScriptCall& call, ObjectRef object) {
    SceneRecord& scene = CurrentScene(call);
    const ObjectRef shown = ShownObject(scene, object);
    Object3D& mesh = *(shown.added ? scene.addedObjects : scene.worldObjects)[shown.index];
    if (mesh.radius < 0) {
        mesh.radius = ObjectRadius(mesh);
    }
    return mesh.radius;
}

bool IsInSquare(const Vec3& point, const Vec3& middle, float halfSide) {
    return std::abs(point.x - middle.x) <= halfSide && std::abs(point.z - middle.z) <= halfSide;
}

void RememberHitOn(const ScriptCall& call, const SceneMesh& mesh, const RayHit& hit) {
    RememberHit(call, mesh.object, hit);
    if (mesh.instance >= 0) {
        RememberHit(call, {true, mesh.instance}, hit);
    }
}

std::vector<RayHit> HitsOf(const ScriptCall& call, const SceneMesh& mesh, const Probe& probe,
                           const FaceRules& rules) {
    std::vector<RayHit> hits = FindProbeHits(mesh.probed, probe.from, probe.to, rules);
    if (!hits.empty()) {
        RememberHitOn(call, mesh, hits.back());
    }
    return hits;
}

void ReportHit(const ScriptCall& call, const RayHit& hit, const LastHit& objects) {
    ThreadShare<CollisionResult>(call) = {
        .lastHitPoint = hit.point, .lastHitNormal = hit.normal, .lastHitFace = hit.face};
    ThreadShare<LastHit>(call) = objects;
}

bool ReportLast(const ScriptCall& call, const std::vector<RayHit>& hits, const LastHit& objects) {
    if (!hits.empty()) {
        ReportHit(call, hits.back(), objects);
    }
    return !hits.empty();
}

bool ReportTopmost(const ScriptCall& call, const std::vector<RayHit>& hits, const LastHit& objects,
                   float& best) {
    bool found = false;
    for (const RayHit& hit : hits) {
        if (hit.point.y < best) {
            best = hit.point.y;
            ReportHit(call, hit, objects);
            found = true;
        }
    }
    return found;
}
