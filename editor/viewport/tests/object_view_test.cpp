#include "editor/viewport/object_view.h"

#include <gtest/gtest.h>

namespace {

struct Colour {
    int r, g, b;
};

Colour PixelAt(const std::vector<uint8_t>& pixels, int width, int x, int y) {
    const uint8_t* pixel = &pixels[(y * width + x) * 4];
    return {pixel[0], pixel[1], pixel[2]};
}

} // namespace

// The ring seen from above on the left: background around it and through its hole, and its lit
// upper side brighter than its lower one.
TEST(ObjectView, SampleObjectStandsUprightAndLit) {
    std::vector<std::string> messages;
    std::string error;
    const auto gpu =
        CreateGpuDevice({.validation = true,
                         .softwareDriver = true,
                         .onMessage = [&](std::string_view text) { messages.emplace_back(text); }},
                        error);
    ASSERT_TRUE(gpu) << error;
    const auto drawing =
        PrepareObjectDrawing(*gpu, MakeSampleObject(), MakeSampleTexture(), {}, error);
    ASSERT_TRUE(drawing) << error;
    constexpr int width = 200, height = 160;
    const auto target = gpu->CreateTarget(width, height);

    const auto draw = [&](float pitch) {
        ObjectView view;
        view.pitchDegrees = pitch;
        DrawObjectView(*gpu, *target, *drawing, view);
        return *gpu->ReadTexture(*target->color);
    };
    const std::vector<uint8_t> above = draw(60);
    const std::vector<uint8_t> below = draw(-60);
    const Colour background = PixelAt(above, width, 2, 2);
    EXPECT_NEAR(background.b, 0.17 * 255, 1);
    EXPECT_EQ(PixelAt(above, width, width / 2, height / 2).b, background.b);

    // Light above the background's: only the object has some.
    int64_t lightAbove = 0, lightBelow = 0;
    for (size_t i = 0; i < above.size(); i += 4) {
        lightAbove += std::max(0, above[i] - background.r);
        lightBelow += std::max(0, below[i] - background.r);
    }
    EXPECT_GT(lightAbove, lightBelow * 3 / 2);

    // The same view gives the same pixels, whatever was drawn between.
    EXPECT_EQ(draw(60), above);
    EXPECT_EQ(messages, std::vector<std::string>());
}
