// Commands that open the dialogs of pictures and textures.

#include <algorithm>

#include "editor/commands/command.h"
#include "editor/dialog_kit/form.h"
#include "editor/dialogs/picture_dialogs.h"
#include "editor/dialogs/texture_dialogs.h"
#include "editor/history/run_edit.h"
#include "editor/state/editor_program.h"
#include "engine/scene/scene_record.h"

namespace {

void LoadTexture(EditorProgram& program, const CommandCall& call) {
    TextureLoadDialog(program, call.id);
}

void LoadBumpMap(EditorProgram& program, const CommandCall& call) {
    BumpLoadDialog(program, call.id);
}

void ModifyTextures(EditorProgram& program, const CommandCall& call) {
    TexturesDialog(program, call.id);
}

template <TextureTarget target>
void SetTexture(EditorProgram& program, const CommandCall& call) {
    TextureSetDialog(program, call.id, {.target = target, .fromMenu = true});
}

// The selected faces of one object, if it has some.
void SetTextureOfObject(EditorProgram& program, const CommandCall& call) {
    const SceneRecord& scene = CurrentScene(program);
    const std::optional<ObjectRef> current = CurrentObject(scene);
    if (scene.multiSelectMode) {
        SetTexture<TextureTarget::AllWorldObjects>(program, call);
    } else if (current && HasSelectedFaces(ObjectOf(scene, *current))) {
        SetTexture<TextureTarget::Faces>(program, call);
    } else {
        SetTexture<TextureTarget::Objects>(program, call);
    }
}

DialogFlow AskForSortedTexture(EditorProgram& program, int id) {
    int texture = 0;
    Form form = {
        .title = "Sort Objects from Texture",
        .rows = {WholeField("Texture number :", texture).Range(0, textureSlotCount - 1).Focused()},
        .buttons = {"Sort"}};
    if (co_await Ask(form)) {
        RunEdit(program, id, [texture](Edit& edit) { return SortObjectsByTexture(edit, texture); });
    }
}

void SortByTexture(EditorProgram& program, const CommandCall& call) {
    if (AddedObjectCount(CurrentScene(program)) == 0) {
        ShowMessageText(program, nothingToDoMessage);
    } else {
        AskForSortedTexture(program, call.id);
    }
}

constexpr Command rows[] = {
    {40082, "Load Texture", Needs::Textures | Needs::NoModule, LoadTexture},
    {40118, "Load Bumpmap", Needs::Textures | Needs::NoModule, LoadBumpMap},
    {40083, "Texture Modifier", Needs::Textures | Needs::NoModule, ModifyTextures},
    {40116, "Set Texture", Needs::Object | Needs::Textures | Needs::NoModule, SetTextureOfObject},
    {40117, "Set Texture to Faces", Needs::Faces | Needs::Textures | Needs::NoModule,
     SetTexture<TextureTarget::Faces>},
    {40183, "Set Texture Ground", Needs::Object | Needs::Textures | Needs::NoModule,
     SetTexture<TextureTarget::GroundFaces>},
    {441, "Set Texture", Needs::WorldObject | Needs::Textures | Needs::NoModule,
     SetTexture<TextureTarget::AllWorldObjects>},
    {46100, "Sort objects by texture", Needs::NoModule | Does::ChangeObjects, SortByTexture},
};

} // namespace

std::span<const Command> TextureDialogCommands() {
    return rows;
}
