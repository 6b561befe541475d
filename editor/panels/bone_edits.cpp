#include "editor/panels/bone_edits.h"

#include <algorithm>

#include "editor/history/run_edit.h"
#include "editor/panels/panel_parts.h"
#include "editor/viewport/view_state.h"
#include "engine/edit/core/losses.h"
#include "engine/edit/core/targets.h"
#include "engine/scene/scene_record.h"

namespace {

std::optional<int> EditedWorldObject(const SceneRecord& scene) {
    const std::optional<ObjectRef> current = CurrentObject(scene);
    return current && !current->added ? std::optional(current->index) : std::nullopt;
}

int ValueOf(EditorProgram& program, std::string_view title, int id) {
    EditorPanel* panel = FindPanelByTitle(Panels(program), title);
    const PanelItem* item = panel != nullptr ? FindPanelItem(*panel, id) : nullptr;
    return item != nullptr ? item->value : 0;
}

// The two forms of an object's bones, each with the place where its selected bone is kept.
struct BoneForm {
    const Skeleton* bones;
    int* selected;
};

std::vector<BoneForm> BoneForms(EditorProgram& program) {
    const SceneRecord& scene = CurrentScene(program);
    ViewportState& view = ViewOf(program);
    const std::optional<int> object = EditedWorldObject(scene);
    std::vector<BoneForm> forms;
    if (object && !scene.multiSelectMode) {
        forms = {{scene.worldStates[*object].boneList.get(), &view.currentBoneId},
                 {scene.worldSkeletons[*object].get(), &view.selectedBoneId}};
        std::erase_if(forms, [](const BoneForm& form) {
            return form.bones == nullptr || form.bones->bones.empty();
        });
    }
    return forms;
}

int ParentOf(const Skeleton& skeleton, int bone) {
    int parent = -1;
    for (int i = 0; i < CountBones(skeleton); i++) {
        parent = FindChildBoneIndex(skeleton.bones[i], bone) >= 0 ? i : parent;
    }
    return parent;
}

} // namespace

BonePress ReadBonePress(EditorProgram& program, int level) {
    constexpr int angleSlider = 104, framesSlider = 107, amplitudeSlider = 109;
    const ViewportState& view = ViewOf(program);
    const auto isDown = [&](int key) { return Keys(program).keyStates[key] != 0; };
    return {.level = level,
            .node = view.selectedBoneId,
            .previousNode = view.previousBoneId,
            .temporaryNode = view.currentBoneId,
            .key = CurrentEditor(program).modes.bonesKey,
            .miniplay = {view.bonePreviewFirstKey, view.bonePreviewLastKey},
            .degrees = ValueOf(program, bonesAndPropsTitle, angleSlider),
            .frames = ValueOf(program, bonesAndPropsTitle, framesSlider),
            .tenths = ValueOf(program, bonesAndPropsTitle, amplitudeSlider),
            .space = isDown(Key::Space),
            .leftAlt = isDown(Key::LeftAlt),
            .leftCtrl = isDown(Key::LeftCtrl),
            .leftShift = isDown(Key::LeftShift),
            .rightShift = isDown(Key::RightShift)};
}

KeySpan MiniplayWithEnd(const Skeleton& tree, const BonePress& press) {
    const auto [start, end] = press.miniplay;
    return {start, start < end && end == CountMovingKeys(tree) ? end : end + 1};
}

void ChangeFigure(EditorProgram& program, int level,
                  const std::function<Outcome(const FigureEdit& figure)>& change,
                  WithSeveral withSeveral) {
    const BonePress press = ReadBonePress(program, level);
    RunEdit(program, CommandId::PanelStep, [press, change, withSeveral](Edit& edit) {
        SceneRecord& scene = edit.scene;
        const std::optional<int> object = EditedWorldObject(scene);
        if (!object || (scene.multiSelectMode && withSeveral != WithSeveral::Works)) {
            return withSeveral == WithSeveral::Refused ? NothingToDo() : Cancelled();
        }
        const ObjectRef figure = *CurrentObject(scene);
        if (HasOnlyPoints(ObjectOf(scene, figure)) && scene.worldSkeletons[*object] == nullptr) {
            return NoBonesForClouds();
        }
        const Belongings before = CountBelongings(scene);
        Outcome outcome =
            change({edit, figure, ObjectOf(scene, figure), scene.worldSkeletons[*object],
                    scene.worldStates[*object].boneList, press});
        if (const auto now = CurrentObject(scene); now && !now->added) {
            std::unique_ptr<Skeleton>& nodes = scene.worldStates[now->index].boneList;
            if (nodes != nullptr && nodes->bones.empty()) {
                nodes.reset();
            }
            if (Skeleton* tree = scene.worldSkeletons[now->index].get(); tree && IsDone(outcome)) {
                tree->poseCursor = -1;
            }
        }
        const std::optional<int> left = EditedWorldObject(scene);
        const bool hasPoses = left && CountPoses(scene.worldSkeletons[*left].get()) > 0;
        return TellLosses(scene, before, std::move(outcome),
                          {.poses = hasPoses ? before.poses : 0, // a single one was to go
                           .vertexKeys = before.vertexKeys});    // RunEdit tells of them
    });
}

void StepNode(EditorProgram& program, int step) {
    for (const BoneForm& form : BoneForms(program)) {
        const int count = CountBones(*form.bones), next = *form.selected + step;
        *form.selected = next < 0 ? count - 1 : next >= count ? 0 : next;
    }
    RequestFrame(program);
}

void FollowNodes(EditorProgram& program, int way) {
    for (const auto& [skeleton, selectedBone] : BoneForms(program)) {
        int& selected = *selectedBone;
        const Bone* bone = FindBoneById(*skeleton, selected);
        if (bone == nullptr) {
            ShowMessageText(program, "No selected node.");
        } else if (way < 0) {
            const int parent = ParentOf(*skeleton, selected);
            if (parent < 0) {
                ShowMessageText(program, "Root node.");
            }
            selected = parent >= 0 ? parent : selected;
        } else if (bone->children.empty()) {
            ShowMessageText(program, "No single next.");
        } else {
            selected = *std::ranges::max_element(bone->children, {}, [&](int child) {
                return skeleton->bones[child].children.size();
            });
        }
    }
    RequestFrame(program);
}
