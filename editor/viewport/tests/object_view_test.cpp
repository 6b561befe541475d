#include "editor/viewport/object_view.h"

#include <gtest/gtest.h>

#include "platform/files/program_folders.h"

namespace {

constexpr int width = 200, height = 160;

class ObjectViews : public ::testing::Test {
protected:
    void SetUp() override {
        device.options = {.programFolder = FindProgramFolders().program,
                          .cacheFolder = cache.Path(),
                          .gpu = {.validation = true, .softwareDriver = true},
                          .onMessage = [this](std::string_view text) { messages += text; }};
        ASSERT_TRUE(CreateOrResizeDevice(device, width, height)) << device.error;
        std::string error;
        drawing = PrepareObjectDrawing(device, MakeSampleObject(), MakeSampleTexture(), error);
        ASSERT_TRUE(drawing) << error;
    }
    void TearDown() override { EXPECT_EQ(messages, ""); }

    ImageBuffer Look(const ObjectView& view) {
        ImageBuffer picture;
        BeginFrame(device);
        const float nearPlane = device.nearPlane;
        DrawObjectView(device, *drawing, view);
        EXPECT_EQ(device.nearPlane, nearPlane) << "projects in other tabs are shown with it";
        EXPECT_TRUE(ReadBackBuffer(device, picture));
        PresentFrame(device);
        return picture;
    }

    const TemporaryFolder cache{testing::TempDir()};
    std::string messages;
    RenderDevice device;
    std::unique_ptr<ObjectDrawing> drawing;
};

const uint8_t* PixelAt(const ImageBuffer& picture, int x, int y) {
    return &picture.pixels[(y * picture.width + x) * 4];
}

// How much more blue than red there is, where it is most: on the ring's blue squares.
int Bluest(const ImageBuffer& picture) {
    int most = 0;
    for (size_t i = 0; i < picture.pixels.size(); i += 4) {
        most = std::max(most, picture.pixels[i + 2] - picture.pixels[i]);
    }
    return most;
}

} // namespace

// The ring's upper side is lit; from below it is seen in its own shadow, before the background.
TEST_F(ObjectViews, SampleObjectStandsUprightAndLit) {
    const ImageBuffer above = Look({.pitchDegrees = 60});
    const ImageBuffer below = Look({.pitchDegrees = -89});
    EXPECT_NEAR(PixelAt(below, 2, 2)[2], 0.17 * 255, 1);
    EXPECT_LT(Bluest(below), 0.5 * (190 - 72));
    EXPECT_GT(Bluest(above), 0.8 * (190 - 72));

    // The same view gives the same pixels, whatever was drawn between.
    Look({.wireframe = true});
    EXPECT_EQ(Look({.pitchDegrees = 60}).pixels, above.pixels);
}

// Seen from straight above, the light comes from the lower left.
TEST_F(ObjectViews, ShadowFallsOnTheGround) {
    const ImageBuffer picture = Look({.yawDegrees = 0, .pitchDegrees = 89});
    EXPECT_GT(PixelAt(picture, 100 - 36, 80 + 45)[0], 90);
    EXPECT_LT(PixelAt(picture, 100 + 36, 80 - 45)[0], 70);
}
