// Posing a figure that a script draws itself, and handing its bones to the script's effect.

#include "engine/animation/inverse_kinematics.h"
#include "engine/game/draw_sequence.h"
#include "engine/mesh/object3d.h"
#include "engine/render/effect_parameters.h"
#include "engine/scriptapi/arguments/variable_arguments.h"
#include "engine/scriptapi/bones/tree_handlers.h"

namespace {

constexpr std::string_view usualPalette = "PALETTE";
constexpr std::string_view noShader = "Shader not initialized.";

DrawSequence& DrawOf(const ScriptCall& call) {
    return ThreadShare<DrawSequence>(call);
}

// ---- What is drawn, and where

int32_t SelectTree(ScriptCall& call) {
    if (FindWorldObject(call, 0) != nullptr) {
        SelectDrawObject(DrawOf(call), DrawObjectMode::Tree, call.Int(0));
    }
    return 0;
}

template <ObjectFinder find>
int32_t TakeObjectMatrix(ScriptCall& call) {
    if (const Object3D* object = find(call, 0)) {
        DrawOf(call).drawMatrix = object->placementMatrix;
    }
    return 0;
}

// Does nothing unless a tree is selected.
template <int (*work)(const ScriptCall&, Skeleton&)>
int32_t OfDrawnTree(ScriptCall& call) {
    const DrawSequence& draw = DrawOf(call);
    if (draw.drawObjectMode != DrawObjectMode::Tree) {
        return 0;
    }
    if (Skeleton* tree = SkeletonOfObject(call, draw.drawObjectIndex)) {
        return work(call, *tree);
    }
    return IsWorldObject(CurrentScene(call), draw.drawObjectIndex) ? call.Fail(notABonesTree) : 0;
}

// ---- The palette

// Without a chosen effect nothing happens.
void PaletteUpload(const ScriptCall& call, std::span<const Mat4> bones, const Mat4& world,
                   std::string_view name) {
    constexpr int firstOfSelectedScene = 1024; // which for a tree is the current one
    const int chosen = DrawOf(call).drawShaderSlot;
    const int slot = chosen >= firstOfSelectedScene ? chosen - firstOfSelectedScene : chosen;
    if (slot < 0 || slot >= scriptShaderCount) {
        return;
    }
    VertexBuffer* effect = CurrentScene(call).scriptShaders[slot].buffer.get();
    for (int id = 0; id < std::ssize(bones); id++) {
        SetEffectArray(effect, name, id, Product(bones[id], world));
    }
}

int ShowPose(const ScriptCall& call, Skeleton& tree, std::string_view name = usualPalette,
             std::string_view withoutShader = noShader) {
    if (DrawOf(call).drawShaderSlot < 0) {
        return call.Fail(withoutShader);
    }
    ComputeRestPose(tree);
    PaletteUpload(call, tree.boneMatrices, DrawOf(call).drawMatrix, name);
    return 0;
}

// ---- Poses

template <BoneAccess access>
int ReadBone(const ScriptCall& call, Skeleton& tree) {
    if (Bone* bone = FindBoneById(tree, call.Int(0))) {
        access(call, *bone);
    }
    return 0;
}

template <BoneAccess access>
int EditBone(const ScriptCall& call, Skeleton& tree) {
    Bone* bone = FindBoneById(tree, call.Int(0));
    if (bone == nullptr) {
        return 0;
    }
    access(call, *bone);
    return ShowPose(call, tree);
}

int ShowKeys(const ScriptCall& call, Skeleton& tree) {
    if (IsBoneKey(call.Int(0)) && IsBoneKey(call.Int(1))) {
        PoseByKeys(call, tree, 0);
    } else {
        InterpolateBonesKeys(tree, 0, 0, 0);
    }
    return ShowPose(call, tree, usualPalette, "Shader not initialized for Tree Palette.");
}

int ShowKeysInNamedPalette(const ScriptCall& call, Skeleton& tree) {
    PoseByKeys(call, tree, 1);
    return ShowPose(call, tree, call.Text(0));
}

int ShowTwoPairs(const ScriptCall& call, Skeleton& tree) {
    PoseByTwoPairs(call, tree, 0);
    return ShowPose(call, tree);
}

// The function gets each bone's depth and id, and a matrix to write that takes the place of the
// bone's rotation and scale. It may change the scene, so the tree is a copy.
std::vector<Mat4> EvaluateOwnerMatrices(Session& session, const ScriptCallback& owner,
                                        const Skeleton& tree, const Mat4& world) {
    std::vector<Mat4> matrices(tree.bones.size(), world);
    std::vector<int> depths(tree.bones.size());
    WalkBones(tree, tree.root, [&](int id, int parent) {
        depths[id] = parent < 0 ? 0 : depths[parent] + 1;
        Mat4 given;
        RunCallback(session, owner, {depths[id], id, {&given[0], 16}});
        const Bone& bone = tree.bones[id];
        Mat4 own;
        Mat4TranslateVec(own, -bone.pivot);
        Mat4PostMultiply(own, given);
        Mat4TranslateVec(own, bone.pivot + bone.translation);
        matrices[id] = Product(own, parent < 0 ? world : matrices[parent]);
    });
    return matrices;
}

int ShowOwnerMatrices(const ScriptCall& call, Skeleton& tree) {
    const ScriptFunction* owner = NamedFunction(call, 0);
    if (owner == nullptr) {
        return call.Fail("Function not referenced.");
    }
    const DrawSequence draw = DrawOf(call);
    Skeleton copy;
    static_cast<KeptSkeleton&>(copy) = tree;
    const std::vector<Mat4> matrices =
        EvaluateOwnerMatrices(*call.session, owner, copy, draw.drawMatrix);
    Skeleton* after = SkeletonOfObject(call, draw.drawObjectIndex);
    if (after != nullptr && after->bones.size() == matrices.size()) {
        after->boneMatrices = matrices;
    }
    PaletteUpload(call, matrices, Mat4(), usualPalette); // they are in the world already
    return 0;
}

// ---- Joints in the world

int GetJointPosition(const ScriptCall& call, Skeleton& tree) {
    BoneChain chain = MakeBoneChain(tree, call.Int(0));
    if (!chain.bones.empty()) {
        ComputePivotBoneMatrix(tree, chain);
        call.SetVector(1, Transformed(chain.positions[0], DrawOf(call).drawMatrix));
    }
    return 0;
}

int GetJointRotation(const ScriptCall& call, Skeleton& tree) {
    if (const Mat4* matrix = ElementAt(call, 0, tree.boneMatrices)) {
        call.SetVector(1, EulersOfMatrix(Product(*matrix, DrawOf(call).drawMatrix)));
    }
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"drawAddedSetWOTree", SelectTree},
    {"drawAddedAnimMatrix", TakeObjectMatrix<FindAddedObject>},
    {"drawTreeAnimMatrix", TakeObjectMatrix<FindWorldObject>},
    {"drawTreeGetEulers", OfDrawnTree<ReadBone<getEulers>>},
    {"drawTreeGetTranslate", OfDrawnTree<ReadBone<getTranslation>>},
    {"drawTreeSetEulers", OfDrawnTree<EditBone<setEulers>>, Gate::Device},
    {"drawTreeAddEulers", OfDrawnTree<EditBone<addEulers>>, Gate::Device},
    {"drawTreeSetTranslate", OfDrawnTree<EditBone<setTranslation>>, Gate::Device},
    {"drawTreeAddTranslate", OfDrawnTree<EditBone<addTranslation>>, Gate::Device},
    {"drawTreeInterpolateKeys", OfDrawnTree<ShowKeys>, Gate::Device},
    {"drawTreeInterpolateKeysName", OfDrawnTree<ShowKeysInNamedPalette>, Gate::Device},
    {"drawTreeInterpolateTwoKeys", OfDrawnTree<ShowTwoPairs>, Gate::Device},
    {"drawTreeOwnerMatrix", OfDrawnTree<ShowOwnerMatrices>, Gate::Device},
    {"drawTreeGetPositionPivotBone", OfDrawnTree<GetJointPosition>},
    {"drawTreeGetRotationPivotBone", OfDrawnTree<GetJointRotation>},
};

} // namespace

void BindBonesDrawTreeFunctions(Session& session) {
    BindHandlers(session, handlers);
}
