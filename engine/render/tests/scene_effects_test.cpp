#include "engine/render/scene_effects.h"

#include "engine/render/tests/device_test.h"

namespace {

class SceneEffectDrawing : public DeviceTest {
protected:
    std::shared_ptr<VertexBuffer> Effect(std::string_view name) {
        return MakeEffect(SceneEffectSource(device.options.programFolder, name));
    }
};

} // namespace

TEST_F(SceneEffectDrawing, AllCompile) {
    std::array<int, 4> counts{}; // that each shading method needs
    for (const SceneEffect& effect : SceneEffects()) {
        SCOPED_TRACE(effect.name);
        for (int method = effect.shadingMethod; method < 4; method++) {
            counts[method]++;
        }
        const auto buffer = Effect(effect.name);
        ASSERT_NE(buffer->effect, nullptr);
        for (const SceneEffectTexture& texture : SceneEffectTextures(effect.name, false)) {
            SetEffectTextureName(*buffer, texture.name, texture.slot);
        }
    }
    EXPECT_EQ(counts, (std::array{44, 56, 94, 128}));
}
