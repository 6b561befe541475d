// The panel "Bones and Props".

#include <array>

#include "editor/dialogs/animation_dialogs.h"
#include "editor/history/run_edit.h"
#include "editor/panels/bone_edits.h"
#include "editor/panels/panel_buttons.h"
#include "editor/panels/panel_parts.h"
#include "engine/animation/bones_from_mesh.h"
#include "engine/animation/node_motion.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/rigging/cloth_objects.h"
#include "engine/edit/rigging/figure_copies.h"
#include "engine/edit/rigging/prop_trees.h"
#include "engine/edit/rigging/second_figures.h"
#include "engine/modeller/rigging/bone_weights.h"
#include "engine/modeller/rigging/bone_words.h"
#include "engine/modeller/rigging/face_attribution.h"
#include "engine/modeller/rigging/face_group_bones.h"
#include "engine/modeller/rigging/node_patterns.h"
#include "engine/scene/scene_record.h"

namespace {

// Operations that find their objects themselves.
template <typename Operation>
void RunStep(EditorProgram& program, Operation operation) {
    RunEdit(program, CommandId::PanelStep, operation);
}

// ---- Nodes for the current object. A tree would go on posing it.

Outcome PlaceNodes(const FigureEdit& figure, std::unique_ptr<Skeleton> nodes) {
    figure.nodes = std::move(nodes);
    figure.mesh.changed = true;
    return Done();
}

template <NodePattern pattern>
Outcome LayPattern(const FigureEdit& figure) {
    return figure.tree != nullptr ? NothingToDo()
                                  : PlaceNodes(figure, MakeNodePattern(figure.mesh, pattern));
}

template <NodePattern pattern>
Outcome LayChain(const FigureEdit& figure) {
    constexpr std::array<int, 3> segments = {3, 5, 7};
    return figure.tree != nullptr
               ? NothingToDo()
               : PlaceNodes(figure, MakeNodePattern(figure.mesh, pattern,
                                                    segments[figure.press.level - 1]));
}

Outcome FollowDrawing(const FigureEdit& figure) {
    const Object3D* drawing = figure.edit.bench.banks->replicateObject.get();
    if (drawing == nullptr || figure.tree != nullptr) {
        return NothingToDo();
    }
    DrawnNodes drawn = MakeNodesOfDrawing(figure.mesh, *drawing, figure.press.level == 1);
    if (drawn.nodes == nullptr) {
        return Refused("There is no room for so many bones.");
    }
    (void)PlaceNodes(figure, std::move(drawn.nodes));
    return drawn.hasSeveralParents
               ? DoneWithMessage("Such a deformable must be real linked in physic.")
               : Done();
}

template <FigureChange change>
constexpr auto MakesNodes = OnFigure<change, WithSeveral::Refused>;

struct GrownNodes {
    ObjectRef object;
    std::unique_ptr<Object3D> mesh;
    int mode = 1;
    bool isBall = false;
    Skeleton nodes = {};
    BoneGrowth growth = BoneGrowth::Complete;
};

Outcome PlaceGrownNodes(Edit& edit, GrownNodes& grown) {
    if (grown.growth == BoneGrowth::NoFaceSelected) {
        return NoFacesSelected();
    }
    if (grown.growth == BoneGrowth::Cancelled) {
        return Cancelled();
    }
    ReplaceMesh(edit.scene, grown.object, std::move(grown.mesh), ShapeIs::Same);
    edit.scene.worldStates[grown.object.index].boneList =
        std::make_unique<Skeleton>(std::move(grown.nodes));
    return Done();
}

// The mode, and for a ball 100 more.
constexpr int ballLevel = 100;
Outcome GrowNodes(const FigureEdit& figure) {
    const bool isBall = figure.press.level > ballLevel;
    if (!figure.edit.scene.faceSelectMode) {
        return Refused(isBall ? "You must select nodal ball center base faces."
                              : "You must select the nodal base faces.");
    }
    if (figure.tree != nullptr) {
        return NothingToDo();
    }
    return Later(
        "",
        GrownNodes{figure.object, CopyWholeObject(figure.mesh),
                   figure.press.level - (isBall ? ballLevel : 0), isBall},
        [](GrownNodes& grown, JobControl& control) {
            const auto grow = grown.isBall ? BuildSpikeBallBones : BuildTrunkBones;
            grown.growth = grow(*grown.mesh, grown.nodes, grown.mode, &control);
        },
        PlaceGrownNodes);
}

// ---- What follows the nodes

Outcome AttributeWeights(const FigureEdit& figure) {
    if (figure.nodes == nullptr) {
        return Refused(
            "This function only apply to noding. The bones of a figure get their "
            "weights from \"Automatic Attribution\" in the panel \"Bones Edit\".");
    }
    if (!figure.edit.scene.faceSelectMode) {
        return Refused("You must select some faces for root base.");
    }
    AttributeFacesToBones(figure.mesh, *figure.nodes);
    SmoothBoneWeights(figure.mesh);
    return Done();
}

Outcome AttachSpouse(const FigureEdit& figure) {
    const std::optional<ObjectRef> second = SecondObject(figure.edit.scene);
    if (figure.nodes == nullptr) {
        return NothingToDo();
    }
    if (!second || second == figure.object) {
        return Refused("Select the bones object and previous to set to.");
    }
    return AttachSpouseToBonesObject(figure.mesh, *figure.nodes,
                                     ObjectOf(figure.edit.scene, *second))
               ? Done()
               : NothingToDo();
}

Outcome SetSameGroups(const FigureEdit& figure) {
    AssignGroupBones(figure.mesh, static_cast<PartJoints>(figure.press.level - 1));
    return Done();
}

Outcome SetSelectionBone(const FigureEdit& figure) {
    return AssignSelectionBone(figure.mesh, !figure.edit.scene.vertexSelectMode) ? Done()
                                                                                 : NothingToDo();
}

// ---- Two or more objects

template <PropLinks links>
void JoinProps(EditorProgram& program, int) {
    RunStep(program, [](Edit& edit) { return MakeTreeOfProps(edit, links); });
}

void MergeTrees(EditorProgram& program, int) {
    const int node = ReadBonePress(program, 0).node;
    RunStep(program, [node](Edit& edit) { return MergeSecondFigure(edit, node); });
}

void HangProp(EditorProgram& program, int) {
    const int node = ReadBonePress(program, 0).previousNode;
    RunStep(program, [node](Edit& edit) { return HangOnSecondsNode(edit, node); });
}

template <bool byNormals>
void CopyTree(EditorProgram& program, int) {
    const SharedBonesOptions options = {byNormals, ReadBonePress(program, 0).leftShift};
    RunStep(program, [options](Edit& edit) { return TakeBonesOfSecond(edit, options); });
}

void CopyAnimation(EditorProgram& program, int part) {
    const int key = part == 1 ? 0 : ReadBonePress(program, 0).key;
    RunStep(program, [key](Edit& edit) { return CopyKeysOfSecond(edit, key); });
}

void Graft(EditorProgram& program, int part) {
    const int node = ReadBonePress(program, 0).temporaryNode;
    RunStep(program, [=](Edit& edit) { return GraftSecondObject(edit, node, part == 2); });
}

// ---- Poses and keys

Outcome NameBones(const FigureEdit& figure) {
    if (figure.tree == nullptr) {
        return NothingToDo();
    }
    ConvertBoneNames(*figure.tree);
    return Done();
}

template <Gait gait>
void OpenWalkPoses(EditorProgram& program, int) {
    program.shares.Get<ChosenGait>().gait = gait;
    PostCommand(program, CommandId::WalkPoses);
}

Outcome PoseAtRandom(const FigureEdit& figure) {
    constexpr std::array<int, 3> degrees = {25, 35, 50};
    if (figure.tree == nullptr) {
        return Refused("You must select a *Tree* to render the pose.");
    }
    RandomizePose(*figure.tree, figure.press.node, degrees[figure.press.level - 1],
                  figure.edit.bench.random);
    return Done();
}

SwingOptions SwingOf(const BonePress& press, Swing swing, float amplitude) {
    return {swing, press.level - 1, press.key, press.frames, amplitude};
}

constexpr std::string_view noPivotMessage = "You must select a base pivot.";

template <Swing swing>
Outcome SwingBones(Skeleton& tree, const BonePress& press) {
    if (FindBoneById(tree, press.node) == nullptr) {
        return Refused(noPivotMessage);
    }
    SwingChain(tree, press.node, SwingOf(press, swing, static_cast<float>(press.degrees)));
    return Done();
}

Outcome SwingPlace(Skeleton& tree, const BonePress& press) {
    if (FindBoneById(tree, press.node) == nullptr) {
        return Refused(noPivotMessage);
    }
    SwingTranslation(tree, press.node,
                     SwingOf(press, Swing::Whole, static_cast<float>(press.tenths) * 0.1f));
    return Done();
}

Outcome GetBank(const FigureEdit& figure) {
    return StorePoseIntoBank(figure.edit, figure.press.level, figure.press.key);
}

// ---- Other objects in the current one's place

Outcome MakePuppet(const FigureEdit& figure) {
    return ReplaceByStickPuppet(figure.edit, figure.press.level);
}

Outcome ReplaceByBank(const FigureEdit& figure) {
    return ReplaceSkinByBank(figure.edit, figure.press.level);
}

template <int passes, bool waves>
void DressFigure(EditorProgram& program, int) {
    const BonePress press = ReadBonePress(program, 0);
    const ClothOptions options = {press.node, press.key, passes, waves};
    RunStep(program, [options](Edit& edit) { return AnimateSecondAsCloth(edit, options); });
}

} // namespace

std::span<const PanelButton> BonesAndPropsButtons() {
    static constexpr PanelButton buttons[] = {
        {25, 1, 40148},
        {25, 2, 550},
        {165, 0, OnFigure<AttributeWeights>},
        // Nodes.
        {101, 0, JoinProps<PropLinks::Line>},
        {111, 1, JoinProps<PropLinks::Contacts>},
        {111, 2, JoinProps<PropLinks::FromTheLowest>},
        {118, 1, MakesNodes<LayPattern<NodePattern::Quad>>},
        {118, 2, MakesNodes<LayPattern<NodePattern::Grid>>},
        {118, 3, MakesNodes<LayPattern<NodePattern::FineGrid>>},
        {119, 1, MakesNodes<LayPattern<NodePattern::Crux>>},
        {119, 2, MakesNodes<LayPattern<NodePattern::Plus>>},
        {119, 3, MakesNodes<LayPattern<NodePattern::Curtains>>},
        {131, allParts, MakesNodes<LayChain<NodePattern::Vertical>>},
        {150, allParts, MakesNodes<LayChain<NodePattern::Down>>},
        {132, allParts, MakesNodes<LayChain<NodePattern::Linic>>},
        {130, allParts, MakesNodes<FollowDrawing>},
        {134, 1, OnFigure<GrowNodes>, 1},
        {134, 2, OnFigure<GrowNodes>, 2},
        {136, 1, OnFigure<GrowNodes>, 3},
        {136, 2, OnFigure<GrowNodes>, 4},
        {141, 0, OnFigure<GrowNodes>, 32},
        {135, 1, OnFigure<GrowNodes>, ballLevel + 1},
        {135, 2, OnFigure<GrowNodes>, ballLevel + 2},
        {137, 0, OnFigure<AttachSpouse>},
        // Trees.
        {148, 0, MergeTrees},
        {152, 1, HangProp},
        {152, 2, CopyTree<true>},
        {152, 3, CopyTree<false>},
        {166, allParts, OnFigure<SetSameGroups, WithSeveral::Works>},
        {169, 0, OnFigure<SetSelectionBone, WithSeveral::Works>},
        {153, allParts, CopyAnimation},
        // Poses and keys.
        {32, 0},
        {167, 0, OnFigure<NameBones, WithSeveral::Works>},
        {78, 1, OpenWalkPoses<Gait::WalkBiped>},
        {78, 2, OpenWalkPoses<Gait::RunBiped>},
        {78, 3, OpenWalkPoses<Gait::JumpBiped>},
        {79, 1, OpenWalkPoses<Gait::WalkQuadruped>},
        {79, 2, OpenWalkPoses<Gait::RunQuadruped>},
        {138, allParts, OnFigure<PoseAtRandom>},
        {104, 0},
        {107, 0},
        {109, 0},
        {102, allParts, OnTree<SwingBones<Swing::Whole>>},
        {103, allParts, OnTree<SwingBones<Swing::Wing>>},
        {105, allParts, OnTree<SwingBones<Swing::Delay>>},
        {106, allParts, OnTree<SwingBones<Swing::Second>>},
        {108, allParts, OnTree<SwingPlace>},
        {87, 1, OnFigure<GetBank>, 0},
        {87, 2, OnFigure<GetBank>, 1},
        {88, 1, OnFigure<GetBank>, 2},
        {88, 2, OnFigure<GetBank>, 3},
        {93, 1, StepNode, 1},
        {93, 2, StepNode, -1},
        {129, 1, FollowNodes, 1},
        {129, 2, FollowNodes, -1},
        // Props, clothes and puppets.
        {76, allParts, Graft},
        {71, 0, DressFigure<1, false>},
        {72, 0, DressFigure<2, false>},
        {73, 0, DressFigure<1, true>},
        {74, 0, DressFigure<2, true>},
        {35, 0, OnFigure<MakePuppet>, boxSticks},
        {36, 1, OnFigure<MakePuppet>, 0},
        {36, 2, OnFigure<MakePuppet>, 1},
        {37, 1, OnFigure<MakePuppet>, 2},
        {37, 2, OnFigure<MakePuppet>, 3},
        {43, 1, OnFigure<ReplaceByBank>, 0},
        {43, 2, OnFigure<ReplaceByBank>, 1},
        {44, 1, OnFigure<ReplaceByBank>, 2},
        {44, 2, OnFigure<ReplaceByBank>, 3},
    };
    return buttons;
}
