// Buttons of the panel "Bones Edit": temporary nodes, and the poses and keys of the tree.

#include <cmath>

#include "editor/dialogs/animation_dialogs.h"
#include "editor/dialogs/model_dialogs.h"
#include "editor/history/run_edit.h"
#include "editor/panels/bone_edits.h"
#include "editor/panels/panel_buttons.h"
#include "editor/panels/panel_parts.h"
#include "editor/viewport/bone_overlay.h"
#include "editor/viewport/view_state.h"
#include "engine/animation/bone_pose.h"
#include "engine/animation/inverse_kinematics.h"
#include "engine/animation/key_adaptation.h"
#include "engine/animation/node_motion.h"
#include "engine/animation/skeleton_tools.h"
#include "engine/edit/files/animation_files.h"
#include "engine/edit/rigging/bone_trees.h"
#include "engine/edit/rigging/figure_copies.h"
#include "engine/math/axes.h"
#include "engine/mesh/measures.h"
#include "engine/modeller/rigging/ground_fitting.h"
#include "engine/modeller/rigging/temporary_nodes.h"
#include "engine/scene/scene_record.h"
#include "platform/files/path_names.h"

namespace {

// Of the buttons in rows for three axes, the first part is x.
Vec3 AlongAxis(int part, float length) {
    Vec3 way;
    AxisValue(way, part - 1) = length;
    return way;
}

// ---- Temporary nodes

constexpr std::string_view noRoomMessage = "There is no room for so many bones.";

std::optional<Vec3> CentreOfSelection(const FigureEdit& figure) {
    const SceneRecord& scene = figure.edit.scene;
    return SelectionCentre(figure.mesh, scene.faceSelectMode, scene.vertexSelectMode);
}

Outcome AddPivot(const FigureEdit& figure) {
    if (figure.tree != nullptr) {
        return Cancelled();
    }
    const std::optional<Vec3> centre = CentreOfSelection(figure);
    if (!centre) {
        return Refused("You must select faces or vertices to local position for new Pivot.");
    }
    return AddNode(figure.nodes, *centre) ? Done() : Refused(noRoomMessage);
}

Bone* SelectedNode(const FigureEdit& figure) {
    return figure.nodes != nullptr ? FindBoneById(*figure.nodes, figure.press.temporaryNode)
                                   : nullptr;
}

Outcome ReplacePivot(const FigureEdit& figure) {
    if (figure.tree != nullptr) {
        return Cancelled();
    }
    Bone* node = SelectedNode(figure);
    if (node == nullptr) {
        return Refused("You must select a Pivot to replace it.");
    }
    const std::optional<Vec3> centre = CentreOfSelection(figure);
    if (!centre) {
        return Refused("You must select faces or vertices to new local position for Pivot.");
    }
    node->pivot = *centre;
    return Done();
}

void DeletePivot(EditorProgram& program, int level) {
    ChangeFigure(program, level, [](const FigureEdit& figure) {
        return DeleteNode(figure.mesh, figure.nodes, figure.press.temporaryNode) ? Done()
                                                                                 : Cancelled();
    });
    ViewOf(program).currentBoneId = ViewOf(program).selectedBoneId = -1;
}

void ConvertToNodes(EditorProgram& program, int level) {
    const int selected = std::max(ViewOf(program).selectedBoneId, 0);
    ChangeFigure(program, level, [](const FigureEdit& figure) {
        if (figure.tree == nullptr) {
            return Cancelled();
        }
        std::unique_ptr<Skeleton> nodes = MakeNodesOfTree(*figure.tree, figure.mesh);
        if (nodes == nullptr) {
            return Refused(noRoomMessage);
        }
        KeepOutsideOfFigure(figure.mesh);
        figure.nodes = std::move(nodes);
        figure.tree = nullptr;
        figure.mesh.changed = true;
        return Done();
    });
    ViewOf(program).currentBoneId = selected;
}

void ConvertToTree(EditorProgram& program, int level) {
    ChangeFigure(program, level, [](const FigureEdit& figure) {
        if (figure.tree != nullptr || figure.nodes == nullptr) {
            return Cancelled();
        }
        if (const std::string loose = LooseNodes(*figure.nodes); !loose.empty()) {
            return Refused("These nodes are not linked to the first one: " + loose);
        }
        figure.tree = MakeTreeOfNodes(*figure.nodes, figure.mesh);
        figure.nodes = nullptr;
        ShowNewTree(figure.mesh, *figure.tree);
        return Done();
    });
    ViewOf(program).currentBoneId = -1;
}

Outcome MirrorPivot(const FigureEdit& figure) {
    const Bone* node = SelectedNode(figure);
    if (node == nullptr || figure.tree != nullptr) {
        return Cancelled();
    }
    Vec3 pivot = node->pivot;
    (figure.press.level == 1 ? pivot.x : pivot.z) *= -1;
    return AddNode(figure.nodes, pivot) ? Done() : Refused(noRoomMessage);
}

// ---- The pose

void PullNode(Skeleton& tree, int node, const Vec3& way) {
    if (FindBoneById(tree, node) != nullptr) {
        SolveInverseKinematics(tree, node, way.x, way.y, way.z);
    }
}

template <int sign>
Outcome Nudge(const FigureEdit& figure) {
    const BonePress& press = figure.press;
    if (Bone* node = SelectedNode(figure)) {
        const float step = press.leftAlt ? 1 : press.space ? 0.25f : 0.0125f;
        node->pivot += AlongAxis(press.level, sign * step);
    }
    Bone* bone = figure.tree != nullptr ? FindBoneById(*figure.tree, press.node) : nullptr;
    if (bone == nullptr) {
        return SelectedNode(figure) != nullptr ? Done() : Cancelled();
    }
    const float step = ObjectRadius(figure.mesh) * 0.01f / (press.space ? 0.25f : 2);
    const Vec3 way = AlongAxis(press.level, sign * step);
    if (press.node == figure.tree->root || press.leftCtrl) {
        bone->translation += way;
        return Done();
    }
    PullNode(*figure.tree, press.node, way);
    if (press.leftShift || press.rightShift) {
        PullNode(*figure.tree, press.previousNode, way);
    }
    return Done();
}

template <int sign>
Outcome Turn(Skeleton& tree, const BonePress& press) {
    const Vec3 turn = AlongAxis(press.level, sign * (press.space ? 10.0f : 2.0f));
    tree.bones[press.node].euler += turn;
    Bone* other = FindBoneById(tree, press.previousNode);
    if (other != nullptr && (press.leftShift || press.rightShift)) {
        other->euler += turn * (press.rightShift ? -1.0f : 1.0f);
    }
    return Done();
}

Outcome Stretch(Skeleton& tree, const BonePress& press) {
    StretchSingleChildBone(tree, press.node, press.level == 1 ? 0.05f : -0.05f);
    return Done();
}

template <int sign>
Outcome Twist(Skeleton& tree, const BonePress& press) {
    TwistNode(tree, press.node, AlongAxis(press.level, sign * 10));
    return Done();
}

// ---- The pose and all keys from the current one on

void ChangeFromKey(Skeleton& tree, const BonePress& press,
                   const std::function<void(BonePose&)>& change) {
    change(tree.bones[press.node]);
    ChangeNodeKeys(tree, press.node, {press.key, boneKeyCount}, change);
}

template <int sign>
Outcome ShiftRoot(const FigureEdit& figure) {
    const BonePress& press = figure.press;
    if (figure.tree == nullptr || press.node != figure.tree->root) {
        return Cancelled();
    }
    const float step = press.leftAlt ? 20 : press.space ? 5 : 0.25f;
    const Vec3 way = AlongAxis(press.level, sign * step * 0.01f * ObjectRadius(figure.mesh));
    ChangeFromKey(*figure.tree, press, [&](BonePose& pose) { pose.translation += way; });
    return Done();
}

template <int sign>
Outcome ScaleTranslations(Skeleton& tree, const BonePress& press) {
    const float factor = press.leftAlt ? 2 : press.space ? 1.1f : 1.5f;
    ChangeFromKey(tree, press, [&](BonePose& pose) {
        AxisValue(pose.translation, press.level - 1) *= sign > 0 ? factor : 1 / factor;
    });
    return Done();
}

template <int sign>
Outcome TwistKeys(Skeleton& tree, const BonePress& press) {
    TwistNode(tree, press.node, AlongAxis(press.level, sign * 10), press.key);
    return Done();
}

// ---- Between the pose and its keys

Outcome GetKey(Skeleton& tree, const BonePress& press) {
    ReadBonesKey(tree, press.key);
    return Done();
}

Outcome SetKey(Skeleton& tree, const BonePress& press) {
    return StoreBonesKey(tree, press.key) ? Done() : Cancelled();
}

Outcome SetAllKeys(Skeleton& tree, const BonePress&) {
    for (int key = 0; key < boneKeyCount; key++) {
        (void)StoreBonesKey(tree, key);
    }
    tree.takes.clear();
    return Done();
}

void Rest(Bone& bone) {
    bone.orientation = {};
    bone.euler = bone.translation = {};
}

Outcome ResetPose(Skeleton& tree, const BonePress&) {
    std::ranges::for_each(tree.bones, Rest);
    return Done();
}

Outcome ResetNode(Skeleton& tree, const BonePress& press) {
    Rest(tree.bones[press.node]);
    return Done();
}

Outcome ResetAllBoneKeys(Skeleton& tree, const BonePress&) {
    tree.keys.clear();
    tree.takes.clear();
    for (Bone& bone : tree.bones) {
        static_cast<BonePose&>(bone) = {};
    }
    return Done();
}

Outcome SetNodeTurns(Skeleton& tree, const BonePress& press) {
    FixNode(tree, press.node, press.key, {.x = false, .y = false, .z = false});
    return Done();
}

// For as many keys as "Frms" says.
Outcome ResetNodeKeys(Skeleton& tree, const BonePress& press) {
    if (FindBoneById(tree, press.node) == nullptr) {
        return Refused("You must select a base pivot.");
    }
    ChangeNodeKeys(tree, press.node, {press.key, press.key + press.frames},
                   [&](BonePose& key) { (press.level == 1 ? key.euler : key.translation) = {}; });
    return Done();
}

Outcome PoseBetween(Skeleton& tree, const BonePress& press) {
    return PoseBetweenNeighbours(tree, press.key) ? Done() : Cancelled();
}

Outcome InsertPoseBetween(Skeleton& tree, const BonePress& press) {
    if (press.key < 1) {
        return Cancelled();
    }
    InsertKey(tree, press.key);
    return PoseBetween(tree, press);
}

Outcome DeleteFrame(Skeleton& tree, const BonePress& press) {
    RemoveKeys(tree, {press.key, press.key + 1});
    return Done();
}

// ---- The backup

void BackUpTree(EditorProgram& program, int) {
    const SceneRecord& scene = CurrentScene(program);
    const std::optional<ObjectRef> object = CurrentObject(scene);
    if (object && !object->added && scene.worldSkeletons[object->index] != nullptr) {
        CurrentEditor(program).shares.Get<CopiedBones>().skeleton =
            std::make_shared<Skeleton>(*scene.worldSkeletons[object->index]);
        ShowStatusText(program, "BACKUP");
    }
}

void RestoreTree(EditorProgram& program, int) {
    if (CurrentEditor(program).shares.Get<CopiedBones>().skeleton != nullptr) {
        PasteBoneAnimationDialog(program, CommandId::PanelStep);
    }
}

// ---- Later keys follow the pose

Outcome FixWholeNode(Skeleton& tree, const BonePress& press) {
    FixNode(tree, press.node, press.key);
    return Done();
}

Outcome AdaptNode(Skeleton& tree, const BonePress& press) {
    AdaptNodeTurns(tree, press.node, press.key);
    return Done();
}

template <bool intoOneAxis>
Outcome AdaptNodeGround(Skeleton& tree, const BonePress& press) {
    AdaptGround(tree, press.node, press.key, intoOneAxis);
    return Done();
}

template <bool turns>
Outcome FixNodeAxis(Skeleton& tree, const BonePress& press) {
    FixNode(tree, press.node, press.key,
            {turns, press.level == 1, press.level == 2, press.level == 3});
    return Done();
}

Outcome ApplyDifference(Skeleton& tree, const BonePress& press) {
    const bool ofRange = press.level == 2;
    ApplyPoseDifference(tree, press.node, ofRange ? press.miniplay.start : press.key,
                        ofRange ? press.miniplay : KeySpan{press.key, boneKeyCount},
                        press.leftShift);
    return Done();
}

Outcome ApplyNodeGround(Skeleton& tree, const BonePress& press) {
    ApplyGround(tree, press.node, press.key);
    return Done();
}

Outcome Recentre(const FigureEdit& figure) {
    if (figure.tree == nullptr || FindBoneById(*figure.tree, figure.press.node) == nullptr) {
        return Cancelled();
    }
    RecentreOnNode(figure.mesh, *figure.tree, figure.press.node);
    ReadBonesKey(*figure.tree, figure.press.key);
    return Done();
}

Outcome AdaptTranslation(Skeleton& tree, const BonePress& press) {
    TakeTranslationFromKeys(tree, press.node, press.key);
    return Done();
}

Outcome AddTranslation(Skeleton& tree, const BonePress& press) {
    AddTranslationToKeys(tree, press.node, press.key + 1);
    return Done();
}

Outcome ResetTranslation(Skeleton& tree, const BonePress& press) {
    tree.bones[press.node].translation = {};
    if (press.leftCtrl) {
        ChangeNodeKeys(tree, press.node, {press.key + 1, boneKeyCount},
                       [](BonePose& key) { key.translation = {}; });
    }
    return Done();
}

// The program's share.
struct CopiedTurns {
    std::vector<BoneTurn> turns;
};

void CopyTurns(EditorProgram& program, int) {
    const SceneRecord& scene = CurrentScene(program);
    const std::optional<ObjectRef> object = CurrentObject(scene);
    if (object && !object->added && scene.worldSkeletons[object->index] != nullptr) {
        program.shares.Get<CopiedTurns>().turns =
            CopyChainTurns(*scene.worldSkeletons[object->index], ViewOf(program).selectedBoneId);
    }
}

void PasteTurns(EditorProgram& program, int part) {
    ChangeFigure(program, part,
                 [turns = program.shares.Get<CopiedTurns>().turns](const FigureEdit& figure) {
                     const BonePress& press = figure.press;
                     if (figure.tree == nullptr) {
                         return Cancelled();
                     }
                     if (press.level == 2) {
                         PasteChainTurns(*figure.tree, press.node, turns);
                     } else {
                         PasteChainTurnsIntoKeys(*figure.tree, press.node, press.key, turns);
                     }
                     return Done();
                 });
}

// ---- The range of the mini-play

template <TreeChange change>
Outcome OfMiniplay(Skeleton& tree, const BonePress& press) {
    return press.miniplay.start < press.miniplay.end ? change(tree, press) : NothingToDo();
}

Outcome Crop(Skeleton& tree, const BonePress& press) {
    RemoveKeys(tree, press.miniplay);
    ReadBonesKey(tree, press.key);
    return Done();
}

Outcome MoveRange(Skeleton& tree, const BonePress& press) {
    CopyKeyRange(tree, press.miniplay.start, press.key, press.miniplay.end - press.miniplay.start);
    ReadBonesKey(tree, press.key);
    return Done();
}

Outcome StretchRange(Skeleton& tree, const BonePress& press) {
    CopyKeysStretched(tree, MiniplayWithEnd(tree, press), press.key, press.level + 1);
    return Done();
}

Outcome MirrorRange(Skeleton& tree, const BonePress& press) {
    CopyKeysMirrored(tree, MiniplayWithEnd(tree, press), press.key, press.level == 1 ? 0 : 2);
    return Done();
}

Outcome LessAmplitude(Skeleton& tree, const BonePress& press) {
    LessenTurns(tree, press.miniplay, press.level == 1 ? 0.5f : 0.25f);
    ReadBonesKey(tree, press.key);
    return Done();
}

Outcome AnimateHair(Skeleton& tree, const BonePress& press) {
    return AnimateLikeHair(tree, press.node, press.miniplay.start, press.miniplay.end)
               ? Done()
               : NothingToDo();
}

void ModifyAnimation(EditorProgram& program, int) {
    ModifyAnimationDialog(program, CommandId::PanelStep);
}

// ---- The virtual ground

void UseVirtualGround(EditorProgram& program, int part) {
    BoneTools& tools = CurrentEditor(program).shares.Get<BoneTools>();
    ChangeFigure(program, part, [&tools](const FigureEdit& figure) {
        const bool pulls = figure.press.level == 2;
        const FittingGround ground = {tools.virtualGroundObject.get(), tools.virtualGroundHeight};
        std::optional<GroundProbe> probe;
        if (figure.tree != nullptr) {
            probe = (pulls ? PullToGround : FitToGround)(figure.mesh, *figure.tree,
                                                         figure.press.node, ground);
        }
        if (!probe) {
            return Cancelled();
        }
        tools.virtualGroundHeight = probe->groundHeight;
        tools.virtualGroundProbe = pulls ? probe->point : tools.virtualGroundProbe;
        return Done();
    });
}

// ---- Files

constexpr AnimationRange allKeys = {0, boneKeyCount};

void OpenBoneFiles(EditorProgram& program, FileDirection direction, BoneFileOptions options) {
    options.currentAnimationKey = CurrentEditor(program).modes.bonesKey;
    BoneAnimationFileDialog(program, CommandId::PanelStep, direction, options);
}

template <bool isBinary>
void SaveBones(EditorProgram& program, int) {
    OpenBoneFiles(program, FileDirection::Export, {isBinary, allKeys});
}

template <bool isBinary>
void SaveMiniplay(EditorProgram& program, int) {
    const KeySpan range = ReadBonePress(program, 0).miniplay;
    if (range.start < range.end) {
        OpenBoneFiles(program, FileDirection::Export, {isBinary, {range.start, range.end}});
    } else {
        ShowMessageText(program, std::string(nothingToDoMessage));
    }
}

template <bool isBinary, bool fits>
void LoadBones(EditorProgram& program, int) {
    OpenBoneFiles(program, FileDirection::Import,
                  {.isBinary = isBinary, .range = allKeys, .boneImportAnimationOnly = fits});
}

// Spread over 8, 16 or 24 keys.
template <bool isBinary>
void LoadFitted(EditorProgram& program, int part) {
    OpenBoneFiles(program, FileDirection::Import,
                  {.isBinary = isBinary,
                   .range = {-8 * part, boneKeyCount},
                   .boneImportAnimationOnly = true});
}

std::string QuickTreeFile(const EditorProgram& program) {
    return JoinPath(program.folders.data, "temp_tree.xml");
}

// Without the keys at rest behind the others, so that the animation fits behind any key.
void SaveQuickTree(EditorProgram& program, int) {
    RunEdit(program, CommandId::PanelStep, [path = QuickTreeFile(program)](Edit& edit) {
        const std::optional<ObjectRef> object = CurrentObject(edit.scene);
        const Skeleton* tree =
            object && !object->added ? edit.scene.worldSkeletons[object->index].get() : nullptr;
        if (tree == nullptr) {
            return Cancelled();
        }
        const int count = std::max(static_cast<int>(tree->keys.size()), 1);
        return ExportBoneFile(edit, path, {.range = {0, count}});
    });
}

template <bool animationOnly>
void LoadQuickTree(EditorProgram& program, int) {
    const BoneFileOptions options = {.range = allKeys,
                                     .currentAnimationKey = CurrentEditor(program).modes.bonesKey,
                                     .boneImportAnimationOnly = animationOnly};
    RunEdit(program, CommandId::PanelStep, [path = QuickTreeFile(program), options](Edit& edit) {
        return ImportBoneFile(edit, path, options);
    });
}

Outcome Compile(const FigureEdit& figure) {
    return figure.tree != nullptr
               ? CompileMorphing(figure.edit, figure.press.key, figure.press.level == 1)
               : Cancelled();
}

} // namespace

std::span<const PanelButton> BoneKeysButtons() {
    static constexpr PanelButton buttons[] = {
        // Temporary nodes.
        {9, 1, OnFigure<AddPivot>},
        {9, 2, OnFigure<ReplacePivot>},
        {10, 0, DeletePivot},
        {15, 0, ConvertToNodes},
        {16, 0, ConvertToTree},
        {58, allParts, OnFigure<MirrorPivot>},
        // The pose.
        {1, allParts, OnFigure<Nudge<1>>},
        {2, allParts, OnFigure<Nudge<-1>>},
        {4, allParts, OnNode<Turn<1>>},
        {5, allParts, OnNode<Turn<-1>>},
        {7, allParts, OnNode<Stretch>},
        {159, allParts, OnNode<Twist<1>>},
        {160, allParts, OnNode<Twist<-1>>},
        // Many keys.
        {115, allParts, OnFigure<ShiftRoot<1>>},
        {116, allParts, OnFigure<ShiftRoot<-1>>},
        {122, allParts, OnNode<ScaleTranslations<1>>},
        {123, allParts, OnNode<ScaleTranslations<-1>>},
        {161, allParts, OnNode<TwistKeys<1>>},
        {162, allParts, OnNode<TwistKeys<-1>>},
        // Single keys.
        {28, 1, OnTree<GetKey>},
        {28, 2, OnTree<SetKey>},
        {28, 3, OnTree<SetAllKeys>},
        {29, 1, OnTree<ResetPose>},
        {29, 2, OnNode<ResetNode>},
        {29, 3, OnTree<ResetAllBoneKeys>},
        {41, 0, OnTree<PoseBetween>},
        {42, 0, OnTree<InsertPoseBetween>},
        {49, 0, OnNode<SetNodeTurns>},
        {110, allParts, OnTree<ResetNodeKeys>},
        {50, 1, BackUpTree},
        {50, 2, RestoreTree},
        {51, 0, OnTree<DeleteFrame>},
        // A node.
        {30, 1, OnNode<FixWholeNode>},
        {30, 2, OnNode<AdaptNode>},
        {30, 3, OnNode<AdaptNodeGround<false>>},
        {155, allParts, OnNode<FixNodeAxis<true>>},
        {156, allParts, OnNode<FixNodeAxis<false>>},
        {157, allParts, OnNode<ApplyDifference>},
        {126, 1, OnNode<AdaptNodeGround<true>>},
        {126, 2, OnNode<ApplyNodeGround>},
        {126, 3, OnFigure<Recentre>},
        {112, 1, OnNode<AdaptTranslation>},
        {112, 2, OnNode<AddTranslation>},
        {112, 3, OnNode<ResetTranslation>},
        {31, 1, CopyTurns},
        {31, 2, PasteTurns, 2},
        {31, 3, PasteTurns, 3},
        // The mini-play.
        {61, 1, OnTree<OfMiniplay<Crop>>},
        {61, 2, OnTree<OfMiniplay<MoveRange>>},
        {61, 3, SaveMiniplay<false>},
        {117, allParts, OnTree<OfMiniplay<StretchRange>>},
        {158, allParts, OnTree<OfMiniplay<MirrorRange>>},
        {149, allParts, OnTree<OfMiniplay<LessAmplitude>>},
        {59, 1, ModifyAnimation},
        {120, 0, OnNode<AnimateHair>},
        {114, 2, UseVirtualGround, 2},
        {114, 3, UseVirtualGround, 3},
        // Files.
        {53, 1, SaveBones<false>},
        {53, 2, LoadBones<false, false>},
        {53, 3, LoadBones<false, true>},
        {121, 1, SaveBones<true>},
        {121, 2, LoadBones<true, false>},
        {121, 3, LoadBones<true, true>},
        {154, allParts, LoadFitted<true>},
        {163, 1, SaveMiniplay<true>},
        {163, 2, SaveMiniplay<false>},
        {164, allParts, LoadFitted<false>},
        {82, 1, SaveQuickTree},
        {82, 2, LoadQuickTree<false>},
        {82, 3, LoadQuickTree<true>},
        {34, allParts, OnFigure<Compile>},
    };
    return buttons;
}
