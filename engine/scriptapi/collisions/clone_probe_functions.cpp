// Probes of clones.

#include "engine/scene/clone.h"
#include "engine/scriptapi/collisions/probes.h"

namespace {

Mat4 PlacementOf(const Clone& clone) {
    Mat4 placement;
    Mat4ScaleVec(placement, clone.scale);
    Mat4PostMultiply(placement, clone.prop ? clone.prop->displayMatrix
                                           : PlacementBy(clone.position, clone.rotation));
    return placement;
}

// The mesh between two of its keys. Without them it stays as it is.
std::vector<Vec3> BlendedPositions(const Object3D& mesh, const Clone& clone,
                                   const Mat4& placement) {
    const auto hasKey = [&](int key) { return key >= 0 && key < KeyCount(mesh); };
    if (clone.kind == CloneKind::AddedObject || !hasKey(clone.keyA) || !hasKey(clone.keyB)) {
        return {};
    }
    const auto &a = mesh.keys[clone.keyA].vertices, &b = mesh.keys[clone.keyB].vertices;
    std::vector<Vec3> positions;
    for (size_t i = 0; i < mesh.vertices.size(); i++) {
        positions.push_back(
            Transformed(a[i].position + (b[i].position - a[i].position) * clone.t, placement));
    }
    return positions;
}

int32_t ProbeClone(ScriptCall& call) {
    const Clone* clone = CloneAt(call, 0);
    if (clone == nullptr || clone->source < 0 || clone->kind == CloneKind::SkinnedWorldObject) {
        return 0;
    }
    SceneRecord& scene = CurrentScene(call);
    const ObjectRef source = {ShowsAddedObject(clone->kind), clone->source};
    if (!ObjectExists(scene, source)) {
        return call.Fail(source.added ? noSuchAddedObject : noSuchWorldObject, 0);
    }
    const Probe probe = ProbeOf(call, 1, 2);
    SceneMesh mesh = MeshPlacedBy(call, source, PlacementOf(*clone));
    const Mat4& placement = *mesh.probed.placement;
    const Object3D& object = MeshOf(scene, source);
    const float scale =
        std::max({std::abs(clone->scale.x), std::abs(clone->scale.y), std::abs(clone->scale.z)});
    if (!IsInSquare(probe.point, TranslationOf(placement), RadiusOf(call, source) * scale)) {
        return 0;
    }
    mesh.probed.positions = BlendedPositions(object, *clone, placement);
    FaceRules rules = NearRules(call, probe);
    rules.margin = 0;
    rules.heightCounts = false;
    rules.normalsOfCorners = true;
    // worldI names no world object for clones.
    return ReportLast(call, HitsOf(call, mesh, probe, rules),
                      {.lastHitAddedIndex = source.added ? source.index : -1});
}

constexpr ScriptHandler handlers[] = {{"collideClone", ProbeClone}};

} // namespace

void BindCollisionsCloneProbeFunctions(Session& session) {
    BindHandlers(session, handlers);
}
