#include "editor/dialogs/settings_dialog.h"

#include <bit>

#include "editor/dialog_kit/file_browser.h"
#include "editor/dialogs/model_dialogs.h"
#include "editor/dialogs/picture_dialogs.h"
#include "editor/history/run_edit.h"
#include "editor/state/editor_program.h"
#include "editor/state/settings_file.h"
#include "engine/edit/core/workbench.h"
#include "engine/formats/erl/erl_files.h"
#include "engine/scene/baking/vegetal_shadows.h"
#include "engine/scene/plants/vegetation_generator.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/scene_textures.h"
#include "platform/ui/look.h"

namespace {

constexpr int smallestLightmap = 8;

// What the dialog shows of the open project.
struct SceneChoices {
    bool metaballVegetals = false;
    bool treeShadows = false;
    bool shadowsInLightmaps = false;
    int lightmapSize = 0;
    bool displacementMapping = false;

    bool operator==(const SceneChoices&) const = default;
};

// All that it shows beside the EditorSettings.
struct Choices {
    SceneChoices scene;
    bool booleanGhosts = false;
    std::string wallpaperPath;
    bool saves = true;
};

SceneChoices ChoicesOfScene(const SceneRecord& scene) {
    return {scene.projectVersion4, scene.vegetalSunShadows != 0, scene.shadowsInLightmaps,
            scene.lightmapSize, scene.bumpMode != 0};
}

void RegrowVegetals(SceneRecord& scene) {
    for (Vegetal& vegetal : scene.vegetals) {
        vegetal.displayed->metaballTrunk = vegetal.traced->metaballTrunk = scene.projectVersion4;
    }
    GrowVegetals(scene);
    if (scene.superRender) {
        RenderVegetalShadowMaps(scene);
    }
}

Outcome SetSceneChoices(Edit& edit, const SceneChoices& choices) {
    SceneRecord& scene = edit.scene;
    const SceneChoices before = ChoicesOfScene(scene);
    scene.shadowsInLightmaps = choices.shadowsInLightmaps;
    scene.lightmapSize = choices.lightmapSize;
    if (choices.treeShadows != before.treeShadows) {
        scene.vegetalSunShadows = choices.treeShadows ? 1 : 0;
    }
    if (choices.metaballVegetals != before.metaballVegetals) {
        scene.projectVersion4 = choices.metaballVegetals;
        RegrowVegetals(scene);
    }
    if (choices.displacementMapping != before.displacementMapping) {
        scene.bumpMode = choices.displacementMapping ? 1 : 0;
        RebuildAllBumpMaps(scene);
    }
    return Done();
}

DialogFlow AskForPath(FileQuestion question, std::string& path) {
    if (const FileAnswer answer = co_await Ask(question)) {
        path = answer.paths.front();
    }
}

Field FolderField(const std::string& caption, std::string& path) {
    const auto choose = [caption, &path] {
        AskForPath({.choice = FileChoice::Folder, .title = caption, .folder = path}, path);
    };
    return FieldRow(caption, {TextField("", path), ButtonField("...", choose).Narrow()});
}

Field WallpaperField(std::string& path) {
    const auto choose = [&path] {
        AskForPath({.title = "Background Image",
                    .name = path,
                    .patterns = "*.jp2 *.png *.tga *.lbm *.pcx *.jpg",
                    .preview = PreviewPictureFile},
                   path);
    };
    return FieldRow("Background Image", {TextField("", path), ButtonField("...", choose).Narrow()});
}

// Each position of the slider doubles the size.
Field LightmapSizeField(int& size) {
    const BoundNumber position = {
        [&size] { return std::bit_width(static_cast<unsigned>(size / (2 * smallestLightmap))); },
        [&size](double chosen) { size = smallestLightmap << static_cast<int>(chosen); }};
    return FieldGroup(
        "Default lightmap size, in lighting and shadows tool.",
        {SliderField("pixels:", position, 0, 4).Shown([&size] { return std::to_string(size); })});
}

// For a switch whose first item means "on".
Field PairField(bool& value, std::string on, std::string off) {
    return ChoiceField("", value, {std::move(on), std::move(off)}).Values({1, 0});
}

Field GeneralFields(EditorSettings& settings, ErlSettings& erl) {
    constexpr int largestSide = 16384;
    std::array<int, 3>& colour = settings.panelColor;
    return FieldColumn({
        FieldGroup("Skin", {SliderField("", settings.uiTheme, 0, 2)}),
        FieldGroup("Panel Color", {FieldRow({WholeField("R", colour[0]).Range(0, 255),
                                             WholeField("G", colour[1]).Range(0, 255),
                                             WholeField("B", colour[2]).Range(0, 255)})}),
        FieldGroup("Export TRI, SWF and RayCast",
                   {WholeField("Screen Width:", settings.captureWidth).Range(1, largestSide),
                    WholeField("Screen Height:", settings.captureHeight).Range(1, largestSide)}),
        FieldGroup("Export/Import ERL resolution",
                   {WholeField("Resolution:", erl.erlResolution).Range(2, maximumErlResolution),
                    WholeField("Division:", erl.erlDivision).Range(1, 100000)}),
    });
}

Field SceneFields(EditorSettings& settings, Choices& choices) {
    SceneChoices& scene = choices.scene;
    return FieldColumn({
        FieldRow({FieldGroup("Vegetal Configuration",
                             {PairField(scene.metaballVegetals, "Metaballs", "Rigid")}),
                  FieldGroup("Trees and Vegetals",
                             {PairField(scene.treeShadows, "Full shadow maps", "Only leaves")})}),
        FieldGroup("Shadows",
                   {PairField(scene.shadowsInLightmaps, "Lightmap  Shadows", "BSP Shadows"),
                    CheckField("MultiThread", settings.multiThreadedShadows)}),
        LightmapSizeField(scene.lightmapSize),
        FieldGroup("Boolean Options", {CheckField("Boolean Ghosts", choices.booleanGhosts)}),
        CheckField("Displacement Mapping", scene.displacementMapping),
        CheckField("Economic mode", settings.economicMode),
    });
}

void Apply(EditorProgram& program, int id, const Choices& choices, const EditorSettings& before) {
    EditorSettings& settings = program.settings;
    Session& session = CurrentSession(program);
    if (choices.scene.lightmapSize != CurrentScene(program).lightmapSize) {
        program.shares.Get<PassingSettings>().lightmapSize = choices.scene.lightmapSize;
    }
    if (choices.scene != ChoicesOfScene(CurrentScene(program))) {
        SetWaitCursor(program);
        RunEdit(program, id,
                [scene = choices.scene](Edit& edit) { return SetSceneChoices(edit, scene); });
    }
    settings.treeShadows = choices.scene.treeShadows;
    settings.shadowsInLightmap = choices.scene.shadowsInLightmaps;
    session.workbench->ghostOption = choices.booleanGhosts;
    const ErlSettings erl = session.workbench->shares.Get<ErlSettings>();
    for (const auto& tab : program.tabs.tabs) {
        tab->session->workbench->shares.Get<ErlSettings>() = erl;
    }
    if (settings.objectsDirectory != before.objectsDirectory) {
        session.project.startFolder = settings.objectsDirectory;
        BeginImportsIn(program, settings.objectsDirectory);
    }
    if (settings.textureDirectory != before.textureDirectory) {
        BeginPicturesIn(program, settings.textureDirectory);
    }
    program.wallpaper.wallpaperPath = choices.wallpaperPath;
    FreeWallpaperTexture(program.wallpaper, program.device);
    LoadWallpaper(program.wallpaper, program.device);
    if (choices.saves) {
        SaveEditorSettings(program);
    }
    RequestFrame(program);
}

} // namespace

DialogFlow ShowSettingsDialog(EditorProgram& program, int id) {
    EditorSettings& settings = program.settings;
    const EditorSettings before = settings;
    Workbench& bench = *CurrentSession(program).workbench;
    ErlSettings& erl = bench.shares.Get<ErlSettings>();
    Choices choices = {ChoicesOfScene(CurrentScene(program)), bench.ghostOption,
                       program.wallpaper.wallpaperPath};
    Form form = {.title = "Directories & Other Stuffs Configuration",
                 .rows = {FolderField("Texture Directory", settings.textureDirectory),
                          FolderField("Object Directory", settings.objectsDirectory),
                          WallpaperField(choices.wallpaperPath),
                          FieldRow({GeneralFields(settings, erl), SceneFields(settings, choices)}),
                          FieldRow({WholeField("To parametrize temporary backups frequency.",
                                               settings.backupsFrequency)
                                        .Range(fewestStepsToBackup, 1000000),
                                    CheckField("Don't save", Inverted(choices.saves))})},
                 .changed = [&] {
                     if (CurrentSkin() != settings.uiTheme) {
                         SetSkin(settings.uiTheme);
                     }
                     RequestFrame(program);
                 }};
    if (co_await Ask(form)) {
        Apply(program, id, choices, before);
    }
}
