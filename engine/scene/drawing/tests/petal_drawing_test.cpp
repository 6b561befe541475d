#include "engine/scene/drawing/petal_drawing.h"

#include "engine/render/tests/device_test.h"

// Blades of grass stand on their place, and hang from it in water. Both ways to draw them agree.
TEST_F(DeviceTest, GrassStandsAlsoInMirrors) {
    MakeTexture(1, {255, 255, 255, 255});
    device.projectionDistance = 32;
    SetProjectionForSize(device, 64, 64);
    SetViewMatrix(device, Mat4());
    PetalSystem system = {.capacity = 1};
    EmitPetal(
        system,
        {.kind = PetalKind::Impostor, .position = {0, -1, 4}, .colour = {1, 1, 1}, .texture = 1});
    const PetalCards cards = MakePetalCards(device, system);
    std::shared_ptr<VertexBuffer> effect;
    for (const bool isMirrored : {false, true}) {
        for (const bool asCards : {false, true}) {
            SCOPED_TRACE(isMirrored);
            SCOPED_TRACE(asCards);
            Mat4 reflection;
            Mat4Scale(reflection, 1, isMirrored ? -1.0f : 1.0f, 1);
            SetReflectionMatrix(device, reflection);
            ClearTargetBlack(device);
            if (asCards) {
                DrawPetalCards(device, effect, system, cards);
            } else {
                DrawPetalQuads(device, system, {});
            }
            EXPECT_EQ(At(32, 20)[0], isMirrored ? 0 : 255);
            EXPECT_EQ(At(32, 27)[0], 0);
            EXPECT_EQ(At(32, 37)[0], 0);
            EXPECT_EQ(At(32, 43)[0], isMirrored ? 255 : 0);
        }
    }
}
