#include <sys/resource.h>
#include <unistd.h>

#include <algorithm>
#include <fstream>

#include "platform/gpu/tests/gpu_test.h"

namespace {

constexpr std::array<uint8_t, 4> red{255, 0, 0, 255};
constexpr std::array<uint8_t, 4> green{0, 255, 0, 255};
constexpr std::array<uint8_t, 4> blue{0, 0, 255, 255};

class Transfers : public GpuTest {
protected:
    // Draws the texture over the whole target, texel by texel.
    void Paint(GpuTarget& target, const GpuTexture* texture) {
        GpuPipelineState state = PlainState();
        state.pixelShader = texturedPixel.get();
        GpuDraw draw = PlainDraw(target, state, Rectangle(-1, 1, 1, -1));
        draw.pixel.textures[0] = texture;
        draw.pixel.sampler.filter = GpuFilter::Nearest;
        gpu->Draw(draw);
    }
};

// While it lives, the program gets only so much more memory.
class MemoryLimit {
public:
    explicit MemoryLimit(uint64_t megabytes) {
        EXPECT_EQ(getrlimit(RLIMIT_AS, &usual), 0);
        uint64_t pages = 0;
        std::ifstream("/proc/self/statm") >> pages;
        rlimit tight = usual;
        tight.rlim_cur = pages * getpagesize() + (megabytes << 20);
        EXPECT_EQ(setrlimit(RLIMIT_AS, &tight), 0);
    }
    ~MemoryLimit() { EXPECT_EQ(setrlimit(RLIMIT_AS, &usual), 0); }
    MemoryLimit(const MemoryLimit&) = delete;
    MemoryLimit& operator=(const MemoryLimit&) = delete;

private:
    rlimit usual = {};
};

} // namespace

INSTANTIATE_TEST_SUITE_P(Gpu, Transfers, ::testing::Bool(), BackEndName);

TEST_P(Transfers, PartsOfLevelsChangeAlone) {
    const auto texture = gpu->CreateTexture(8, 4, 3);
    ASSERT_NE(texture, nullptr);
    EXPECT_TRUE(gpu->UpdateTexture(*texture, 0, {0, 0, 8, 4}, FilledPixels(32, red)));
    EXPECT_TRUE(gpu->UpdateTexture(*texture, 1, {0, 0, 4, 2}, FilledPixels(8, green)));
    EXPECT_TRUE(gpu->UpdateTexture(*texture, 1, {1, 1, 2, 1}, FilledPixels(2, blue)));

    EXPECT_EQ(*gpu->ReadTexture(*texture, 0), FilledPixels(32, red));
    std::vector<uint8_t> expected = FilledPixels(8, green);
    std::copy_n(blue.begin(), 4, expected.begin() + 4 * 5);
    std::copy_n(blue.begin(), 4, expected.begin() + 4 * 6);
    EXPECT_EQ(*gpu->ReadTexture(*texture, 1), expected);
    EXPECT_EQ(*gpu->ReadTexture(*texture, 2), FilledPixels(2, {0, 0, 0, 0}));

    // At half size draws see the second level.
    const auto target = gpu->CreateTarget(4, 2);
    Paint(*target, texture.get());
    EXPECT_EQ(*gpu->ReadTexture(*target->color), expected);
}

TEST_P(Transfers, WhatDoesNotFitIsRefused) {
    const auto texture = gpu->CreateTexture(8, 4, 2);
    for (const GpuRect& area : {GpuRect{-1, 0, 1, 1}, GpuRect{0, 0, 9, 1}, GpuRect{8, 0, 1, 1},
                                GpuRect{1, 4, 1, 1}, GpuRect{2147483647, 0, 1, 1}}) {
        EXPECT_FALSE(
            gpu->UpdateTexture(*texture, 0, area, FilledPixels(area.width * area.height, red)));
    }
    EXPECT_FALSE(gpu->UpdateTexture(*texture, 0, {0, 0, 2, 2}, FilledPixels(3, red)));
    EXPECT_FALSE(gpu->UpdateTexture(*texture, 2, {0, 0, 1, 1}, FilledPixels(1, red)));
    EXPECT_FALSE(gpu->ReadTexture(*texture, 2));
    EXPECT_EQ(gpu->CreateTexture(0, 1), nullptr);
    EXPECT_EQ(gpu->CreateTexture(gpu->maxTextureSize + 1, 1), nullptr);
    EXPECT_EQ(gpu->CreateTexture(8, 4, 5), nullptr);
    EXPECT_EQ(gpu->CreateTarget(4, -4), nullptr);

    const auto buffer = gpu->CreateBuffer(std::array<std::byte, 8>{});
    EXPECT_FALSE(gpu->UpdateBuffer(*buffer, 4, std::array<std::byte, 5>{}));
    EXPECT_FALSE(gpu->UpdateBuffer(*buffer, 9, {}));
}

// Each draw sees the texture and the vertices as they were when it was recorded.
TEST_P(Transfers, UpdatesBetweenDrawsOfOneFrame) {
    const auto texture = gpu->CreateTexture(1, 1);
    const std::vector<TestVertex> whole = Rectangle(-1, 1, 1, -1, 0, blue);
    const std::vector<TestVertex> left = Rectangle(-1, 1, 0, -1, 0, red);
    const auto buffer = gpu->CreateBuffer(std::as_bytes(std::span(whole)));
    std::array<std::unique_ptr<GpuTarget>, 4> targets;
    for (auto& target : targets) {
        target = gpu->CreateTarget(2, 1);
    }
    EXPECT_TRUE(gpu->UpdateTexture(*texture, 0, {0, 0, 1, 1}, red));
    Paint(*targets[0], texture.get());
    EXPECT_TRUE(gpu->UpdateTexture(*texture, 0, {0, 0, 1, 1}, green));
    Paint(*targets[1], texture.get());
    GpuDraw draw = PlainDraw(*targets[2], PlainState(), whole);
    draw.vertices[0] = {buffer.get()};
    gpu->Draw(draw);
    EXPECT_TRUE(gpu->UpdateBuffer(*buffer, 0, std::as_bytes(std::span(left))));
    draw.target = targets[3].get();
    gpu->Draw(draw);
    EXPECT_EQ(gpu->EndFrame(), GpuStatus::Ok);

    EXPECT_EQ(*gpu->ReadTexture(*targets[0]->color), FilledPixels(2, red));
    EXPECT_EQ(*gpu->ReadTexture(*targets[1]->color), FilledPixels(2, green));
    EXPECT_EQ(*gpu->ReadTexture(*targets[2]->color), FilledPixels(2, blue));
    EXPECT_EQ(At(*targets[3]->color, 0, 0), (Pixel{255, 0, 0, 255}));
    EXPECT_EQ(At(*targets[3]->color, 1, 0), (Pixel{0, 0, 0, 0}));
}

// Objects go while the GPU still has to draw with them, and new ones take their memory.
TEST_P(Transfers, ObjectsGoAtAnyTime) {
    const auto target = gpu->CreateTarget(4, 4);
    for (int i = 0; i < 20; i++) {
        const std::array<uint8_t, 4> color{static_cast<uint8_t>(i), 1, 2, 255};
        auto texture = gpu->CreateTexture(4, 4);
        EXPECT_TRUE(gpu->UpdateTexture(*texture, 0, {0, 0, 4, 4}, FilledPixels(16, color)));
        auto between = gpu->CreateTarget(4, 4);
        Paint(*between, texture.get());
        texture.reset();
        Paint(*target, between->color.get());
        between.reset();
        if (i % 3 == 0) {
            EXPECT_EQ(*gpu->ReadTexture(*target->color), FilledPixels(16, color));
        }
        EXPECT_EQ(gpu->EndFrame(), GpuStatus::Ok);
    }
    // Some outlive their device.
    const auto texture = gpu->CreateTexture(4, 4);
    const auto swapped = gpu->CreateBuffer({});
    gpu.reset();
}

TEST_P(Transfers, MuchDataInOneFrame) {
    constexpr int side = 2048; // 16 MiB each
    std::vector<std::unique_ptr<GpuTexture>> textures;
    for (int i = 0; i < 10; i++) {
        textures.push_back(gpu->CreateTexture(side, side));
        const std::array<uint8_t, 4> color{static_cast<uint8_t>(i), 0, 0, 255};
        EXPECT_TRUE(gpu->UpdateTexture(*textures[i], 0, {0, 0, side, side},
                                       FilledPixels(side * side, color)));
    }
    for (int i = 0; i < 10; i++) {
        EXPECT_EQ(At(*textures[i], side - 1, side - 1), (Pixel{i, 0, 0, 255}));
    }
}

// As while many changes of textures are done again at once.
TEST_P(Transfers, ObjectsThatGoMakeRoomInTheSameFrame) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "The sanitizer needs more memory";
#endif
    constexpr int side = 2048; // 16 MiB each
    const std::vector<uint8_t> pixels = FilledPixels(side * side, green);
    const auto target = gpu->CreateTarget(4, 4);
    {
        const MemoryLimit limit(800);
        for (int i = 0; i < 100; i++) {
            const auto texture = gpu->CreateTexture(side, side);
            ASSERT_NE(texture, nullptr) << i;
            ASSERT_TRUE(gpu->UpdateTexture(*texture, 0, {0, 0, side, side}, pixels)) << i;
            Paint(*target, texture.get());
        }
    }
    EXPECT_EQ(*gpu->ReadTexture(*target->color), FilledPixels(16, green));
    EXPECT_EQ(gpu->EndFrame(), GpuStatus::Ok);
}

// The largest texture doesn't fit. The frame says so, and the device goes on.
TEST_P(Transfers, OutOfMemoryIsReported) {
#if defined(__SANITIZE_ADDRESS__) || defined(__SANITIZE_THREAD__)
    GTEST_SKIP() << "The sanitizer ends the program when memory runs out";
#endif
    {
        const MemoryLimit limit(300);
        EXPECT_EQ(gpu->CreateTexture(gpu->maxTextureSize, gpu->maxTextureSize), nullptr);
        EXPECT_EQ(gpu->CreateTarget(gpu->maxTextureSize, gpu->maxTextureSize), nullptr);
        EXPECT_EQ(gpu->EndFrame(), GpuStatus::OutOfMemory);
    }

    const auto target = gpu->CreateTarget(4, 4);
    gpu->Clear(*target, {.color = {{1, 0, 0, 1}}});
    EXPECT_EQ(*gpu->ReadTexture(*target->color), FilledPixels(16, red));
    EXPECT_EQ(gpu->EndFrame(), GpuStatus::Ok);
}
