// Filters of textures beside OpenCV, which also works on all cores. Both blur with the same kernel;
// the enlarged pictures are no equals: ours follows edges and sharpens, OpenCV's is cubic.

#include <benchmark/benchmark.h>

#include <algorithm>
#include <cmath>

#include "engine/image/picture_shapes.h"
#include "engine/image/texel_filters.h"
#include "platform/basics/random.h"

#ifdef HAVE_OPENCV
#include <opencv2/imgproc.hpp>
#endif

namespace {

ImageBuffer Picture(int side) {
    ImageBuffer picture;
    if (!CreateImage(picture, side, side)) {
        return picture;
    }
    RandomGenerator random;
    int value = 0;
    for (uint8_t& byte : picture.pixels) {
        value = std::clamp(value + NextRandom(random) % 31 - 15, 0, 255);
        byte = static_cast<uint8_t>(value);
    }
    return picture;
}

void Lighter(benchmark::State& state) {
    ImageBuffer picture = Picture(static_cast<int>(state.range()));
    for (auto _ : state) {
        FilterTexels(picture, TexelFilter::Lighter, {});
    }
}
void Blur(benchmark::State& state) {
    ImageBuffer picture = Picture(static_cast<int>(state.range()));
    for (auto _ : state) {
        BlurTexels(picture, 2, {});
    }
}
void Halve(benchmark::State& state) {
    const ImageBuffer picture = Picture(static_cast<int>(state.range()));
    for (auto _ : state) {
        state.PauseTiming();
        ImageBuffer smaller = picture;
        state.ResumeTiming();
        benchmark::DoNotOptimize(ShrinkPicture(smaller, picture.width / 2, picture.height / 2));
        benchmark::DoNotOptimize(smaller.pixels.data());
    }
}
void Upscale(benchmark::State& state) {
    const ImageBuffer picture = Picture(static_cast<int>(state.range()));
    for (auto _ : state) {
        benchmark::DoNotOptimize(UpscalePicture2x(picture).pixels.data());
    }
}
void Detail(benchmark::State& state) {
    const ImageBuffer picture = Picture(static_cast<int>(state.range()));
    for (auto _ : state) {
        benchmark::DoNotOptimize(UpscaleWithDetail2x(picture).pixels.data());
    }
}

BENCHMARK(Lighter)
    ->Name("Lighter/Brackfen")
    ->Arg(4096)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(Blur)->Name("Blur/Brackfen")->Arg(4096)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(Halve)->Name("Halve/Brackfen")->Arg(4096)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(Upscale)
    ->Name("Upscale/Brackfen")
    ->Arg(1024)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(Detail)
    ->Name("UpscaleWithDetail/Brackfen")
    ->Arg(512)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();

#ifdef HAVE_OPENCV
cv::Mat MatOf(ImageBuffer& picture) {
    return {picture.height, picture.width, CV_8UC4, picture.pixels.data()};
}

void LighterPeer(benchmark::State& state) {
    ImageBuffer picture = Picture(static_cast<int>(state.range()));
    cv::Mat table(1, 256, CV_8UC4);
    for (int i = 0; i < 256; i++) {
        const auto lighter = static_cast<uint8_t>(255 * std::pow(i / 255.0, 0.625));
        table.at<cv::Vec4b>(i) = {lighter, lighter, lighter, static_cast<uint8_t>(i)};
    }
    cv::Mat pixels = MatOf(picture);
    for (auto _ : state) {
        cv::LUT(pixels, table, pixels);
    }
}
void BlurPeer(benchmark::State& state) {
    ImageBuffer picture = Picture(static_cast<int>(state.range()));
    const cv::Mat kernel = (cv::Mat_<float>(5, 5) << 1, 1, 4, 1, 1, 1, 4, 4, 4, 1, 4, 4, 12, 4, 4,
                            1, 4, 4, 4, 1, 1, 1, 4, 1, 1) /
                           72;
    cv::Mat pixels = MatOf(picture);
    for (auto _ : state) {
        cv::filter2D(pixels, pixels, -1, kernel, {-1, -1}, 0, cv::BORDER_REPLICATE);
    }
}
void HalvePeer(benchmark::State& state) {
    ImageBuffer picture = Picture(static_cast<int>(state.range()));
    for (auto _ : state) {
        cv::Mat smaller;
        cv::resize(MatOf(picture), smaller, {}, 0.5, 0.5, cv::INTER_AREA);
        benchmark::DoNotOptimize(smaller.data);
    }
}
void UpscalePeer(benchmark::State& state) {
    ImageBuffer picture = Picture(static_cast<int>(state.range()));
    for (auto _ : state) {
        cv::Mat larger;
        cv::resize(MatOf(picture), larger, {}, 2, 2, cv::INTER_CUBIC);
        benchmark::DoNotOptimize(larger.data);
    }
}

BENCHMARK(LighterPeer)
    ->Name("Lighter/OpenCV")
    ->Arg(4096)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
BENCHMARK(BlurPeer)->Name("Blur/OpenCV")->Arg(4096)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(HalvePeer)->Name("Halve/OpenCV")->Arg(4096)->Unit(benchmark::kMillisecond)->UseRealTime();
BENCHMARK(UpscalePeer)
    ->Name("Upscale/OpenCV")
    ->Arg(1024)
    ->Unit(benchmark::kMillisecond)
    ->UseRealTime();
#endif

} // namespace
