// Probes of buildings: of all floors that the segment crosses, that on which the point stands.

#include "engine/scriptapi/collisions/quarter_probes.h"

namespace {

enum Faces { all, walls };

// Of two hits, one after the other along y, between which the point lies, the first. Where several
// pairs enclose it the last pair counts.
const RayHit* FindStorey(std::vector<RayHit>& hits, const Vec3& point) {
    std::ranges::stable_sort(hits, {}, [](const RayHit& hit) { return hit.point.y; });
    const auto isInFront = [&](const RayHit& hit) {
        return Vec3Dot(hit.normal, point - hit.point) > 0;
    };
    const RayHit* storey = nullptr;
    for (size_t i = 0; i + 1 < hits.size(); i++) {
        if (!isInFront(hits[i]) && isInFront(hits[i + 1])) {
            storey = &hits[i];
        }
    }
    return storey;
}

int32_t FindAndReport(const ScriptCall& call, const SceneMesh& mesh, const Probe& probe,
                      Faces faces, const LastHit& objects) {
    FaceRules rules = NearRules(call, probe);
    rules.facing = 0;
    rules.margin = 0;
    rules.heightCounts = false;
    rules.steepOnly = faces == walls;
    rules.normalsOfCorners = true;
    std::vector<RayHit> hits = HitsOf(call, mesh, probe, rules);
    if (hits.empty()) {
        return 0;
    }
    const int lastFace = hits.back().face; // scripts get this one, whichever storey it is
    RayHit reported = hits.back();
    if (const RayHit* storey = FindStorey(hits, probe.point)) {
        reported = *storey;
        reported.face = lastFace;
    }
    ReportHit(call, reported, objects);
    return 1;
}

template <bool added, Faces faces>
int32_t ProbeStorey(ScriptCall& call) {
    const ObjectRef object = {added, call.Int(0)};
    if ((added ? FindAddedObject : FindWorldObject)(call, 0) == nullptr) {
        return 0;
    }
    const Probe probe = ProbeOf(call, 1, 2);
    const Vec3 position = call.Vector(3);
    if (!IsInSquare(probe.point, position, RadiusOf(call, object))) {
        return 0;
    }
    const SceneMesh mesh = MeshPlacedBy(call, object, PlacementBy(position, call.Vector(4)));
    return FindAndReport(call, mesh, probe, faces,
                         added ? LastHit{.lastHitAddedIndex = call.Int(0)}
                               : LastHit{.lastHitWorldIndex = call.Int(0)});
}

template <Faces faces>
int32_t ProbeQuarterStorey(ScriptCall& call) {
    if (FindAddedObject(call, 0) == nullptr) {
        return 0;
    }
    const Probe probe = ProbeOf(call, 1, 2);
    QuarterPatch patch = PatchOf(call, 3);
    patch.rotation = call.Vector(8);
    return IsNearPatch(patch, probe.point) &&
           FindAndReport(call, LiftedMesh(call, {true, call.Int(0)}, patch), probe, faces,
                         {.lastHitAddedIndex = call.Int(0)});
}

constexpr ScriptHandler handlers[] = {
    {"collideAddedStage", ProbeStorey<true, all>},
    {"collideAddedWallStage", ProbeStorey<true, walls>},
    {"collideWorldStage", ProbeStorey<false, all>},
    {"collideWorldWallStage", ProbeStorey<false, walls>},
    {"collideAddedQuarterStage", ProbeQuarterStorey<all>},
    {"collideAddedQuarterWallStage", ProbeQuarterStorey<walls>},
};

} // namespace

void BindCollisionsStoreyProbeFunctions(Session& session) {
    BindHandlers(session, handlers);
}
