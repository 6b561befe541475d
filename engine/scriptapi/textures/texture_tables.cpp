#include "engine/scriptapi/textures/texture_tables.h"

#include "engine/session/game_host.h"

TextureSceneScope::TextureSceneScope(const ScriptCall& call, const SceneRecord& scene)
    : device(DeviceOf(call)), textures(device.textures), lightmaps(device.lightmaps) {
    UseSceneTables(*call.session, scene);
}

TextureSceneScope::~TextureSceneScope() {
    if (device.textures != textures) {
        Flush2DBatch(device);
        SetTextureTable(device, textures);
    }
    if (device.lightmaps != lightmaps) {
        SetLightmapTable(device, lightmaps);
    }
}

void ShowOnStage(RenderDevice& device, int stage, int texture) {
    if (stage == 0) {
        SetCurrentTexture(device, texture);
    } else if (stage == 1) {
        SetCurrentTexture2(device, texture);
    } else {
        SetTextureStage(device, stage, texture);
    }
}
