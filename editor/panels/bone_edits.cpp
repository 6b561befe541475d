#include "editor/panels/bone_edits.h"

#include <algorithm>

#include "editor/state/editor_program.h"
#include "editor/viewport/view_state.h"
#include "engine/edit/core/targets.h"

namespace {

std::optional<int> EditedWorldObject(const SceneRecord& scene) {
    const std::optional<ObjectRef> current = CurrentObject(scene);
    return current && !current->added && !scene.multiSelectMode ? std::optional(current->index)
                                                                : std::nullopt;
}

Outcome RefusedWith(std::string_view message) {
    return message.empty() ? NothingToDo() : Refused(message);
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
    if (object) {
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

void EditWorldMesh(EditorProgram& program, MeshEdit edit) {
    RunEdit(program, CommandId::PanelStep, [edit](Edit& step) {
        const std::optional<int> object = EditedWorldObject(step.scene);
        return object ? edit(step, *step.scene.worldObjects[*object]) : NothingToDo();
    });
}

void EditNodes(EditorProgram& program, BoneEdit edit) {
    RunEdit(program, CommandId::PanelStep, [edit](Edit& step) {
        const std::optional<int> object = EditedWorldObject(step.scene);
        Skeleton* nodes = object ? step.scene.worldStates[*object].boneList.get() : nullptr;
        if (nodes == nullptr || nodes->bones.empty()) {
            return NothingToDo();
        }
        const Outcome outcome = edit(step, *step.scene.worldObjects[*object], *nodes);
        if (nodes->bones.empty()) {
            step.scene.worldStates[*object].boneList.reset();
        }
        return outcome;
    });
}

void EditTree(EditorProgram& program, BoneEdit edit, std::string_view noTreeMessage) {
    RunEdit(program, CommandId::PanelStep, [edit, noTreeMessage](Edit& step) {
        const std::optional<int> object = EditedWorldObject(step.scene);
        Skeleton* tree = object ? step.scene.worldSkeletons[*object].get() : nullptr;
        return tree != nullptr ? edit(step, *step.scene.worldObjects[*object], *tree)
                               : RefusedWith(noTreeMessage);
    });
}

void StepNode(EditorProgram& program, int step) {
    for (const BoneForm& form : BoneForms(program)) {
        const int count = CountBones(*form.bones), next = *form.selected + step;
        *form.selected = next < 0 ? count - 1 : next >= count ? 0 : next;
    }
    RequestFrame(program);
}

void FollowNodes(EditorProgram& program, bool down) {
    for (const auto& [skeleton, selectedBone] : BoneForms(program)) {
        int& selected = *selectedBone;
        const Bone* bone = FindBoneById(*skeleton, selected);
        if (bone == nullptr) {
            ShowMessageText(program, "No selected node.");
        } else if (!down) {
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
