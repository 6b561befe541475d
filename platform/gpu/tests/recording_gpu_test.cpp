#include "platform/gpu/recording_gpu.h"

#include <gtest/gtest.h>

TEST(RecordingGpu, NotesWhatEngineCodeDoes) {
    RecordingGpuDevice recording;
    GpuDevice& gpu = recording;
    const auto target = gpu.CreateTarget(4, 4);
    const auto texture = gpu.CreateTexture(4, 2, 2);
    const std::vector<uint8_t> pixels = {1, 2, 3, 4, 5, 6, 7, 8};
    EXPECT_TRUE(gpu.UpdateTexture(*texture, 0, {1, 1, 2, 1}, pixels));
    EXPECT_FALSE(gpu.UpdateTexture(*texture, 0, {3, 1, 2, 1}, pixels));
    gpu.Clear(*target, {.depth = 0.5f});
    for (const GpuCull cull : {GpuCull::Back, GpuCull::Front}) {
        GpuPipelineState state;
        state.cull = cull;
        GpuDraw draw;
        draw.pipeline = gpu.FindPipeline(state);
        draw.pixel.constants = gpu.PushData(std::as_bytes(std::span(pixels)));
        draw.count = 3;
        gpu.Draw(draw);
    }
    recording.status = GpuStatus::DeviceLost;
    EXPECT_EQ(gpu.EndFrame(), GpuStatus::DeviceLost);

    ASSERT_EQ(recording.calls.size(), 5);
    EXPECT_EQ(recording.calls[0].area, (GpuRect{1, 1, 2, 1}));
    EXPECT_EQ(recording.calls[1].clear.depth, 0.5f);
    EXPECT_FALSE(recording.calls[1].clear.color);
    EXPECT_EQ(RecordedState(recording.calls[2].draw).cull, GpuCull::Back);
    EXPECT_EQ(RecordedState(recording.calls[3].draw).cull, GpuCull::Front);
    EXPECT_EQ(RecordedBytes(recording.calls[3].draw.pixel.constants)[7], std::byte{8});
    EXPECT_EQ(recording.calls[4].kind, GpuCallKind::EndFrame);

    std::vector<uint8_t> all(4 * 8);
    std::copy(pixels.begin(), pixels.end(), all.begin() + 4 * 5);
    EXPECT_EQ(gpu.ReadTexture(*texture), all);
}
