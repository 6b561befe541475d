#include "engine/render/tests/device_test.h"

namespace {

constexpr int coloredFlags = bufferPosition | bufferColor | bufferMap;
const Pixel noPixel{0, 0, 0, 0};

class Drawing : public DeviceTest {
protected:
    void SetUp() override {
        DeviceTest::SetUp();
        SetRenderState(device, renderCull, cullNone);
    }
};

} // namespace

// The device's own effect for coloured geometry without texture: positions in clip space.
TEST_F(Drawing, BufferWithoutEffectIsDrawn) {
    const auto buffer = MakeRectangle(device, bufferPosition | bufferColor, -1, 1, 0, 0, 0.5f);
    Draw(device, *buffer);
    EXPECT_EQ(At(0, 0), (Pixel{255, 255, 255, 255}));
    EXPECT_EQ(At(31, 31), (Pixel{255, 255, 255, 255}));
    EXPECT_EQ(At(32, 31), noPixel);
    EXPECT_EQ(At(31, 32), noPixel);
}
