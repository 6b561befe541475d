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
#include "engine/edit/core/fixed_messages.h"
#include "engine/edit/core/targets.h"
#include "engine/edit/objects/object_motion.h"
#include "engine/mesh/transforms.h"
#include "engine/modeller/rigging/biped_names.h"
#include "engine/modeller/rigging/bone_set.h"
#include "engine/modeller/rigging/bone_weights.h"
#include "engine/modeller/rigging/limb_bones.h"
#include "engine/modeller/rigging/temporary_nodes.h"
#include "engine/scene/object_belongings.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"
#include "platform/files/files.h"

namespace {

constexpr int hideBonesLatch = 26, boundsCameraLatch = 113, paintWeightsLatch = 124;
constexpr int bonesForPhones = 52; // as many as the shaders of small devices take

BoneTools& Tools(EditorProgram& program) {
    return CurrentEditor(program).shares.Get<BoneTools>();
}

constexpr std::string_view noNodeMessage = "No selected node.";
constexpr std::string_view selectPartsMessage = "You must select faces or vertices.";

std::optional<PartKind> SelectionMode(const SceneRecord& scene) {
    return scene.vertexSelectMode ? std::optional(PartKind::Vertices)
           : scene.faceSelectMode ? std::optional(PartKind::Faces)
                                  : std::nullopt;
}

bool HasSelectedNode(const FigureEdit& figure) {
    return FindBoneById(*figure.nodes, figure.press.temporaryNode) != nullptr;
}

// The object's tree, or else its temporary nodes, or null.
const Skeleton* BonesOf(const FigureEdit& figure) {
    return figure.tree != nullptr ? figure.tree.get() : figure.nodes.get();
}

Outcome DoneIf(bool isDone) {
    return isDone ? Done() : NothingToDo();
}

// ---- Links, which the next click on a node makes or ends

void ArmLink(EditorProgram& program, int) {
    if (ViewOf(program).currentBoneId >= 0) {
        Tools(program).createLinkPending = true;
    }
}
void ArmLinkEdit(EditorProgram& program, int part) {
    if (ViewOf(program).currentBoneId >= 0) {
        Tools(program).linkEditPending = true;
        Tools(program).linkEditMode = static_cast<BoneTools::LinkEdit>(part - 1);
    }
}

// ---- Weights

Outcome ResetWeights(const FigureEdit& figure) {
    BindAllVertices(figure.mesh, 0);
    return Done();
}

Outcome AttributeSelection(const FigureEdit& figure) {
    const SceneRecord& scene = figure.edit.scene;
    if (!HasSelectedNode(figure)) {
        return Refused(noNodeMessage);
    }
    if (!SelectionMode(scene)) {
        return Refused(selectPartsMessage);
    }
    if (scene.faceSelectMode) {
        BindSelection(figure.mesh, figure.press.temporaryNode, PartKind::Faces);
    }
    if (scene.vertexSelectMode) {
        BindSelection(figure.mesh, figure.press.temporaryNode, PartKind::Vertices);
    }
    return Done();
}

Outcome AttributeMapIslands(const FigureEdit& figure) {
    if (!figure.edit.scene.faceSelectMode || !HasSelectedFaces(figure.mesh)) {
        return Refused("You must select approximate faces.");
    }
    if (!HasSelectedNode(figure)) {
        return Refused(noNodeMessage);
    }
    BindTaggedFacesToBone(figure.mesh, figure.press.temporaryNode);
    return Done();
}

// For buttons that work on the selection of the mode that is on.
template <void (*change)(Object3D&, PartKind)>
Outcome ChangeSelectedWeights(const FigureEdit& figure) {
    const std::optional<PartKind> kind = SelectionMode(figure.edit.scene);
    if (!kind ||
        !(*kind == PartKind::Faces ? HasSelectedFaces : HasSelectedVertices)(figure.mesh)) {
        return Refused(selectPartsMessage);
    }
    change(figure.mesh, *kind);
    return Done();
}

template <void (*change)(Object3D&)>
Outcome ChangeWeights(const FigureEdit& figure) {
    change(figure.mesh);
    return Done();
}

template <void (*change)(Object3D&, const Skeleton&)>
Outcome WeightByNodes(const FigureEdit& figure) {
    change(figure.mesh, *figure.nodes);
    return Done();
}

WeightScope ScopeOf(const BonePress& press) {
    return press.level == 1 ? WeightScope::All : WeightScope::SelectedVertices;
}

Outcome SmoothByNodes(const FigureEdit& figure) {
    const Skeleton* bones = BonesOf(figure);
    if (bones == nullptr) {
        return Cancelled();
    }
    BlendJointWeights(figure.mesh, *bones, ScopeOf(figure.press));
    return Done();
}

Outcome SmoothPosed(const FigureEdit& figure) {
    if (figure.tree == nullptr) {
        return Cancelled();
    }
    BlendPosedJointWeights(figure.mesh, *figure.tree, ScopeOf(figure.press));
    return Done();
}

Outcome SmoothMore(const FigureEdit& figure) {
    if (figure.tree == nullptr) {
        return Cancelled();
    }
    WeightVerticesBySkeleton(figure.mesh, *figure.tree, WeightScope::All);
    return Done();
}

// The left Shift key adds to what is selected.
Outcome SelectByWeights(const FigureEdit& figure) {
    const BonePress& press = figure.press;
    const int bone = figure.tree != nullptr ? press.node : press.temporaryNode;
    (press.level == 1 ? SelectFacesOfBone : SelectVerticesOfBone)(figure.mesh, bone,
                                                                  press.leftShift);
    return Done();
}

Outcome CleanBones(const FigureEdit& figure) {
    if (figure.nodes != nullptr) {
        RemoveUnusedBones(figure.mesh, *figure.nodes);
    }
    std::vector<int> newIds;
    if (figure.tree != nullptr && RenumberBones(*figure.tree, newIds)) {
        RemapVertexBones(figure.mesh, newIds);
    }
    return Done();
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
        DescribeBoneWeights(ObjectOf(scene, *object), nodes != nullptr ? CountBones(*nodes) : 0);
    ShowMessageText(program,
                    SaveTextFile(path, text) ? "Written: " + path : "Can not write: " + path);
}

// ---- The set of temporary nodes

// For buttons after which no node is selected, or the first one.
template <FigureChange change, int selected>
void OnNodesSelecting(EditorProgram& program, int level) {
    OnNodes<change>(program, level);
    int& node = ViewOf(program).currentBoneId;
    node = std::min(node, selected);
}

Outcome DeleteNodes(const FigureEdit& figure) {
    figure.nodes = nullptr;
    return Done();
}

Outcome SplitJoints(const FigureEdit& figure) {
    return SplitBoneJoints(*figure.nodes) ? Done() : Refused("An object can not have more nodes.");
}

Outcome MergePreviousAndNext(const FigureEdit& figure) {
    return DoneIf(RemoveBoneKeepChild(figure.mesh, *figure.nodes, figure.press.temporaryNode));
}

Outcome ReduceChain(const FigureEdit& figure) {
    return DoneIf(RemoveShortStraightBone(figure.mesh, *figure.nodes,
                                          figure.press.level == 1 ? shortBone : ratherShortBone));
}

Outcome DeleteSons(const FigureEdit& figure) {
    if (!HasSelectedNode(figure)) {
        return Refused(noNodeMessage);
    }
    CollapseBoneSubtree(figure.mesh, *figure.nodes, figure.press.temporaryNode);
    return Done();
}

Outcome SeparateNode(const FigureEdit& figure) {
    if (!HasSelectedNode(figure)) {
        return Refused(noNodeMessage);
    }
    SeparatedBones separated;
    switch (
        SeparateBoneSubtree(figure.mesh, *figure.nodes, figure.press.temporaryNode, separated)) {
        case BoneSeparation::IsRoot:
            return Refused("Root node can not be separated.");
        case BoneSeparation::NothingLeft:
            return NothingToDo();
        case BoneSeparation::Done:
            break;
    }
    SceneRecord& scene = figure.edit.scene;
    *figure.nodes = std::move(separated.restBones);
    ReplaceMesh(scene, figure.object, std::move(separated.rest), ShapeIs::Other);
    const std::optional<ObjectRef> part = AddNewObject(scene, false, std::move(separated.part));
    if (!part) {
        return TooManyObjects(false);
    }
    GiveBelongings(scene, *part,
                   {.world = scene.worldStates[figure.object.index],
                    .boneList = std::make_unique<Skeleton>(std::move(separated.partBones))});
    CopyKeyframes(scene, figure.object, *part);
    return Done();
}

Outcome DefineBase(const FigureEdit& figure) {
    if (!HasSelectedNode(figure)) {
        return Refused(noNodeMessage);
    }
    MakeBaseBone(figure.mesh, *figure.nodes, figure.press.temporaryNode);
    return Done();
}

// Onto the vertical through the object's origin, at the largest y of the other nodes.
Outcome PutBaseUnder(const FigureEdit& figure) {
    Skeleton& nodes = *figure.nodes;
    const int node = figure.press.temporaryNode;
    if (!HasSelectedNode(figure) || CountBones(nodes) < 2) {
        return Cancelled();
    }
    const Mat4 placement = StandingPlacement(figure.mesh);
    float lowest = -std::numeric_limits<float>::infinity();
    for (int other = 0; other < CountBones(nodes); other++) {
        if (other != node) {
            lowest = std::max(lowest, Transformed(nodes.bones[other].pivot, placement).y);
        }
    }
    const Vec3 place = StandingPosition(figure.mesh);
    nodes.bones[node].pivot = Transformed({place.x, lowest, place.z}, Inverted(placement));
    return Done();
}

// These keep only what is linked to the first node.
template <bool (*reduce)(const FigureEdit& figure)>
Outcome ReduceLinkedNodes(const FigureEdit& figure) {
    if (const std::string loose = LooseNodes(*figure.nodes); !loose.empty()) {
        return Refused("Link these nodes or delete them: " + loose);
    }
    const bool isDone = reduce(figure);
    RebuildBoneParents(*figure.nodes);
    return DoneIf(isDone);
}

bool ReduceForPhones(const FigureEdit& figure) {
    return ReduceBoneTree(figure.mesh, *figure.nodes,
                          figure.press.level == 1 ? bonesForPhones : -1);
}

bool ReduceEndings(const FigureEdit& figure) {
    const int part = figure.press.level;
    return ReduceBoneEndings(figure.mesh, *figure.nodes, part > 1, part == 3 ? bonesForPhones : 0);
}

bool ReduceEndingsBelow(const FigureEdit& figure) {
    const auto reduce =
        figure.press.level == 1 ? ReduceSelectedBoneEndings : DropSelectedBoneEndings;
    return HasSelectedNode(figure) &&
           reduce(figure.mesh, *figure.nodes, figure.press.temporaryNode);
}

template <bool (*change)(Object3D&, Skeleton&)>
bool ChangeNodes(const FigureEdit& figure) {
    return change(figure.mesh, *figure.nodes);
}

// ---- Nodes from the shape of the mesh

Outcome AddLimb(const FigureEdit& figure) {
    const SceneRecord& scene = figure.edit.scene;
    if (figure.tree != nullptr) {
        return Cancelled();
    }
    const std::optional<PartKind> kind =
        scene.faceSelectMode ? std::optional(PartKind::Faces) : SelectionMode(scene);
    LimbPart part = kind ? SelectedPart(figure.mesh, *kind) : WholeMesh(figure.mesh);
    part.parent = figure.press.temporaryNode;
    return DoneIf(
        AddLimbBones(figure.mesh, *figure.nodes, part, static_cast<LimbShape>(figure.press.level)));
}

// ---- Names

template <LeftSide left>
Outcome NameNodes(const FigureEdit& figure) {
    if (figure.tree == nullptr) {
        return Cancelled();
    }
    switch (NameBipedNodes(figure.mesh, *figure.tree, left)) {
        case BipedNaming::NoTorso:
            return Refused("Can not find 'torso', check Tree Object RXYZ and Apply.");
        case BipedNaming::Rerooted:
            return DoneWithMessage("'Basin' node has been replaced as 'root'.");
        case BipedNaming::Done:
            break;
    }
    return Done();
}

Outcome ResetNames(Skeleton& tree, const BonePress&) {
    ResetNodeNames(tree);
    return Done();
}

// ---- Keys

Outcome ResetNode(Skeleton& tree, const BonePress& press) {
    Bone& bone = tree.bones[press.node];
    static_cast<BonePose&>(bone) = {.scale = bone.scale};
    for (int key = press.key; key < static_cast<int>(tree.keys.size()); key++) {
        if (!KeyPoses(tree, key).empty()) {
            EditKeyPose(tree, key, press.node) = {};
        }
    }
    return Done();
}

Outcome CopyKeysOfMiniplay(Skeleton& tree, const BonePress& press) {
    const auto [start, end] = MiniplayWithEnd(tree, press);
    if (end <= start) {
        return Cancelled();
    }
    CopyKeyRange(tree, start, press.key, end - start);
    return Done();
}

Outcome InvertMiniplay(Skeleton& tree, const BonePress& press) {
    const auto [start, end] = press.miniplay;
    if (start >= end) {
        return NothingToDo();
    }
    ReverseKeyRange(tree, start, end - start);
    ReadBonesKey(tree, press.key);
    return Done();
}

template <bool ofAllBones>
Outcome RepeatKeys(const FigureEdit& figure) {
    const BonePress& press = figure.press;
    const auto [start, end] = press.miniplay;
    if (figure.tree == nullptr) {
        return Refused("Must be in edition Bones Tree.");
    }
    if (!ofAllBones && FindBoneById(*figure.tree, press.node) == nullptr) {
        return Refused(noNodeMessage);
    }
    if (start >= end) {
        return Refused("You must select a valid range from Start/End.");
    }
    RepeatKeyRange(*figure.tree, start, end - start, press.key, press.level,
                   ofAllBones ? allBones : press.node);
    ReadBonesKey(*figure.tree, press.key);
    return Done();
}

Outcome ConvertToEulers(Skeleton& tree, const BonePress&) {
    ConvertBonesToEulerOnly(tree);
    return DoneWithMessage("Bones are reseted to Eulers only animation.");
}
Outcome ConvertToQuaternions(Skeleton& tree, const BonePress&) {
    ConvertBonesToQuaternionOnly(tree);
    return DoneWithMessage("Bones are reseted to Quaternions only animation.");
}

Outcome FixThePose(const FigureEdit& figure) {
    if (figure.tree == nullptr) {
        return Refused("You must select a *Tree* to render the animation pose.");
    }
    FixPose(figure.mesh, *figure.tree);
    return Done();
}

Outcome ApplyTransform(const FigureEdit& figure) {
    Object3D& mesh = figure.mesh;
    if (figure.tree == nullptr) {
        return Refused("You must select a *Tree* to render the transformation pose.");
    }
    TransformSkeleton(*figure.tree, TurnMatrix(StandingRotation(mesh)));
    mesh.changed = true;
    return Done();
}

void SetVirtualGround(EditorProgram& program, int) {
    const SceneRecord& scene = CurrentScene(program);
    const std::optional<ObjectRef> object = CurrentObject(scene);
    if (!object || !scene.faceSelectMode || !HasSelectedFaces(ObjectOf(scene, *object))) {
        ShowMessageText(program, selectFacesMessage);
        return;
    }
    const std::unique_ptr<Object3D> copy = DuplicateObject3D(ObjectOf(scene, *object));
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

void SwitchPaintingWeights(EditorProgram& program, int) {
    Tools(program).paintWeightsMode =
        IsLatched(ItemOf(program, bonesEditTitle, paintWeightsLatch), 0);
}

constexpr PanelButton ownButtons[] = {
    {93, 1, StepNode, 1},
    {93, 2, StepNode, -1},
    {129, 1, FollowNodes, 1},
    {129, 2, FollowNodes, -1},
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
    {64, 0}, // MiniPlay
    {333, 0},
    // Weights.
    {18, 0, OnFigure<ResetWeights>},
    {19, 0, OnNodes<AttributeSelection>},
    {142, 0, OnNodes<AttributeMapIslands, WithSeveral::Works>},
    {145, 1, OnFigure<ChangeWeights<SmoothBoneWeights>, WithSeveral::Works>},
    {145, 2, OnFigure<ChangeSelectedWeights<SmoothSelectedBoneWeights>, WithSeveral::Works>},
    {146, 0, OnNodes<WeightByNodes<BlendAlongBones>>},
    {143, 1, OnFigure<SmoothPosed, WithSeveral::Works>, 1},
    {143, 2, OnFigure<SmoothPosed, WithSeveral::Works>, 2},
    {143, 3, OnFigure<ChangeSelectedWeights<HalveWeights>, WithSeveral::Works>},
    {144, allParts, OnFigure<SmoothByNodes, WithSeveral::Works>},
    {172, 0, OnFigure<SmoothMore, WithSeveral::Works>},
    {168, 0, OnFigure<ChangeSelectedWeights<ExchangeFirstBones>, WithSeveral::Works>},
    {94, allParts, OnFigure<SelectByWeights>},
    {47, 0, OnFigure<ChangeWeights<KeepFirstBone>>},
    {127, 0, OnFigure<ChangeWeights<KeepTwoStrongestBones>>},
    {57, 0, OnFigure<CleanBones>},
    {paintWeightsLatch, 0, SwitchPaintingWeights},
    {48, 1, DumpWeights},
    // The temporary nodes.
    {14, 0, OnNodesSelecting<DeleteNodes, -1>},
    {55, 1, OnNodes<SplitJoints>},
    {55, 2, OnNodes<WeightByNodes<BindVerticesToNearestNodes>>},
    {55, 3, OnNodes<MergePreviousAndNext>},
    {56, allParts, OnNodesSelecting<ReduceChain, 0>},
    {69, 0, OnNodes<DeleteSons>},
    {90, 0, OnNodesSelecting<SeparateNode, -1>},
    {133, 1, OnNodesSelecting<DefineBase, 0>},
    {133, 2, OnNodes<PutBaseUnder>},
    {100, allParts, OnNodes<ReduceLinkedNodes<ReduceForPhones>>},
    {139, allParts, OnNodes<ReduceLinkedNodes<ReduceEndings>>},
    {151, allParts, OnNodes<ReduceLinkedNodes<ReduceEndingsBelow>>},
    {140, 0, OnNodes<ReduceLinkedNodes<ChangeNodes<SplitCrowdedBones>>>},
    {128, 0, OnNodes<ReduceLinkedNodes<ChangeNodes<CorrectBoneTree>>>},
    {66, 1, OnNodes<AddLimb>, static_cast<int>(LimbShape::TwoJoints)},
    {66, 2, OnNodes<AddLimb>, static_cast<int>(LimbShape::HipShoulder)},
    {67, 0, OnNodes<AddLimb>, static_cast<int>(LimbShape::FourJoints)},
    {68, 0, OnNodes<AddLimb>, static_cast<int>(LimbShape::ArmOrLeg)},
    // The tree and its keys.
    {125, 1, OnFigure<NameNodes<LeftSide::Positive>>},
    {125, 2, OnFigure<NameNodes<LeftSide::Negative>>},
    {125, 3, OnTree<ResetNames>},
    {170, 0, OnNode<ResetNode, WithSeveral::Works>},
    {171, 0, OnTree<CopyKeysOfMiniplay, WithSeveral::Works>},
    {59, 2, OnTree<InvertMiniplay>},
    {84, allParts, OnFigure<RepeatKeys<false>>},
    {85, allParts, OnFigure<RepeatKeys<true>>},
    {147, 1, OnTree<ConvertToEulers>},
    {147, 2, OnTree<ConvertToQuaternions>},
    {81, 1, OnFigure<FixThePose>},
    {81, 2, OnFigure<ApplyTransform>},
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
