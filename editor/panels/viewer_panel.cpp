// The panel "Options Viewer".

#include <utility>

#include "editor/history/run_edit.h"
#include "editor/panel_kit/byte_sizes.h"
#include "editor/panels/panel_buttons.h"
#include "editor/panels/panel_parts.h"
#include "editor/panels/scene_memory.h"
#include "engine/edit/remodelling/cleaning_objects.h"
#include "engine/game/game_camera.h"
#include "engine/game/run_shares.h"
#include "engine/game/scene_render.h"
#include "engine/game/secondary_scenes.h"
#include "engine/scene/scene_textures.h"
#include "engine/scene/secondary_scene.h"
#include "engine/session/game_run.h"
#include "engine/text/completion_list.h"
#include "platform/basics/joined_text.h"
#include "platform/basics/text_numbers.h"

namespace {

constexpr int bumpSwitch = 15, rawDataSwitch = 16, delaySlider = 18, informationsSwitch = 30,
              classesSwitch = 31, radiusSlider = 100;

struct SceneList {
    double rewritten = 0; // seconds
};

PanelItem& Item(EditorProgram& program, int id) {
    return ItemOf(program, optionsViewerTitle, id);
}

// ---- Buttons

void ResetDecal(EditorProgram& program, int) {
    CurrentEditor(program).camera.cameraFocusOffset = {};
}

void ToggleGlowTextures(EditorProgram& program, int) {
    SceneRecord& scene = CurrentScene(program);
    SetGlowTextures(scene, !scene.glowTextures);
}

void ReactivateRenderer(EditorProgram& program, int) {
    Session& session = CurrentSession(program);
    RunShare<RenderSettings>(session).skipDraw = false;
    CameraRules& rules = RunShare<CameraRules>(session);
    rules.eyeAddedIndex = rules.followIndex = -1;
    rules.focusPoint.reset();
    rules.cameraTrackMode = CameraTrackMode::Free;
}

void ClearSecondaryScenes(EditorProgram& program, int) {
    Session& session = CurrentSession(program);
    if (!session.game->gameRunActive) {
        FreeAllSecondaryScenes(session);
    }
}

void SwitchBumpSource(EditorProgram& program, int) {
    SceneRecord& scene = CurrentScene(program);
    scene.bumpFromTexture = Item(program, bumpSwitch).value;
    BindEffectSetTextures(scene.effectSet, scene.bumpFromTexture == 1);
    CurrentSession(program).project.hasChanges = true;
}

void SwitchRawData(EditorProgram& program, int) {
    CurrentScene(program).keepTexturePixels = Item(program, rawDataSwitch).value;
    CurrentSession(program).project.hasChanges = true;
}

void SwitchInformations(EditorProgram& program, int) {
    bool& isOn = CurrentEditor(program).viewOptions.informationsOn;
    isOn = !isOn;
}

void SwitchClasses(EditorProgram& program, int) {
    program.shares.Get<SceneList>().rewritten = 0;
}

void Clean(EditorProgram& program, int) {
    RunEdit(program, CommandId::PanelStep,
            [](Edit& edit) { return CleanInvalidVertices(edit, Targets(edit.scene)); });
}

// ---- The list of secondary scenes

// The file's name, with its folder's if the line has room for it.
std::string_view ShortScenePath(std::string_view path, size_t reserved) {
    constexpr size_t room = 28, none = std::string_view::npos;
    constexpr const char* separators = "/\\";
    const size_t last = path.find_last_of(separators);
    if (last == path.find_first_of(separators)) {
        return path;
    }
    const size_t folderEnd = path.find_last_not_of(separators, last);
    const size_t before = folderEnd == none ? none : path.find_last_of(separators, folderEnd);
    const std::string_view tail = before == none ? path : path.substr(before + 1);
    return tail.size() + reserved > room ? path.substr(last + 1) : tail;
}

std::string FunctionLines(const ScriptProgram& script) {
    std::string text;
    for (const std::unique_ptr<ScriptFunction>& function : script.functions) {
        text += Joined("  ", ScriptFunctionSignature(*function), "\n");
    }
    return text.empty() ? "(...)\n" : text + "\n";
}

std::string ListSecondaryScenes(const Scenes& scenes, bool withFunctions) {
    constexpr size_t longest = 65536;
    std::string text;
    for (const std::unique_ptr<SecondaryScene>& secondary : scenes.secondaryScenes) {
        if (secondary == nullptr || secondary->scene == nullptr) {
            continue;
        }
        if (text.size() > longest) {
            return text + "...";
        }
        const SceneRecord& scene = *secondary->scene;
        const MeshMemory meshes = EstimateSceneMeshMemory(scene);
        const std::string memory =
            Joined(FormatByteSizeShort(meshes.world + meshes.added + meshes.lods + meshes.video),
                   "/", FormatByteSizeShort(EstimateSceneTextureMemory(scene).video));
        text += Joined(secondary->fromText ? "@" : "", secondary->slot, "> ...",
                       ShortScenePath(secondary->path, memory.size()), " ", WorldObjectCount(scene),
                       "/", AddedObjectCount(scene), " ", memory, "\n");
        if (withFunctions && secondary->program != nullptr) {
            text += FunctionLines(*secondary->program);
        }
    }
    return text.empty() ? "   " : text;
}

// Each tab has its own value. Returns whether the user has moved the slider.
bool SyncSlider(PanelItem& slider, int& value) {
    const bool isMoved = std::exchange(slider.changed, false);
    if (isMoved) {
        value = slider.value;
    }
    slider.value = value;
    return isMoved;
}

// The scene's points have the size of the slider, but a game's script may give them another.
void SyncPointSize(EditorProgram& program) {
    Session& session = CurrentSession(program);
    int& radius = CurrentEditor(program).viewOptions.pointCloudRadius;
    session.project.hasChanges |= SyncSlider(Item(program, radiusSlider), radius);
    if (!session.game->gameRunActive) {
        CurrentScene(program).pointCloudSize = radius;
    }
}

} // namespace

std::span<const PanelButton> OptionsViewerButtons() {
    static constexpr PanelButton buttons[] = {
        {7, 0, ResetDecal},
        {10, 0, ToggleGlowTextures},
        {12, 0, ReactivateRenderer},
        {13, 0, ClearSecondaryScenes},
        {bumpSwitch, 0, SwitchBumpSource},
        {rawDataSwitch, 0, SwitchRawData},
        {delaySlider, 0},
        {25, 0, Clean},
        {informationsSwitch, 0, SwitchInformations},
        {classesSwitch, 0, SwitchClasses},
        {radiusSlider, 0},
    };
    return buttons;
}

void DrawOptionsViewerPanel(EditorProgram& program) {
    constexpr int listFrames = 65;
    const SceneRecord& scene = CurrentScene(program);
    ViewOptions& options = CurrentEditor(program).viewOptions;
    Item(program, bumpSwitch).value = scene.bumpFromTexture != 0 ? 1 : 0;
    Item(program, rawDataSwitch).value = scene.keepTexturePixels != 0 ? 1 : 0;
    Item(program, informationsSwitch).value = options.informationsOn ? 1 : 0;
    SyncSlider(Item(program, delaySlider), options.frameDelayMilliseconds);
    SyncPointSize(program);

    PanelTexts& texts = program.shares.Get<PanelTexts>();
    const Vec3& decal = CurrentEditor(program).camera.cameraFocusOffset;
    texts.decalText = Joined("Decal: (", FormatFixed(decal.x, 3), ",", FormatFixed(decal.y, 3), ",",
                             FormatFixed(decal.z, 3), ")");
    texts.glowModeText = scene.glowTextures ? "Full textures for Glow" : "No Overglow";
    const Scenes& scenes = *CurrentSession(program).scenes;
    if (scenes.secondaryScenes.empty() || IsRewriteDue(program, optionsViewerTitle, listFrames,
                                                       program.shares.Get<SceneList>().rewritten)) {
        texts.secondaryScenesText =
            ListSecondaryScenes(scenes, Item(program, classesSwitch).value == 1);
    }
}
