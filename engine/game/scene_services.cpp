#include "engine/game/scene_services.h"

#include "engine/render/render_device.h"
#include "engine/scene/scene_textures.h"
#include "engine/scene/secondary_scene.h"
#include "engine/scene/texture_loading.h"
#include "engine/session/game_host.h"
#include "engine/session/session.h"

namespace {

bool TakeLoadedTextures(SceneRecord& scene) {
    const bool isLoading = LoadDeferredTextures(scene);
    if (isLoading && scene.textureLoading == nullptr) {
        ReleaseLoadData(scene);
    }
    return isLoading;
}

} // namespace

bool PollSceneLoading(Session& session) {
    bool isLoading = TakeLoadedTextures(*session.scenes->mainScene);
    RenderDevice& device = *session.host->device;
    for (const auto& secondary : session.scenes->secondaryScenes) {
        if (secondary == nullptr || secondary->scene == nullptr || secondary->fromText ||
            secondary->sharedTextures || secondary->scene->textureLoading == nullptr ||
            secondary->textureTable == nullptr) {
            continue;
        }
        Flush2DBatch(device);
        const std::shared_ptr<TextureManager> textures = device.textures;
        SetTextureTable(device, secondary->textureTable);
        isLoading |= TakeLoadedTextures(*secondary->scene);
        SetTextureTable(device, textures);
    }
    return isLoading;
}
