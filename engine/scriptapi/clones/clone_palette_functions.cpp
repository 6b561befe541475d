// Poses that clones keep for themselves. The bones that are changed are those of the source; the
// clone keeps their matrices.

#include "engine/animation/bone_pose.h"
#include "engine/scriptapi/arguments/bone_arguments.h"

namespace {

int32_t CountPivots(ScriptCall& call) {
    const Clone* clone = FindCloneOrFree(call, 0);
    if (clone == nullptr) {
        return -1;
    }
    const bool isFigure = clone->kind == CloneKind::SkinnedWorldObject &&
                          IsWorldObject(CurrentScene(call), clone->source);
    const Skeleton* tree = isFigure ? SkeletonOfObject(call, clone->source) : nullptr;
    return tree != nullptr ? CountBones(*tree) : 0;
}

enum class Palette { Stays, Renewed };

template <BoneAccess access, Palette palette = Palette::Renewed>
int32_t OfPivot(ScriptCall& call) {
    const Clone* found = FindCloneOrFree(call, 0);
    if (found == nullptr) {
        return -1;
    }
    Skeleton* tree = SkeletonOfObject(call, found->source);
    Bone* bone = tree != nullptr ? FindBoneById(*tree, call.Int(1)) : nullptr;
    if (bone == nullptr) {
        return 0;
    }
    access(call, *bone);
    if (palette == Palette::Renewed) {
        ComputeRestPose(*tree);
        Clone& clone = *CloneAt(call, 0); // it has a source, so it isn't free
        clone.paletteMode = ClonePose::PlacedPalette;
        clone.palette = tree->boneMatrices;
    }
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"getCloneNbPivots", CountPivots},
    {"getClonePivotEulers", OfPivot<getEulers, Palette::Stays>},
    {"getClonePivotTranslate", OfPivot<getTranslation, Palette::Stays>},
    {"setClonePivotEulers", OfPivot<setEulers>},
    {"setClonePivotTranslate", OfPivot<setTranslation>},
    {"addClonePivotEulers", OfPivot<addEulers>},
    {"addClonePivotTranslate", OfPivot<addTranslation>},
};

} // namespace

void BindClonesClonePaletteFunctions(Session& session) {
    BindHandlers(session, handlers);
}
