// The panel "Bones Edit": weights, the set of temporary nodes, and keys. What bone_keys_panel.cpp
// has stands below them.

#include <algorithm>

#include "editor/panels/bone_edits.h"
#include "editor/panels/panel_buttons.h"
#include "editor/panels/panel_parts.h"
#include "editor/viewport/bone_overlay.h"
#include "editor/viewport/view_state.h"
#include "engine/animation/bone_pose.h"
#include "engine/animation/bone_tree.h"
#include "engine/animation/key_ranges.h"
#include "engine/animation/posed_vertices.h"
#include "engine/animation/skeleton_tools.h"
#include "engine/edit/core/targets.h"
#include "engine/edit/objects/object_motion.h"
#include "engine/mesh/transforms.h"
#include "engine/modeller/rigging/biped_names.h"
#include "engine/modeller/rigging/bone_set.h"
#include "engine/modeller/rigging/bone_weights.h"
#include "engine/modeller/rigging/limb_bones.h"
#include "engine/modeller/rigging/temporary_nodes.h"
#include "platform/files/files.h"

namespace {

constexpr int hideBonesLatch = 26, boundsCameraLatch = 113;
constexpr int bonesForPhones = 52; // as many as the shaders of small devices take

BoneTools& Tools(EditorProgram& program) {
    return CurrentEditor(program).shares.Get<BoneTools>();
}
int SelectedNode(EditorProgram& program) {
    return ViewOf(program).currentBoneId;
}
int CurrentKey(EditorProgram& program) {
    return CurrentEditor(program).modes.bonesKey;
}

std::optional<PartKind> SelectionMode(const SceneRecord& scene) {
    return scene.vertexSelectMode ? std::optional(PartKind::Vertices)
           : scene.faceSelectMode ? std::optional(PartKind::Faces)
                                  : std::nullopt;
}

Outcome DoneIf(bool isDone) {
    return isDone ? Done() : NothingToDo();
}

// ---- Which node

void StepToNode(EditorProgram& program, int part) {
    StepNode(program, part == 1 ? 1 : -1);
}
void FollowToNode(EditorProgram& program, int part) {
    FollowNodes(program, part == 1);
}

// ---- Links, which the next click on a node makes or ends

void ArmLink(EditorProgram& program, int) {
    if (SelectedNode(program) >= 0) {
        Tools(program).createLinkPending = true;
    }
}
void ArmLinkEdit(EditorProgram& program, int part) {
    if (SelectedNode(program) >= 0) {
        Tools(program).linkEditPending = true;
        Tools(program).linkEditMode = static_cast<BoneTools::LinkEdit>(part - 1);
    }
}

// ---- Weights

void ResetWeights(EditorProgram& program, int) {
    EditWorldMesh(program, [](Edit&, Object3D& mesh) {
        BindAllVertices(mesh, 0);
        return Done();
    });
}

void AttributeSelection(EditorProgram& program, int) {
    EditNodes(program, [node = SelectedNode(program)](Edit& edit, Object3D& mesh, Skeleton& nodes) {
        if (FindBoneById(nodes, node) == nullptr) {
            return Refused("No selected node.");
        }
        if (!SelectionMode(edit.scene)) {
            return Refused(selectPartsMessage);
        }
        if (edit.scene.faceSelectMode) {
            BindSelection(mesh, node, PartKind::Faces);
        }
        if (edit.scene.vertexSelectMode) {
            BindSelection(mesh, node, PartKind::Vertices);
        }
        return Done();
    });
}

void AttributeMapIslands(EditorProgram& program, int) {
    EditNodes(program, [node = SelectedNode(program)](Edit& edit, Object3D& mesh, Skeleton& nodes) {
        if (!edit.scene.faceSelectMode || !HasSelectedFaces(mesh)) {
            return Refused("You must select approximate faces.");
        }
        if (FindBoneById(nodes, node) == nullptr) {
            return Refused("No selected node.");
        }
        BindTaggedFacesToBone(mesh, node);
        return Done();
    });
}

// For buttons that work on the selection of the mode that is on.
template <void (*change)(Object3D&, PartKind)>
void ChangeSelectedWeights(EditorProgram& program, int) {
    EditWorldMesh(program, [](Edit& edit, Object3D& mesh) {
        const std::optional<PartKind> kind = SelectionMode(edit.scene);
        if (!kind || !(*kind == PartKind::Faces ? HasSelectedFaces : HasSelectedVertices)(mesh)) {
            return Refused(selectPartsMessage);
        }
        change(mesh, *kind);
        return Done();
    });
}

template <void (*change)(Object3D&)>
void ChangeWeights(EditorProgram& program, int) {
    EditWorldMesh(program, [](Edit&, Object3D& mesh) {
        change(mesh);
        return Done();
    });
}

template <void (*change)(Object3D&, const Skeleton&)>
void WeightByNodes(EditorProgram& program, int) {
    EditNodes(program, [](Edit&, Object3D& mesh, Skeleton& nodes) {
        change(mesh, nodes);
        return Done();
    });
}

WeightScope ScopeOfPart(int part) {
    return part == 1 ? WeightScope::All : WeightScope::SelectedVertices;
}

// Of the tree, or else of the temporary nodes.
void SmoothByNodes(EditorProgram& program, int part) {
    EditWorldMesh(program, [part](Edit& edit, Object3D& mesh) {
        const int object = edit.scene.selectedObjectIndex[0];
        const Skeleton* bones = edit.scene.worldSkeletons[object] != nullptr
                                    ? edit.scene.worldSkeletons[object].get()
                                    : edit.scene.worldStates[object].boneList.get();
        if (bones == nullptr) {
            return NothingToDo();
        }
        BlendJointWeights(mesh, *bones, ScopeOfPart(part));
        return Done();
    });
}

void SmoothPosed(EditorProgram& program, int part) {
    EditTree(program, [part](Edit&, Object3D& mesh, Skeleton& tree) {
        BlendPosedJointWeights(mesh, tree, ScopeOfPart(part));
        return Done();
    });
}

void SmoothMore(EditorProgram& program, int) {
    EditTree(program, [](Edit&, Object3D& mesh, Skeleton& tree) {
        WeightVerticesBySkeleton(mesh, tree, WeightScope::All);
        return Done();
    });
}

// The left Shift key adds to what is selected.
void SelectByWeights(EditorProgram& program, int part) {
    const bool adds = Keys(program).keyStates[Key::LeftShift] != 0;
    const ViewportState& view = ViewOf(program);
    EditWorldMesh(program, [part, adds, tree = view.selectedBoneId, node = view.currentBoneId](
                               Edit& edit, Object3D& mesh) {
        const int object = edit.scene.selectedObjectIndex[0];
        const int bone = edit.scene.worldSkeletons[object] != nullptr ? tree : node;
        (part == 1 ? SelectFacesOfBone : SelectVerticesOfBone)(mesh, bone, adds);
        return Done();
    });
}

void CleanBones(EditorProgram& program, int) {
    EditWorldMesh(program, [](Edit& edit, Object3D& mesh) {
        const int object = edit.scene.selectedObjectIndex[0];
        if (Skeleton* nodes = edit.scene.worldStates[object].boneList.get()) {
            RemoveUnusedBones(mesh, *nodes);
        }
        std::vector<int> newIds;
        if (Skeleton* tree = edit.scene.worldSkeletons[object].get();
            tree != nullptr && RenumberBones(*tree, newIds)) {
            RemapVertexBones(mesh, newIds);
        }
        return Done();
    });
}

void DumpWeights(EditorProgram& program, int) {
    const SceneRecord& scene = CurrentScene(program);
    const std::optional<ObjectRef> object = CurrentObject(scene);
    if (!object || object->added) {
        return;
    }
    const Skeleton* nodes = scene.worldStates[object->index].boneList.get();
    const std::string path = program.folders.data + "/dump.txt";
    const std::string text =
        DescribeBoneWeights(MeshOf(scene, *object), nodes != nullptr ? CountBones(*nodes) : 0);
    ShowMessageText(program,
                    SaveTextFile(path, text) ? "Written: " + path : "Can not write: " + path);
}

// ---- The set of temporary nodes

void DeleteNodes(EditorProgram& program, int) {
    EditNodes(program, [](Edit&, Object3D&, Skeleton& nodes) {
        FreeSkeletonBones(nodes);
        return Done();
    });
    ViewOf(program).currentBoneId = -1;
}

void SplitJoints(EditorProgram& program, int) {
    EditNodes(program, [](Edit&, Object3D&, Skeleton& nodes) {
        return SplitBoneJoints(nodes) ? Done() : Refused("An object can not have more nodes.");
    });
}

void MergePreviousAndNext(EditorProgram& program, int) {
    EditNodes(program, [node = SelectedNode(program)](Edit&, Object3D& mesh, Skeleton& nodes) {
        return DoneIf(RemoveBoneKeepChild(mesh, nodes, node));
    });
}

void ReduceChain(EditorProgram& program, int part) {
    EditNodes(program, [part](Edit&, Object3D& mesh, Skeleton& nodes) {
        return DoneIf(
            RemoveShortStraightBone(mesh, nodes, part == 1 ? shortBone : ratherShortBone));
    });
}

void DeleteSons(EditorProgram& program, int) {
    EditNodes(program, [node = SelectedNode(program)](Edit&, Object3D& mesh, Skeleton& nodes) {
        if (FindBoneById(nodes, node) == nullptr) {
            return Refused("No selected node.");
        }
        CollapseBoneSubtree(mesh, nodes, node);
        return Done();
    });
}

Outcome SeparateNode(Edit& edit, Object3D& mesh, int node) {
    const ObjectRef object = *CurrentObject(edit.scene);
    std::unique_ptr<Skeleton>& nodes = edit.scene.worldStates[object.index].boneList;
    if (nodes == nullptr || FindBoneById(*nodes, node) == nullptr) {
        return Refused("No selected node.");
    }
    SeparatedBones separated;
    switch (SeparateBoneSubtree(mesh, *nodes, node, separated)) {
        case BoneSeparation::IsRoot:
            return Refused("Root node can not be separated.");
        case BoneSeparation::NothingLeft:
            return NothingToDo();
        case BoneSeparation::Done:
            break;
    }
    *nodes = std::move(separated.restBones);
    ReplaceMesh(edit.scene, object, std::move(separated.rest));
    const std::optional<ObjectRef> part =
        AddNewObject(edit.scene, false, std::move(separated.part));
    if (!part) {
        return TooManyObjects(false);
    }
    edit.scene.worldStates[part->index].boneList =
        std::make_unique<Skeleton>(std::move(separated.partBones));
    return Done();
}

void SeparateTree(EditorProgram& program, int) {
    EditWorldMesh(program, [node = SelectedNode(program)](Edit& edit, Object3D& mesh) {
        return SeparateNode(edit, mesh, node);
    });
    ViewOf(program).currentBoneId = -1;
}

void DefineBase(EditorProgram& program, int) {
    EditNodes(program, [node = SelectedNode(program)](Edit&, Object3D& mesh, Skeleton& nodes) {
        if (FindBoneById(nodes, node) == nullptr) {
            return Refused("No selected node.");
        }
        MakeBaseBone(mesh, nodes, node);
        return Done();
    });
    ViewOf(program).currentBoneId = std::min(SelectedNode(program), 0);
}

// Onto the vertical through the object's origin, at the largest y of the other nodes.
void PutBaseUnder(EditorProgram& program, int) {
    EditNodes(program, [node = SelectedNode(program)](Edit&, Object3D& mesh, Skeleton& nodes) {
        if (FindBoneById(nodes, node) == nullptr || CountBones(nodes) < 2) {
            return NothingToDo();
        }
        const Mat4 placement = ObjectPlacement(mesh);
        float lowest = -std::numeric_limits<float>::infinity();
        for (int other = 0; other < CountBones(nodes); other++) {
            if (other != node) {
                lowest = std::max(lowest, Transformed(nodes.bones[other].pivot, placement).y);
            }
        }
        nodes.bones[node].pivot = Transformed({mesh.x, lowest, mesh.z}, Inverted(placement));
        return Done();
    });
}

// These keep only what is linked to the first node.
template <typename Reduce>
void ReduceLinkedNodes(EditorProgram& program, Reduce reduce) {
    EditNodes(program, [reduce](Edit&, Object3D& mesh, Skeleton& nodes) {
        if (const std::string loose = LooseNodes(nodes); !loose.empty()) {
            return Refused("Link these nodes or delete them: " + loose);
        }
        const bool isDone = reduce(mesh, nodes);
        RebuildBoneParents(nodes);
        return DoneIf(isDone);
    });
}

void ReduceForPhones(EditorProgram& program, int part) {
    ReduceLinkedNodes(program, [part](Object3D& mesh, Skeleton& nodes) {
        return ReduceBoneTree(mesh, nodes, part == 1 ? bonesForPhones : -1);
    });
}

void ReduceEndings(EditorProgram& program, int part) {
    ReduceLinkedNodes(program, [part](Object3D& mesh, Skeleton& nodes) {
        return ReduceBoneEndings(mesh, nodes, part > 1, part == 3 ? bonesForPhones : 0);
    });
}

void ReduceEndingsBelow(EditorProgram& program, int part) {
    ReduceLinkedNodes(program, [part, node = SelectedNode(program)](Object3D& mesh,
                                                                    Skeleton& nodes) {
        return FindBoneById(nodes, node) != nullptr &&
               (part == 1 ? ReduceSelectedBoneEndings : DropSelectedBoneEndings)(mesh, nodes, node);
    });
}

template <bool (*change)(Object3D&, Skeleton&)>
void ChangeLinkedNodes(EditorProgram& program, int) {
    ReduceLinkedNodes(program, change);
}

// ---- Nodes from the shape of the mesh

template <LimbShape shape>
void AddLimb(EditorProgram& program, int) {
    EditNodes(program, [node = SelectedNode(program)](Edit& edit, Object3D& mesh, Skeleton& nodes) {
        if (edit.scene.worldSkeletons[edit.scene.selectedObjectIndex[0]] != nullptr) {
            return NothingToDo();
        }
        const std::optional<PartKind> kind =
            edit.scene.faceSelectMode ? std::optional(PartKind::Faces) : SelectionMode(edit.scene);
        LimbPart part = kind ? SelectedPart(mesh, *kind) : WholeMesh(mesh);
        part.parent = node;
        return DoneIf(AddLimbBones(mesh, nodes, part, shape));
    });
}

void AddJacobiLimb(EditorProgram& program, int part) {
    (part == 1 ? AddLimb<LimbShape::TwoJoints> : AddLimb<LimbShape::HipShoulder>)(program, part);
}

// ---- Names

void NameNodes(EditorProgram& program, int part) {
    EditTree(program, [part](Edit&, Object3D& mesh, Skeleton& tree) {
        if (part == 3) {
            ResetNodeNames(tree);
            return Done();
        }
        switch (NameBipedNodes(mesh, tree, part == 1 ? LeftSide::Positive : LeftSide::Negative)) {
            case BipedNaming::NoTorso:
                return Refused("Can not find 'torso', check Tree Object RXYZ and Apply.");
            case BipedNaming::Rerooted:
                return DoneWithMessage("'Basin' node has been replaced as 'root'.");
            case BipedNaming::Done:
                break;
        }
        return Done();
    });
}

// ---- Keys

void ResetNode(EditorProgram& program, int) {
    const int first = CurrentKey(program);
    EditTree(program,
             [first, node = ViewOf(program).selectedBoneId](Edit&, Object3D&, Skeleton& tree) {
                 Bone* bone = FindBoneById(tree, node);
                 if (bone == nullptr) {
                     return Refused("No selected node.");
                 }
                 static_cast<BonePose&>(*bone) = {.scale = bone->scale};
                 for (int key = first; key < static_cast<int>(tree.keys.size()); key++) {
                     if (!KeyPoses(tree, key).empty()) {
                         EditKeyPose(tree, key, node) = {};
                     }
                 }
                 return Done();
             });
}

void CopyKeysOfMiniplay(EditorProgram& program, int) {
    const BonePreview& range = ViewOf(program);
    EditTree(program, [start = range.bonePreviewFirstKey, end = range.bonePreviewLastKey,
                       to = CurrentKey(program)](Edit&, Object3D&, Skeleton& tree) {
        if (end < start) {
            return NothingToDo();
        }
        CopyKeyRange(tree, start, to, end - start + 1);
        return Done();
    });
}

void InvertMiniplay(EditorProgram& program, int) {
    const BonePreview& range = ViewOf(program);
    EditTree(program, [start = range.bonePreviewFirstKey, end = range.bonePreviewLastKey,
                       key = CurrentKey(program)](Edit&, Object3D&, Skeleton& tree) {
        if (start >= end) {
            return NothingToDo();
        }
        ReverseKeyRange(tree, start, end - start);
        ReadBonesKey(tree, key);
        return Done();
    });
}

void RepeatKeys(EditorProgram& program, int times, int bone) {
    const BonePreview& range = ViewOf(program);
    EditTree(
        program,
        [=, start = range.bonePreviewFirstKey, end = range.bonePreviewLastKey,
         key = CurrentKey(program)](Edit&, Object3D&, Skeleton& tree) {
            if (start >= end) {
                return Refused("You must select a valid range from Start/End.");
            }
            RepeatKeyRange(tree, start, end - start, key, times, bone);
            ReadBonesKey(tree, key);
            return Done();
        },
        "Must be in edition Bones Tree.");
}
void RepeatNodeKeys(EditorProgram& program, int times) {
    if (const int node = ViewOf(program).selectedBoneId; node >= 0) {
        RepeatKeys(program, times, node);
    } else {
        ShowMessageText(program, "No selected node.");
    }
}
void RepeatAllKeys(EditorProgram& program, int times) {
    RepeatKeys(program, times, allBones);
}

void ConvertRotations(EditorProgram& program, int part) {
    EditTree(program, [part](Edit&, Object3D&, Skeleton& tree) {
        (part == 1 ? ConvertBonesToEulerOnly : ConvertBonesToQuaternionOnly)(tree);
        return DoneWithMessage(part == 1 ? "Bones are reseted to Eulers only animation."
                                         : "Bones are reseted to Quaternions only animation.");
    });
}

void FixThePose(EditorProgram& program, int) {
    EditTree(
        program,
        [](Edit&, Object3D& mesh, Skeleton& tree) {
            FixPose(mesh, tree);
            return Done();
        },
        "You must select a *Tree* to render the animation pose.");
}

void ApplyTransform(EditorProgram& program, int) {
    EditTree(
        program,
        [](Edit&, Object3D& mesh, Skeleton& tree) {
            TransformSkeleton(tree, TurnMatrix({mesh.rx, mesh.ry, mesh.rz}));
            mesh.changed = true;
            return Done();
        },
        "You must select a *Tree* to render the transformation pose.");
}

void SetVirtualGround(EditorProgram& program, int) {
    const SceneRecord& scene = CurrentScene(program);
    const std::optional<ObjectRef> object = CurrentObject(scene);
    if (!object || !scene.faceSelectMode || !HasSelectedFaces(MeshOf(scene, *object))) {
        ShowMessageText(program, selectFacesMessage);
        return;
    }
    const std::unique_ptr<Object3D> copy = DuplicateObject3D(MeshOf(scene, *object));
    CopyFaceMarksToTags(*copy);
    std::unique_ptr<Object3D> ground = ExtractTaggedFaces(*copy, 1);
    TransformObjectVertices(*ground);
    BoneTools& tools = Tools(program);
    tools.virtualGroundHeight =
        std::ranges::min(ground->vertices, {}, [](const ObjectVertex& vertex) {
            return vertex.calcPosition.y;
        }).calcPosition.y;
    tools.virtualGroundObject = std::move(ground);
}

constexpr PanelButton ownButtons[] = {
    {93, allParts, StepToNode},
    {129, allParts, FollowToNode},
    {11, 0, ArmLink},
    {12, allParts, ArmLinkEdit},
    {hideBonesLatch, 0},
    {boundsCameraLatch, 0},
    {20, 0, 40137},
    {48, 2, 284},
    // The sliders.
    {32, 0},
    {62, 0},
    {63, 0},
    {333, 0},
    // Weights.
    {18, 0, ResetWeights},
    {19, 0, AttributeSelection},
    {142, 0, AttributeMapIslands},
    {145, 1, ChangeWeights<SmoothBoneWeights>},
    {145, 2, ChangeSelectedWeights<SmoothSelectedBoneWeights>},
    {146, 0, WeightByNodes<BlendAlongBones>},
    {143, 1, SmoothPosed, 1},
    {143, 2, SmoothPosed, 2},
    {143, 3, ChangeSelectedWeights<HalveWeights>},
    {144, allParts, SmoothByNodes},
    {172, 0, SmoothMore},
    {168, 0, ChangeSelectedWeights<ExchangeFirstBones>},
    {94, allParts, SelectByWeights},
    {47, 0, ChangeWeights<KeepFirstBone>},
    {127, 0, ChangeWeights<KeepTwoStrongestBones>},
    {57, 0, CleanBones},
    {124, 0}, // the vertex brush looks at it
    {48, 1, DumpWeights},
    // The temporary nodes.
    {14, 0, DeleteNodes},
    {55, 1, SplitJoints},
    {55, 2, WeightByNodes<BindVerticesToNearestNodes>},
    {55, 3, MergePreviousAndNext},
    {56, allParts, ReduceChain},
    {69, 0, DeleteSons},
    {90, 0, SeparateTree},
    {133, 1, DefineBase},
    {133, 2, PutBaseUnder},
    {100, allParts, ReduceForPhones},
    {139, allParts, ReduceEndings},
    {151, allParts, ReduceEndingsBelow},
    {140, 0, ChangeLinkedNodes<SplitCrowdedBones>},
    {128, 0, ChangeLinkedNodes<CorrectBoneTree>},
    {66, allParts, AddJacobiLimb},
    {67, 0, AddLimb<LimbShape::FourJoints>},
    {68, 0, AddLimb<LimbShape::ArmOrLeg>},
    // The tree and its keys.
    {125, allParts, NameNodes},
    {170, 0, ResetNode},
    {171, 0, CopyKeysOfMiniplay},
    {59, 2, InvertMiniplay},
    {84, allParts, RepeatNodeKeys},
    {85, allParts, RepeatAllKeys},
    {147, allParts, ConvertRotations},
    {81, 1, FixThePose},
    {81, 2, ApplyTransform},
    {114, 1, SetVirtualGround},
};

} // namespace

std::span<const PanelButton> BonesEditButtons() {
    static const std::vector<PanelButton> buttons = [] {
        std::vector<PanelButton> all(std::begin(ownButtons), std::end(ownButtons));
        const std::span<const PanelButton> keys = BoneKeysButtons();
        all.insert(all.end(), keys.begin(), keys.end());
        return all;
    }();
    return buttons;
}
