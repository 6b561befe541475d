// Objects between two of their vertex keys, and the vertices of a pose for scripts to read.

#include "engine/animation/posed_vertices.h"
#include "engine/game/draw_sequence.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/drawing/object_draws.h"
#include "engine/scene/morphs.h"
#include "engine/scriptapi/arguments/calculated_places.h"
#include "engine/scriptapi/arguments/mesh_shares.h"
#include "engine/scriptapi/bones/tree_handlers.h"

namespace {

bool CheckVertexKeys(const ScriptCall& call, int first, int keyCount) {
    return CheckIndex(call, first, keyCount) && CheckIndex(call, first + 1, keyCount);
}

int32_t ChooseMorph(ScriptCall& call) {
    SetAddedMorph(CurrentScene(call), call.Int(0), call.Int(1), call.Int(2), call.Float(3));
    return 0;
}

// For the script's next draws. The scene's own draws go on showing the object's morph.
int32_t MorphDrawnObject(ScriptCall& call) {
    SceneRecord& scene = CurrentScene(call);
    const int object = ThreadShare<DrawSequence>(call).drawObjectIndex;
    if (!IsAddedObject(scene, object)) {
        return call.Fail(noSuchAddedObject, 0);
    }
    if (AddedObjectFrameCount(scene, object) == 0) {
        return 0;
    }
    if (Object3D& mesh = MeshOf(scene, {true, object}); !scene.superRender) {
        if (!CheckVertexKeys(call, 0, KeyCount(mesh))) {
            return -1;
        }
        if (ShownObject(scene, {true, object}).index == object) { // a source keeps its own morph
            MorphShadedVertices(mesh, call.Int(0), call.Int(1), call.Float(2), 1);
        }
    }
    AddedObjectState& state = scene.addedStates[object];
    const ScopedValue key1(state.morphKey1, call.Int(0)), key2(state.morphKey2, call.Int(1));
    const ScopedValue blend(state.morphBlend, call.Float(2));
    ClampAddedObjectFrame(scene, object);
    return 0;
}

// The keys are the last arguments; before them may stand a position and a rotation. An instance
// has its vertices calculated in its source, where scripts read them.
template <bool added, bool hasPlace>
int32_t CalculatePose(ScriptCall& call) {
    const Object3D* object = added ? FindAddedObject(call, 0) : FindWorldObject(call, 0);
    if (object == nullptr) {
        return 0;
    }
    SceneRecord& scene = CurrentScene(call);
    const ObjectRef placed = {added, call.Int(0)}, calculated = ShownObject(scene, placed);
    UseCalculatedPlaces(*call.session, scene); // else the next reader would undo it
    Object3D& mesh = ObjectOf(scene, calculated);
    const Mat4 placement =
        hasPlace ? PlaceMatrix(call.Vector(1), call.Vector(2)) : StandingPlacement(*object);
    const int keys = hasPlace ? 3 : 1;
    if (Skeleton* tree = added ? nullptr : SkeletonAt(call, 0)) {
        PoseByKeys(call, *tree, keys);
        ComputeRestPose(*tree);
        CalculateSkinnedVertices(mesh, *tree, placement);
    } else if (KeyCount(mesh) == 0) {
        TransformObjectByMatrices(mesh, placement, placement);
    } else if (CheckVertexKeys(call, keys, KeyCount(mesh))) {
        CalculateMorphedVertices(mesh, call.Int(keys), call.Int(keys + 1), call.Float(keys + 2),
                                 placement);
    } else {
        return -1;
    }
    // What only stands where it is needs no mention.
    const bool hasBones = !added && SkeletonAt(call, 0) != nullptr;
    if (calculated != placed) {
        NoteCalculated(scene, placed, placement);
    } else if (hasPlace || hasBones || KeyCount(mesh) > 0) {
        SceneRunShare<PosedMeshes>(scene).posedMeshes.insert(StateOf(scene, calculated).id);
    }
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"setAddedMorph", ChooseMorph},
    {"drawAddedInterpolateKeys", MorphDrawnObject, Gate::Device},
    {"worldCalculateTreeMorph", CalculatePose<false, false>},
    {"worldCalculateTreeMorphMatrix", CalculatePose<false, true>},
    {"addedCalculateTreeMorph", CalculatePose<true, false>},
    {"addedCalculateTreeMorphMatrix", CalculatePose<true, true>},
};

} // namespace

void BindBonesMorphFunctions(Session& session) {
    BindHandlers(session, handlers);
}
