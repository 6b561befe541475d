#include "engine/render/point_light_warp.h"

#include "engine/render/tests/device_test.h"

namespace {

class PointLightWarps : public DeviceTest {};

constexpr std::array<uint8_t, 4> colors[] = {
    {255, 0, 0, 255}, {0, 255, 0, 255}, {0, 0, 255, 255}, {255, 255, 0, 255}};

} // namespace

// Each view has a colour of its own. The second one looks along +x, where the picture begins and
// ends.
TEST_F(PointLightWarps, ViewsFillThePicture) {
    const auto warp = CreatePointLightWarp(device);
    ASSERT_NE(warp, nullptr);
    VertexBuffer* effect = warp->effect.get();
    SetEffectConstant(effect, "MAP", {1, 1, 0});
    SetEffectConstant(effect, "MAPBASE", {});
    SetEffectConstant(effect, "SCALE", {64, 64, 0});
    SetEffectConstant(effect, "DECAL", {-32, -32, 0});
    SetEffectMatrix(effect, "PROJ", device.batch2D.projection2D);
    for (int view = 0; view < 4; view++) {
        MakeTexture(view, colors[view]);
        SetEffectTexture(effect, "Tex", view);
        Draw(device, *warp->patches[view], effect);
    }
    struct Case {
        int x, y;
        int view;
    };
    // Longitudes 120, 0, 240 degrees; the last view looks down.
    for (const Case& c : {Case{21, 25, 0}, Case{0, 25, 1}, Case{63, 25, 1}, Case{42, 25, 2},
                          Case{5, 58, 3}, Case{30, 58, 3}, Case{58, 58, 3}}) {
        const auto& [r, g, b, a] = colors[c.view];
        EXPECT_EQ(At(c.x, c.y), (Pixel{r, g, b, a})) << c.x << ' ' << c.y;
    }
}
