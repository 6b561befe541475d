// The keys that a clone is shown between.

#include "engine/game/secondary_scenes.h"
#include "engine/scene/drawing/clone_draws.h"
#include "engine/scriptapi/bones/tree_handlers.h"

namespace {

// Clones keep 16 bits of a key.
int KeyAt(const ScriptCall& call, int argument) {
    return static_cast<int16_t>(call.Int(argument));
}

// From 0 to 1; what is no number counts as 1.
float ShareAt(const ScriptCall& call, int argument) {
    const float share = call.Float(argument);
    return share <= 1 ? std::max(share, 0.0f) : 1;
}

// The tree is shared by the source and all its clones. Null: there is none.
Skeleton* PoseSourceTree(const ScriptCall& call, const Clone& clone) {
    Skeleton* tree = SkeletonOfObject(call, clone.source);
    if (tree != nullptr) {
        PoseCloneSkeleton(CurrentScene(call), clone, clone.source);
    }
    return tree;
}

int32_t ApplyPose(ScriptCall& call) {
    const Clone* clone = FindCloneOrFree(call, 0);
    if (clone == nullptr) {
        return -1;
    }
    PoseSourceTree(call, *clone);
    return 0;
}

enum class Animation { OnePair, OnePairAndTurn, TwoPairs };

template <Animation animation>
int32_t SetAnimation(ScriptCall& call) {
    Clone* clone = FindClone(call, 0);
    if (clone == nullptr) {
        return -1;
    }
    clone->keyA = KeyAt(call, 1);
    clone->keyB = KeyAt(call, 2);
    clone->twoAnimations = animation == Animation::TwoPairs;
    clone->t = ShareAt(call, clone->twoAnimations ? 7 : 3);
    if (clone->twoAnimations) {
        clone->t1 = ShareAt(call, 3);
        clone->sndKeyA = KeyAt(call, 4);
        clone->sndKeyB = KeyAt(call, 5);
        clone->t2 = ShareAt(call, 6);
    }
    Skeleton* tree =
        clone->kind == CloneKind::SkinnedWorldObject ? PoseSourceTree(call, *clone) : nullptr;
    if (tree != nullptr && animation == Animation::OnePairAndTurn) {
        if (Bone* bone = FindBoneById(*tree, call.Int(4))) {
            addEulers(call, *bone);
        }
    }
    return 0;
}

int32_t SetSecondaryAnimation(ScriptCall& call) {
    SecondaryScene* secondary = FindSecondary(call, 0);
    if (secondary == nullptr) {
        return -1;
    }
    Clone* clone = FindElement(call, 1, ClonesOfSecondaryScene(*call.session, *secondary));
    if (clone == nullptr) {
        return -1;
    }
    clone->keyA = KeyAt(call, 2);
    clone->keyB = KeyAt(call, 3);
    clone->t = call.Float(4);
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"setCloneBonesPose", ApplyPose},
    {"setCloneAnim", SetAnimation<Animation::OnePair>},
    {"setCloneAnimPlus", SetAnimation<Animation::OnePairAndTurn>},
    {"setCloneAnimTwo", SetAnimation<Animation::TwoPairs>},
    {"setSecondaryCloneAnim", SetSecondaryAnimation},
};

} // namespace

void BindBonesClonePoseFunctions(Session& session) {
    BindHandlers(session, handlers);
}
