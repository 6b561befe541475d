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

namespace {

struct KeptTexture {
    std::shared_ptr<TextureManager> table;
    int number = 0;
    TextureSlot before;
};

// A run share.
struct KeptTextures {
    ~KeptTextures() {
        for (KeptTexture& kept : textures) {
            if (static_cast<size_t>(kept.number) < kept.table->slots.size()) {
                kept.table->slots[kept.number] = std::move(kept.before);
            }
        }
    }
    std::vector<KeptTexture> textures;
};

} // namespace

void KeepDeviceTexture(const ScriptCall& call, int texture) {
    const std::shared_ptr<TextureManager>& table = DeviceOf(call).textures;
    std::vector<KeptTexture>& kept = RunShare<KeptTextures>(call).textures;
    const auto isKept = [&](const KeptTexture& other) {
        return other.table == table && other.number == texture;
    };
    if (texture < 0 || texture >= textureTableSize || std::ranges::any_of(kept, isKept)) {
        return;
    }
    const TextureSlot* slot = GetTextureSlot(*table, texture);
    kept.push_back({table, texture, slot != nullptr ? *slot : TextureSlot()});
}
