#include "platform/gpu/picture_levels.h"

#include "platform/gpu/tests/gpu_test.h"

namespace {

class PictureLevels : public GpuTest {};

} // namespace

INSTANTIATE_TEST_SUITE_P(Gpu, PictureLevels, ::testing::Bool(), BackEndName);

// Twice, as targets change.
TEST_P(PictureLevels, AreThoseOfThePicture) {
    const auto target = gpu->CreateTarget(4, 4);
    for (const float right : {0.0f, 1.0f}) { // the white half's right edge
        gpu->Clear(*target, {.color = {{0, 0, 0, 1}}, .depth = 1});
        gpu->Draw(PlainDraw(*target, PlainState(), Rectangle(right - 1, 1, right, -1, 0.5f)));
        const std::shared_ptr<const GpuTexture> texture = WithAllLevels(*gpu, target->color);
        ASSERT_EQ(texture->levels, 3);
        const int white = right == 0 ? 0 : 1;
        const std::vector<uint8_t> half = gpu->ReadTexture(*texture, 1).value();
        EXPECT_EQ(half[4 * white], 255);
        EXPECT_EQ(half[4 * (1 - white)], 0);
        EXPECT_NEAR(gpu->ReadTexture(*texture, 2).value()[0], 127, 1);
    }
    EXPECT_EQ(WithAllLevels(*gpu, target->color), WithAllLevels(*gpu, target->color));
}
