// Probes of meshes that the quarter grid lifts.

#include "engine/runtime/collisions/quarter_grid.h"
#include "engine/scriptapi/collisions/quarter_probes.h"

QuarterPatch PatchOf(const ScriptCall& call, int first) {
    return {
        .lift = call.Vector(first),
        .corner = call.Vector(first + 1),
        .size = call.Vector(first + 3), // the argument before it, the other corner, isn't needed
        .position = call.Vector(first + 4),
        .rotation = {}};
}

SceneMesh LiftedMesh(const ScriptCall& call, ObjectRef object, const QuarterPatch& patch,
                     bool lowDetail) {
    const QuarterGrid& grid = ThreadShare<QuarterGrid>(call);
    const Mat4 placement = PlacementBy(patch.position, patch.rotation);
    SceneMesh mesh = MeshPlacedBy(call, object, placement, lowDetail);
    for (const ObjectVertex& vertex : mesh.probed.mesh->vertices) {
        const Vec3 position = Position(vertex);
        const float height = QuarterHeight(grid, position, patch.corner, patch.size, patch.easing);
        mesh.probed.positions.push_back(Transformed(position + patch.lift * height, placement));
    }
    return mesh;
}

namespace {

enum Detail { full, low };
enum Place { moved, turned }; // turned: a rotation follows the position
enum Slopes { straight, eased, easedEverywhere };

template <Detail detail, Place place, Slopes slopes>
int32_t ProbeQuarter(ScriptCall& call) {
    if (AddedObjectAt(call, 0) == nullptr) {
        return call.Fail("Quarter " + call.function.name + " with Additionnal (" +
                             std::to_string(call.Int(0)) + ") in error.",
                         0);
    }
    FindAddedMesh(call, 0); // wakes it
    const Probe probe = ProbeOf(call, 1, 2);
    QuarterPatch patch = PatchOf(call, 3);
    if (place == turned) {
        patch.rotation = call.Vector(8);
    }
    if (slopes != straight) {
        patch.easing = call.Float(8);
    }
    if (slopes != easedEverywhere && !IsNearPatch(patch, probe.point)) {
        return 0;
    }
    FaceRules rules = NearRules(call, probe);
    rules.margin = 0;
    rules.heightCounts = false;
    if (slopes == easedEverywhere) {
        rules.nearPoint.reset();
        rules.facing = 0;
    }
    const SceneMesh mesh = LiftedMesh(call, {true, call.Int(0)}, patch, detail == low);
    return ReportLast(call, HitsOf(call, mesh, probe, rules), {.lastHitAddedIndex = call.Int(0)});
}

constexpr ScriptHandler handlers[] = {
    {"collideAddedQuarterPosition", ProbeQuarter<full, moved, straight>},
    {"collideAddedQuarterPositionSin", ProbeQuarter<full, moved, eased>},
    {"collideAddedQuarterPositionSinNoTest", ProbeQuarter<full, moved, easedEverywhere>},
    {"collideAddedQuarter", ProbeQuarter<full, turned, straight>},
    {"collideAddedQuarterLODPosition", ProbeQuarter<low, moved, straight>},
    {"collideAddedQuarterLODPositionSin", ProbeQuarter<low, moved, eased>},
    {"collideAddedQuarterLOD", ProbeQuarter<low, turned, straight>},
};

} // namespace

void BindCollisionsQuarterProbeFunctions(Session& session) {
    BindHandlers(session, handlers);
}
