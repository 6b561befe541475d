// What the bone panels show of the current object's bones, and what their sliders choose.

#include <algorithm>

#include "editor/panels/panel_buttons.h"
#include "editor/panels/panel_parts.h"
#include "editor/viewport/bone_overlay.h"
#include "editor/viewport/view_state.h"
#include "engine/animation/inverse_kinematics.h"
#include "engine/animation/key_ranges.h"
#include "engine/edit/core/targets.h"
#include "engine/scene/scene_record.h"
#include "platform/basics/joined_text.h"
#include "platform/basics/text_numbers.h"

namespace {

constexpr int keySlider = 32, sonSlider = 333, startSlider = 62, endSlider = 63, playSwitch = 64;

// The last one that was moved counts.
void SyncKeySliders(EditorProgram& program) {
    int& key = CurrentEditor(program).modes.bonesKey;
    std::vector<PanelItem*> sliders;
    for (const std::string_view title : {bonesEditTitle, bonesAndPropsTitle}) {
        EditorPanel* panel = FindPanelByTitle(Panels(program), title);
        PanelItem* slider = panel != nullptr ? FindPanelItem(*panel, keySlider) : nullptr;
        if (slider != nullptr) {
            sliders.push_back(slider);
            key = std::exchange(slider->changed, false) ? slider->value : key;
        }
    }
    for (PanelItem* slider : sliders) {
        slider->value = key;
    }
}

// Of one form of the object's bones; its slider "Son" goes from the selected bone to a child.
void SyncSonSlider(EditorProgram& program, const Skeleton* bones, int& selected) {
    if (bones == nullptr) {
        return;
    }
    PanelItem& slider = ItemOf(program, bonesEditTitle, sonSlider);
    const Bone* bone = FindBoneById(*bones, selected);
    const int sons = bone != nullptr ? static_cast<int>(bone->children.size()) : 0;
    slider.param2 = std::max(sons - 1, 0);
    if (std::exchange(slider.changed, false) && slider.value < sons) {
        selected = bone->children[slider.value];
    }
    slider.value = 0;
}

// The program's share: the values that the sliders "Start" and "End" have while the user leaves
// them alone.
struct ProposedRange {
    int start = 0, end = 0;
};

void Propose(PanelItem& slider, int& proposed, int value) {
    if (slider.value == proposed) {
        slider.value = proposed = value;
    }
}

void SyncRangeSliders(EditorProgram& program, const Skeleton& tree) {
    const auto isAtRest = [&](int key) {
        return std::ranges::all_of(KeyPoses(tree, key),
                                   [](const BonePose& pose) { return pose == BonePose(); });
    };
    ProposedRange& proposed = program.shares.Get<ProposedRange>();
    // Imported animations begin behind the pose at rest.
    const int start = isAtRest(0) && !isAtRest(1) ? 1 : 0;
    Propose(ItemOf(program, bonesEditTitle, startSlider), proposed.start, start);
    // The mini-play and most commands stop before this key.
    const int end = std::min(CountMovingKeys(tree), boneKeyCount - 1);
    Propose(ItemOf(program, bonesEditTitle, endSlider), proposed.end, end);
}

std::string Numbers(const Vec3& v, int decimals, std::array<const char*, 4> around) {
    return Joined(around[0], FormatFixed(v.x, decimals), around[1], FormatFixed(v.y, decimals),
                  around[2], FormatFixed(v.z, decimals), around[3]);
}
std::string Labelled(const char* title, const Vec3& v) {
    return title + Numbers(v, 3, {" X:", " Y:", " Z:", ""});
}

std::string ListOfChildren(const Bone& bone) {
    std::string text = Joined("Childs: ", bone.children.size(), " List:");
    for (const int child : bone.children) {
        text += Joined(" ", child);
    }
    return text;
}

std::string PendingAction(const BoneTools& tools) {
    constexpr const char* edits[] = {"Act: Delete Link", "Act: Optimize Link", "Act: Merge Son"};
    return tools.linkEditPending     ? edits[tools.linkEditMode]
           : tools.createLinkPending ? "Act: Create Link"
                                     : "Act: <none>";
}

void WriteNodeTexts(PanelTexts& texts, const Skeleton& nodes, int selected) {
    const int count = CountBones(nodes);
    texts.boneModeText = "Mode : Temporary Nodes";
    const Bone* node = FindBoneById(nodes, selected);
    if (node == nullptr) {
        texts.boneSelectionText = Joined("Select: ", selected, " / Nodes: ", count);
        return;
    }
    texts.boneSelectionText = Joined("Select: ", selected, " [id:", selected, "]/ Nodes: ", count);
    texts.boneChildrenText = ListOfChildren(*node);
    texts.boneNameText = "[" + node->name + "]";
    texts.bonePositionText = Numbers(node->pivot, 4, {"(", ",", ",", ")"});
}

void WriteTreeTexts(PanelTexts& texts, const Skeleton& tree, int selected, int key) {
    const int count = CountBones(tree);
    texts.boneModeText = "Mode : Tree Nodes";
    texts.boneSelectionText = Joined("Nodes: ", count, " Selected: ", selected);
    const Bone* node = FindBoneById(tree, selected);
    if (node == nullptr) {
        return;
    }
    texts.boneSelectionText += " \"" + node->name + "\"";
    texts.boneChildrenText = ListOfChildren(*node);
    texts.treeKeyText = Joined("Tree key: ", key, ", node: ", selected, " of ", count);
    texts.boneOffsetText = Numbers(node->translation, 3, {"", " ", " ", ""});
    texts.boneRotationText = Numbers(node->euler, 3, {"RX:", " RY:", " RZ:", ""});

    // The skeleton's own matrices belong to whoever draws it.
    BoneChain chain = MakeBoneChain(tree, selected);
    ComputePivotBoneMatrix(tree, chain);
    Vec3 eulers;
    Mat4ToEulerDegrees(chain.matrices.front(), eulers.x, eulers.y, eulers.z);
    texts.bonePivotText = Labelled("PIVOT", node->pivot);
    texts.boneEulersText = Labelled("EULERS", eulers);
    texts.boneTransText = Labelled("TRANS", node->translation);
}

void ClearTexts(PanelTexts& texts, int key) {
    texts.boneSelectionText = texts.boneChildrenText = texts.boneNameText = texts.bonePositionText =
        ". . .";
    texts.bonePivotText = texts.boneEulersText = texts.boneTransText = "...";
    texts.boneModeText = "Mode : <none>";
    texts.boneRotationText = Numbers({}, 3, {"RX:", " RY:", " RZ:", ""});
    texts.boneKeyNumberText = Joined("Key number: ", key);
    texts.boneOffsetText.clear();
    texts.treeKeyText.clear();
}

} // namespace

void SyncBonesPanels(EditorProgram& program) {
    SyncKeySliders(program);
    const SceneRecord& scene = CurrentScene(program);
    const std::optional<ObjectRef> current = CurrentObject(scene);
    const bool isWorld = current && !current->added;
    const Skeleton* tree = isWorld ? scene.worldSkeletons[current->index].get() : nullptr;
    const Skeleton* nodes = isWorld ? scene.worldStates[current->index].boneList.get() : nullptr;
    ViewportState& view = ViewOf(program);
    SyncSonSlider(program, tree, view.selectedBoneId);
    SyncSonSlider(program, nodes, view.currentBoneId);

    if (tree != nullptr) {
        SyncRangeSliders(program, *tree);
    }
    view.bonePreviewFirstKey = ItemOf(program, bonesEditTitle, startSlider).value;
    view.bonePreviewLastKey = ItemOf(program, bonesEditTitle, endSlider).value;
    PanelItem& play = ItemOf(program, bonesEditTitle, playSwitch);
    play.value = tree != nullptr ? play.value : 0;
    const bool isPlaying = play.value != 0;
    if (isPlaying != view.bonePreviewActive) {
        view.bonePreviewActive = isPlaying;
        view.bonePreviewTime = 0;
        RequestFrame(program);
    }

    BoneTools& tools = CurrentEditor(program).shares.Get<BoneTools>();
    tools.drawBonesAndJoints = !IsLatched(ItemOf(program, bonesEditTitle, 26), 0);
    tools.cameraOnBonesBounds = IsLatched(ItemOf(program, bonesEditTitle, 113), 0);

    SetButtonPressed(ItemOf(program, bonesEditTitle, 124), 0, tools.paintWeightsMode);

    // A deleted bone is selected no longer.
    if (nodes != nullptr && view.currentBoneId >= CountBones(*nodes)) {
        view.currentBoneId = 0;
    }
    if (tree != nullptr && view.selectedBoneId >= CountBones(*tree)) {
        view.selectedBoneId = -1;
    }
    const int key = CurrentEditor(program).modes.bonesKey;
    PanelTexts& texts = program.shares.Get<PanelTexts>();
    ClearTexts(texts, key);
    texts.boneActionText = PendingAction(tools);
    if (nodes != nullptr) {
        WriteNodeTexts(texts, *nodes, view.currentBoneId);
    }
    if (tree != nullptr) {
        WriteTreeTexts(texts, *tree, view.selectedBoneId, key);
    }
}
