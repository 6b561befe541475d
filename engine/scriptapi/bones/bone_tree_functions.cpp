// How a tree of bones is built: counts, children, depths and names.

#include "engine/animation/inverse_kinematics.h"
#include "engine/scriptapi/arguments/variable_arguments.h"
#include "engine/scriptapi/bones/tree_handlers.h"
#include "platform/basics/utf8.h"

namespace {

int CountNodes(const ScriptCall&, Skeleton& tree) {
    return CountBones(tree);
}

int CountChildren(const ScriptCall& call, Skeleton& tree) {
    const Bone* bone = FindBoneById(tree, call.Int(1));
    return bone != nullptr ? static_cast<int>(bone->children.size()) : 0;
}

int GetChild(const ScriptCall& call, Skeleton& tree) {
    const Bone* bone = FindBoneById(tree, call.Int(1));
    const int* child = bone != nullptr ? ElementAt(call, 2, bone->children) : nullptr;
    return child != nullptr ? *child : -1;
}

int GetChildren(const ScriptCall& call, Skeleton& tree) {
    const Bone* bone = FindBoneById(tree, call.Int(1));
    const std::span<int32_t> target = NamedInts(call, 2);
    if (bone == nullptr || target.empty()) {
        return -1;
    }
    CopyAtMost(target, bone->children);
    return static_cast<int>(bone->children.size());
}

int GetDepth(const ScriptCall& call, Skeleton& tree) {
    return static_cast<int>(MakeBoneChain(tree, call.Int(1)).bones.size()) - 1;
}

// The lowest id wins.
int FindNamedBone(const ScriptCall& call, Skeleton& tree) {
    const auto found = std::ranges::find(tree.bones, ToUtf8(call.Text(1)), &Bone::name);
    return found != tree.bones.end() ? static_cast<int>(found - tree.bones.begin()) : -1;
}

int32_t FindNamedBoneOfClone(ScriptCall& call) {
    const Clone* clone = FindCloneOrFree(call, 0);
    if (clone == nullptr) {
        return -1;
    }
    if (Skeleton* tree = SkeletonOfObject(call, clone->source)) {
        return FindNamedBone(call, *tree);
    }
    return IsWorldObject(CurrentScene(call), clone->source) ? -1 : 0;
}

constexpr ScriptHandler handlers[] = {
    {"getWOTreeNBNode", OfTree<CountNodes, NoTree::Zero>},
    {"getNbTreeBones", OfTree<CountNodes, NoTree::Zero>},
    {"getNbNodesBonesTree", OfTree<CountNodes>},
    {"getWOTreeNodeNBNext", OfTree<CountChildren, NoTree::Zero>},
    {"getWOTreeNodeIDNext", OfTree<GetChild, NoTree::MinusOne>},
    {"getChildsNodeBonesTree", OfTree<GetChildren>},
    {"getDepthNodeBonesTree", OfTree<GetDepth>},
    {"getWOTreeIndexBoneByName", OfTree<FindNamedBone, NoTree::MinusOne>},
    {"getCloneIndexBoneByName", FindNamedBoneOfClone},
};

} // namespace

void BindBonesBoneTreeFunctions(Session& session) {
    BindHandlers(session, handlers);
}
