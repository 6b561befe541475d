#include "engine/game/game_device.h"

#include <algorithm>
#include <utility>

#include "engine/game/run_shares.h"
#include "engine/mesh/lightmap_tiles.h"
#include "engine/render/builtin_textures.h"
#include "engine/scene/scene_settings.h"
#include "engine/scene/scene_textures.h"
#include "engine/scene/secondary_scene.h"
#include "engine/session/game_host.h"

namespace {

constexpr int lastTarget = 50058;
constexpr float widthToSpare = 1.2222222f; // of the main target, by that of the view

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

void CreateMainTarget(RenderDevice& device, int width, int height) {
    const int largest = GetRenderState(device, cachedMaximumTextureSize);
    if (!CreateRenderTarget(device, RenderTargetIndex(mainTarget), std::min(width, largest),
                            std::min(height, largest))) {
        ReportMessage(device, "The main render target can't be made; a smaller one is used.");
    }
}

struct MainTables {
    std::shared_ptr<TextureManager> textures, lightmaps;
};

} // namespace

void ResetProjectionDistance(RenderDevice& device, int width) {
    constexpr float distanceToScreen = 0.4f; // in widths of the view
    device.projectionDistance = distanceToScreen * static_cast<float>(width);
}

bool CreateGameDevice(RenderDevice& device, int width, int height) {
    ResetProjectionDistance(device, width);
    SetTargetSizes(device, width);
    if (!CreateOrResizeDevice(device, width, height)) {
        return false;
    }
    SetStartStates(device);
    CreateMainTarget(device, MainTargetSide(static_cast<float>(width) * widthToSpare),
                     MainTargetSide(static_cast<float>(height)));
    return true;
}

void TakeScreenBack(RenderDevice& device) {
    Flush2DBatch(device);
    SetScreenTarget(device);
    SetRenderState(device, renderTarget, passRender);
    SetRenderState(device, renderStencil, stencilOff);
    SetRenderState(device, renderMultiTextureA, 0);
    SetRenderState(device, renderMultiTextureB, 0);
}

int MainTargetSide(float needed) {
    constexpr int smallest = 1024, largest = 6144, step = 512;
    int side = smallest;
    while (side < largest && static_cast<float>(side) <= needed) {
        side += step;
    }
    return side;
}

void ResizeOffscreenTarget(RenderDevice& device, int width, int height) {
    const int side = MainTargetSide(
        std::max(static_cast<float>(width) * widthToSpare, static_cast<float>(height)));
    const RenderTarget& target = device.renderTargets[RenderTargetIndex(mainTarget)];
    if (target.target == nullptr || target.width != side || target.height != side) {
        CreateMainTarget(device, side, side);
    }
}

void SwapDeviceData(RenderDevice& device, TabDeviceData& data) {
    ShareProgramTextures(*device.textures, *data.textures);
    const std::shared_ptr<TextureManager> textures = device.textures;
    SetTextureTable(device, std::exchange(data.textures, textures));
    const std::shared_ptr<TextureManager> lightmaps = device.lightmaps;
    SetLightmapTable(device, std::exchange(data.lightmaps, lightmaps));
    std::swap(device.lightmapAtlas, data.lightmapAtlas);
    std::swap(device.lights, data.lights);
    std::swap(device.activeLights, data.activeLights);
    std::swap(device.lightCount, data.lightCount);
    std::swap(device.ambientColor, data.ambientColor);
    SetLightmapTileSize(std::exchange(data.lightmapTileSize, lightmapTileSize));
}

void SwapDeviceChoices(RenderDevice& device, DeviceChoices& choices) {
    std::swap(device.projectionDistance, choices.projectionDistance);
    std::swap(device.nearPlane, choices.nearPlane);
    std::swap(device.farPlane, choices.farPlane);
    std::swap(device.autoCloneShaders, choices.autoCloneShaders);
    std::swap(device.selection.bufferRedirect, choices.bufferRedirect);
    choices.screenWidth = device.screenWidth;
    choices.screenHeight = device.screenHeight;
}

void FollowScreenSize(Session& session, int formerWidth, int formerHeight) {
    RenderDevice& device = *session.host->device;
    const ViewSide side = RunShare<DistanceRule>(session).side;
    const int former = side == ViewSide::Width ? formerWidth : formerHeight;
    const int now = side == ViewSide::Width ? device.screenWidth : device.screenHeight;
    if (side != ViewSide::None && former > 0 && now > 0) {
        device.projectionDistance *= static_cast<float>(now) / static_cast<float>(former);
    }
}

void InitEditorDefaults(SceneRecord& scene, RenderDevice& device) {
    constexpr float shadowsLength = 25;
    constexpr int plantShadowsOfSun = 18, lampsOfObjects = 16, noPlantsInLightmaps = 3,
                  prelitTextures = 6;
    for (const int option :
         {plantShadowsOfSun, lampsOfObjects, noPlantsInLightmaps, prelitTextures}) {
        SetSceneOption(scene, option);
    }
    scene.device = &device;
    ConnectSceneTextures(scene);
    scene.shadowVolumeExtent = shadowsLength;
}

void RememberMainTables(Session& session) {
    const RenderDevice& device = *session.host->device;
    RunShare<MainTables>(session) = {device.textures, device.lightmaps};
}

void UseSceneTables(Session& session, const SceneRecord& scene) {
    MainTables tables = RunShare<MainTables>(session);
    for (const auto& secondary : session.scenes->secondaryScenes) {
        if (secondary != nullptr && secondary->scene.get() == &scene) {
            tables = {secondary->textureTable, secondary->lightmapTable};
        }
    }
    RenderDevice& device = *session.host->device;
    if (tables.textures != nullptr && tables.textures != device.textures) {
        Flush2DBatch(device);
        SetTextureTable(device, tables.textures);
    }
    if (tables.lightmaps != nullptr && tables.lightmaps != device.lightmaps) {
        SetLightmapTable(device, tables.lightmaps);
    }
}
