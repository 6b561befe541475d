#include "engine/render/effect_set.h"

#include <algorithm>

#include "engine/render/scene_effects.h"
#include "engine/render/tests/device_test.h"

namespace {

class EffectSets : public DeviceTest {
protected:
    // Buffers that have an effect.
    static int CountBuilt(const EffectSet& set) {
        return static_cast<int>(std::ranges::count_if(set.effects, [](const auto& effect) {
            return effect != nullptr && effect->effect != nullptr;
        }));
    }

    static std::array<float, 3> Vector(VertexBuffer& effect, std::string_view name) {
        const EffectParameterHandle* parameter = FindEffectParameter(*effect.effect, name);
        const EffectStageValues& stage =
            parameter->inPixelShader ? effect.effect->pixel : effect.effect->vertex;
        const float* values = stage.constants.data() + parameter->place;
        return {values[0], values[1], values[2]};
    }
};

} // namespace

// Each shading method adds its effects to those that are there.
TEST_F(EffectSets, GrowWithTheShadingMethod) {
    EffectSet set;
    CreateEffectSet(device, set, {});
    EXPECT_EQ(CountBuilt(set), 44);
    const auto flat = SceneEffectOf(set, "EFFECT_SCRIPT_FLAT");
    EXPECT_EQ(flat->effectId, 121);
    EXPECT_EQ(set.active.bumpwo, SceneEffectOf(set, "EFFECT_SCRIPT_BUMPWO_BASIC"));
    EXPECT_EQ(set.active.waterOne, nullptr);

    CreateEffectSet(device, set, {.shadingMethod = 3, .lightMultiplier = {1, 2, 3}});
    EXPECT_EQ(CountBuilt(set), 128);
    EXPECT_EQ(SceneEffectOf(set, "EFFECT_SCRIPT_FLAT"), flat);
    EXPECT_EQ(set.active.waterOne, SceneEffectOf(set, "EFFECT_SCRIPT_WATER_ONE_BASIC"));

    const auto soft = SceneEffectOf(set, "EFFECT_SCRIPT_BUMPWO_FOURTY_SOFT");
    const auto spot = SceneEffectOf(set, "EFFECT_SCRIPT_BUMPWO_SPOTM");
    EXPECT_EQ(Vector(*soft, "MULTI"), (std::array{1.0f, 2.0f, 3.0f}));
    EXPECT_EQ(Vector(*soft, "FALLOFF")[0], 0.042f);
    EXPECT_EQ(Vector(*spot, "Radius"), (std::array{0.5f, -0.5f, 0.0f}));
    SetEffectSetFrameParameters(set, {.shadingMethod = 2, .lightMultiplier = {4, 5, 6}});
    EXPECT_EQ(Vector(*soft, "MULTI")[0], 1);
    EXPECT_EQ(Vector(*spot, "MULTI")[0], 4);

    for (const bool bumpStage : {true, false}) {
        BindEffectSetTextures(set, bumpStage);
        EXPECT_EQ(soft->textureNames[14], bumpStage ? "Bump" : "");
        EXPECT_EQ(soft->textureNames[5], bumpStage ? "" : "Bump");
        EXPECT_EQ(soft->textureNames[9], "Shd4");
        EXPECT_NE(soft->textureParams[1], nullptr);
    }
}

// Scripts replace effects and go; the built-in ones are never lost.
TEST_F(EffectSets, ReplacedEffectsComeBack) {
    constexpr int flatId = 121;
    EffectSet set, other;
    EXPECT_FALSE(ReplaceSceneEffect(set, flatId, nullptr)); // not built yet
    CreateEffectSet(device, set, {});
    const auto flat = SceneEffectOf(set, "EFFECT_SCRIPT_FLAT");
    auto shader = std::make_shared<VertexBuffer>();
    EXPECT_FALSE(ReplaceSceneEffect(set, -1, shader));
    EXPECT_FALSE(ReplaceSceneEffect(set, 123, shader));
    ASSERT_TRUE(ReplaceSceneEffect(set, flatId, shader));
    CreateEffectSet(device, set, {}); // the game chose its shading method anew
    EXPECT_EQ(SceneEffectOf(set, "EFFECT_SCRIPT_FLAT"), shader);
    ASSERT_TRUE(RestoreSceneEffect(set, flatId));
    EXPECT_EQ(SceneEffectOf(set, "EFFECT_SCRIPT_FLAT"), flat);
    ASSERT_TRUE(ReplaceSceneEffect(set, flatId, shader));
    RestoreBuiltInEffects(set);
    EXPECT_EQ(SceneEffectOf(set, "EFFECT_SCRIPT_FLAT"), flat);

    // Another scene draws with the same effects, also when the first one has gone.
    ShareEffectSet(set, other);
    const auto ambient = SceneEffectOf(set, "EFFECT_SCRIPT_AMBIENT");
    ASSERT_TRUE(ReplaceSceneEffect(set, flatId, shader));
    FreeEffectSet(device, set);
    EXPECT_EQ(SceneEffectOf(set, "EFFECT_SCRIPT_AMBIENT"), nullptr);
    EXPECT_EQ(set.active.bumpwo, nullptr);
    EXPECT_NE(set.pointLightWarp, nullptr);
    EXPECT_EQ(SceneEffectOf(other, "EFFECT_SCRIPT_AMBIENT"), ambient);
    EXPECT_NE(other.active.bumpwo->effect, nullptr);
    EXPECT_EQ(SceneEffectOf(other, "EFFECT_SCRIPT_FLAT"), nullptr); // this one was not shared
    EXPECT_EQ(shader.use_count(), 1);
}

TEST_F(EffectSets, MissingEffectsAreNamed) {
    device.options.programFolder = "nowhere";
    EffectSet set;
    CreateEffectSet(device, set, {});
    EXPECT_EQ(CountBuilt(set), 0);
    EXPECT_NE(messages.find("EFFECT_SCRIPT_FLAT_MORPH can't be used"), std::string::npos);
    messages.clear();
}
