// Probes of objects as if they stood elsewhere.

#include "engine/scriptapi/collisions/probes.h"

namespace {

enum Keep { last, nearest };
enum Detail { full, low };

struct PlacedProbe {
    bool added;
    Keep keep;
    Detail detail;
    bool scaled; // by another vector behind the rotation
};

// The hit nearest to the start of the segment; of equal ones the first.
const RayHit* FindNearest(const std::vector<RayHit>& hits) {
    const auto found = std::ranges::min_element(hits, {}, &RayHit::distance);
    return found != hits.end() ? &*found : nullptr;
}

template <PlacedProbe kind>
int32_t ProbePlaced(ScriptCall& call) {
    const Object3D* object = kind.added ? FindAddedMesh(call, 0) : FindWorldMesh(call, 0);
    if (object == nullptr) {
        return 0;
    }

    constexpr int point = kind.scaled ? 4 : 3;
    Mat4 placement;
    if (kind.scaled) {
        Mat4ScaleVec(placement, call.Vector(3));
    }
    const Mat4 unscaled = PlacementBy(call.Vector(1), call.Vector(2));
    Mat4PostMultiply(placement, unscaled);
    SceneMesh mesh = MeshPlacedBy(call, {kind.added, call.Int(0)}, placement, kind.detail == low);
    mesh.probed.turn = unscaled;

    const Probe probe = ProbeOf(call, point, point + 1);
    const FaceRules rules = {.direction = probe.direction,
                             .facing = kind.added ? 1 : ShownSide(CurrentScene(call), call.Int(0))};
    const std::vector<RayHit> hits = HitsOf(call, mesh, probe, rules);
    // Scripts read the number of an added object from worldI, too.
    const LastHit objects = {.lastHitWorldIndex = call.Int(0)};
    if (const RayHit* hit = kind.keep == nearest ? FindNearest(hits) : nullptr) {
        ReportHit(call, *hit, objects);
        return 1;
    }
    return ReportLast(call, hits, objects);
}

constexpr ScriptHandler handlers[] = {
    {"collideAddedPlaced", ProbePlaced<PlacedProbe{true, last, full, false}>},
    {"collideAddedPlacedClosest", ProbePlaced<PlacedProbe{true, nearest, full, false}>},
    {"collideAddedLODPlaced", ProbePlaced<PlacedProbe{true, last, low, false}>},
    {"collideAddedPlacedScale", ProbePlaced<PlacedProbe{true, last, full, true}>},
    {"collideAddedLODPlacedScale", ProbePlaced<PlacedProbe{true, last, low, true}>},
    {"collideWorldPlaced", ProbePlaced<PlacedProbe{false, last, full, false}>},
    {"collideWorldPlacedClosest", ProbePlaced<PlacedProbe{false, nearest, full, false}>},
};

} // namespace

void BindCollisionsPlacedProbeFunctions(Session& session) {
    BindHandlers(session, handlers);
}
