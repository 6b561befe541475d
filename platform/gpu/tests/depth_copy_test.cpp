#include "platform/gpu/depth_copy.h"

#include "platform/gpu/tests/gpu_test.h"

namespace {

class DepthCopies : public GpuTest {
protected:
    // 'n' where the target's depth was near at a pixel, row by row.
    std::string NearPixels(GpuTarget& target) {
        GpuPipelineState state = PlainState();
        state.depthTest = true;
        gpu->Clear(target, {.color = {{0, 0, 0, 1}}});
        gpu->Draw(PlainDraw(target, state, Rectangle(-1, 1, 1, -1, 0.5f)));
        std::string rows;
        for (int y = 0; y < target.color->height; y++) {
            for (int x = 0; x < target.color->width; x++) {
                rows += At(*target.color, x, y)[0] == 0 ? 'n' : '.';
            }
            rows += ' ';
        }
        return rows;
    }
};

} // namespace

INSTANTIATE_TEST_SUITE_P(Gpu, DepthCopies, ::testing::Bool(), BackEndName);

// Only the upper left quarter of the source is near.
TEST_P(DepthCopies, PartsKeepTheirShape) {
    const auto source = gpu->CreateTarget(4, 4);
    GpuPipelineState state = PlainState();
    state.depthTest = state.depthWrite = true;
    gpu->Draw(PlainDraw(*source, state, Rectangle(-1, 1, 0, 0, 0.1f)));

    const GpuCorners whole = {0, 0, 4, 4};
    struct Case {
        DepthCopy copy;
        std::string near;
    };
    for (const Case& c : {Case{{whole, whole}, "nn.. nn.. .... .... "},
                          {{{0, 0, 2, 2}, {2, 1, 4, 3}}, ".... ..nn ..nn .... "},
                          {{whole, {4, 4, 0, 0}}, ".... .... ..nn ..nn "}, // turned by half
                          {{{1, 1, 3, 3}, whole}, "nn.. nn.. .... .... "}, // twice as large
                          {{whole, {-1, -1, 3, 3}}, "n... .... .... .... "},
                          {{{-2, 0, 2, 4}, whole}, "..nn ..nn .... .... "},
                          {{{5, 5, 9, 9}, whole}, ".... .... .... .... "},
                          {{{2, 0, 2, 4}, whole}, ".... .... .... .... "}}) {
        const auto target = gpu->CreateTarget(4, 4);
        EXPECT_TRUE(CopyDepth(*gpu, *source, *target, c.copy));
        EXPECT_EQ(NearPixels(*target), c.near);
    }
    EXPECT_FALSE(CopyDepth(*gpu, *source, *source, {whole, whole}));
}
