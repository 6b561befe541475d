#include "editor/projects/editor_start.h"

#include <algorithm>

#include "editor/projects/scene_tabs.h"
#include "editor/state/editor_program.h"
#include "editor/viewport/editor_buffers.h"
#include "editor/viewport/editor_fonts.h"
#include "editor/viewport/highlight_effects.h"
#include "engine/mesh/object_swap.h"
#include "engine/render/builtin_textures.h"
#include "engine/scene/scene_project.h"
#include "engine/scene/scene_settings.h"
#include "engine/scene/secondary_scene.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"
#include "platform/system/machine.h"
#include "platform/system/programs.h"
#include "platform/ui/application.h"

namespace {

constexpr int mainTarget = 50044;
constexpr int lastTarget = 50058;

// Scripts draw into these, so their sizes are part of what games rely on.
void SetTargetSizes(RenderDevice& device, int width) {
    struct Targets {
        int first, last;
        int size;
    };
    for (const Targets& targets :
         {Targets{50038, 50038, 128}, Targets{50039, 50039, 256}, Targets{50040, 50040, 128},
          Targets{50041, mainTarget, 1024}, Targets{50045, 50045, width > 2048 ? 1024 : 512},
          Targets{50046, 50046, 2048}, Targets{50047, 50050, 1024}, Targets{50051, 50054, 512},
          Targets{50055, lastTarget, 128}}) {
        for (int id = targets.first; id <= targets.last; id++) {
            SetRenderTargetSize(device, id, targets.size);
        }
    }
    SetRenderState(device, renderTargetSetup, lastTarget);
}

void SetStartStates(RenderDevice& device) {
    constexpr int oneFrameAtATime = 0x51;
    constexpr int fromTheBuffer = 0x45; // environment maps take their textures
    SetRenderState(device, renderBumpOffset, normalMapOffset);
    SetRenderState(device, renderDisplaceOffset, displaceMapOffset);
    SetRenderState(device, renderHorizonOffset, horizonMapOffset);
    SetRenderState(device, renderPresentInterval, oneFrameAtATime);
    SetRenderState(device, renderShadowVolumes, shadowVolumesCapped);
    SetRenderState(device, renderEnvironmentStages, fromTheBuffer);
}

void EnvironmentPictureThread(EditorProgram& program) {
    auto pictures = std::make_shared<EnvironmentPictures>(MakeEnvironmentPictures());
    RunOnInterfaceThread([&program, pictures] {
        program.environment = std::move(*pictures);
        ShowEnvironment(program.device, program.environment);
    });
}

} // namespace

bool InitEditor(EditorProgram& program, int width, int height) {
    constexpr float widthToSpare = 1.2222222f;
    constexpr float distanceToScreen = 0.4f; // in widths of the view
    constexpr int fullShadowMaps = 2;        // of shadersMethod
    RenderDevice& device = program.device;
    StartEditorFonts(*program.fonts);
    if (program.tabs.tabs.empty()) {
        CreateScene(program);
    }
    CurrentSession(program).scenes->mainScene->shadersMethod.fill(fullShadowMaps);
    InitColourPresets(program);
    device.projectionDistance = distanceToScreen * static_cast<float>(width);
    program.temporaryFiles.emplace(program.folders.cache);
    swapFolder = program.temporaryFiles->Path();
    SetTargetSizes(device, width);
    if (!CreateOrResizeDevice(device, width, height)) {
        return false;
    }
    SetStartStates(device);
    const int largest = GetRenderState(device, cachedMaximumTextureSize);
    const int targetWidth = MainTargetSide(static_cast<float>(width) * widthToSpare);
    const int targetHeight = MainTargetSide(static_cast<float>(height));
    if (!CreateRenderTarget(device, RenderTargetIndex(mainTarget), std::min(targetWidth, largest),
                            std::min(targetHeight, largest))) {
        ReportMessage(device, "The main render target can't be made; a smaller one is used.");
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
    CreateEditorFonts(device, *program.fonts);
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

int MainTargetSide(float needed) {
    constexpr int smallest = 1024, largest = 6144, step = 512;
    int side = smallest;
    while (side < largest && static_cast<float>(side) <= needed) {
        side += step;
    }
    return side;
}
