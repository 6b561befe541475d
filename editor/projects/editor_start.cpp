#include "editor/projects/editor_start.h"

#include <algorithm>

#include "editor/projects/scene_tabs.h"
#include "editor/state/editor_program.h"
#include "editor/viewport/editor_buffers.h"
#include "editor/viewport/highlight_effects.h"
#include "engine/edit/core/workbench.h"
#include "engine/mesh/object_swap.h"
#include "engine/render/builtin_textures.h"
#include "engine/render/program_fonts.h"
#include "engine/scene/scene_project.h"
#include "engine/scene/scene_settings.h"
#include "engine/scene/secondary_scene.h"
#include "engine/shapes/primitives.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"
#include "platform/system/machine.h"
#include "platform/system/programs.h"
#include "platform/ui/application.h"

namespace {

void EnvironmentPictureThread(EditorProgram& program) {
    auto pictures = std::make_shared<EnvironmentPictures>(MakeEnvironmentPictures());
    RunOnInterfaceThread([&program, pictures] {
        program.environment = std::move(*pictures);
        ShowEnvironment(program.device, program.environment);
        RequestFrame(program);
    });
}

} // namespace

bool InitEditor(EditorProgram& program, int width, int height) {
    constexpr int fullShadowMaps = 2; // of shadersMethod
    RenderDevice& device = program.device;
    StartProgramFonts(*program.fonts);
    if (program.tabs.tabs.empty()) {
        CreateScene(program);
    }
    CurrentSession(program).scenes->mainScene->shadersMethod.fill(fullShadowMaps);
    InitColourPresets(program);
    auto replicate = std::make_unique<Object3D>();
    CreateBoxMesh(*replicate, 2, 2, 2);
    CurrentSession(program).workbench->banks->replicateObject = std::move(replicate);
    program.temporaryFiles.emplace(program.folders.cache);
    swapFolder = program.temporaryFiles->Path();
    if (!CreateGameDevice(device, width, height)) {
        return false;
    }
    LoadEditorFonts(program);
    CreateEditorEffects(device, *program.highlights);
    CreateEditorBuffers(device, *program.buffers);
    return true;
}

void LoadEditorFonts(EditorProgram& program) {
    constexpr int blankSize = 128;
    RenderDevice& device = program.device;
    SceneRecord& scene = *CurrentSession(program).scenes->mainScene;
    ResetGeometryThresholds(scene);
    if (!device.created) {
        return;
    }
    EnsureBuiltInTextures(device);
    CreateProgramFonts(device, *program.fonts);
    SetRenderState(device, renderNewTextures, withMipmaps); // for the textures of projects
    if (!TextureImageBlank(scene, 0, blankSize)) {
        ReportMessage(device, "There is not enough memory for the first texture.");
    }
}

void StartEnvironment(EditorProgram& program) {
    program.environmentJob =
        StartJob([&program](JobControl&) { EnvironmentPictureThread(program); });
}

void ShowTroubleshooting(const EditorProgram& program) {
    const std::string path = JoinPath(program.folders.data, "troubleshooting.html");
    if (SaveTextFile(path, TroubleshootingPage(GetDisplayAdapterName()))) {
        // The message about the failure stands in the window, with or without the page.
        static_cast<void>(OpenWithDesktop(path));
    }
}

std::string TroubleshootingPage(std::string_view adapter) {
    constexpr std::string_view start =
        R"(<!DOCTYPE html>
<html>
<head><meta charset="utf-8"><title>TroubleShooting</title></head>
<body>
<h1>Trouble Shooting /  R&eacute;solution des probl&egrave;mes</h1>
<p>The program encountered a problem during the initialisation of the graphic card. It draws with
Vulkan: please install the latest drivers of your graphic card with the software manager of your
system, or from the pages below, and start the program again.</p>
<p>Le programme a rencontr&eacute; un probl&egrave;me pendant l'initialisation de la carte graphique.
Il dessine avec Vulkan : veuillez installer les derniers pilotes de votre carte graphique avec le
gestionnaire de logiciels de votre syst&egrave;me, ou depuis les pages ci-dessous, puis relancer le
programme.</p>
)";
    constexpr std::string_view end =
        R"(<ul>
<li><a href="https://www.nvidia.com/drivers">nVidia</a></li>
<li><a href="https://www.amd.com/support">ATI</a></li>
<li><a href="https://www.intel.com/support">Intel</a></li>
<li><a href="https://duckduckgo.com/?q=linux+graphics+card+vulkan+drivers">Graphic card drivers</a></li>
<li><a href="https://www.vulkan.org">Vulkan</a></li>
</ul>
</body>
</html>
)";
    const std::string name = "<i>" + std::string(adapter) + "</i></p>\n";
    return std::string(start) + "<p>Your Computer Graphic Card : " + name +
           "<p>Votre Carte Graphique pr&eacute;sente sur votre ordinateur: " + name +
           std::string(end);
}
