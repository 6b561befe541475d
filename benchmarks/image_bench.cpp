// Reading and writing PNG pictures of the size of a large texture.

#include <benchmark/benchmark.h>

#include <cmath>
#include <cstdlib>
#include <vector>

#include "engine/image/png.h"
#include "platform/basics/random.h"

#ifdef HAVE_PNG
#include <png.h>
#endif
#ifdef HAVE_SPNG
#include <spng.h>
#endif

namespace {

using Bytes = std::vector<uint8_t>;

constexpr int side = 2048;
constexpr size_t plainSize = size_t{4} * side * side;

// Soft shades, hard edges and noise, as photographed textures have them.
const ImageBuffer& TexturePicture() {
    static const ImageBuffer picture = [] {
        ImageBuffer made;
        (void)CreateImage(made, side, side);
        made.hasAlpha = true;
        RandomGenerator random;
        for (int i = 0; i < side * side; i++) {
            const int x = i % side, y = i / side;
            const double shade = std::sin(x * 0.02) * std::cos(y * 0.013);
            const int noise = NextRandom(random) % 5;
            const int stone = (x / 37 + y / 53) % 2 * 20;
            made.pixels[4 * i] = static_cast<uint8_t>(128 + 90 * shade + noise);
            made.pixels[4 * i + 1] = static_cast<uint8_t>(100 + 60 * shade + noise + stone);
            made.pixels[4 * i + 2] = static_cast<uint8_t>(80 + 40 * shade + noise / 2);
            made.pixels[4 * i + 3] = 255;
        }
        return made;
    }();
    return picture;
}

void InMilliseconds(benchmark::internal::Benchmark* benchmark) {
    benchmark->Unit(benchmark::kMillisecond)->UseRealTime();
}

void Report(benchmark::State& state, size_t fileSize) {
    state.SetBytesProcessed(static_cast<int64_t>(state.iterations() * plainSize));
    state.counters["packed"] = static_cast<double>(fileSize) / plainSize;
}

void WritePng(benchmark::State& state) {
    size_t size = 0;
    for (auto _ : state) {
        size = EncodePngRgba(TexturePicture(), 2).size();
    }
    Report(state, size);
}
BENCHMARK(WritePng)->Name("WritePng/Brackfen")->Apply(InMilliseconds);

#ifdef HAVE_SPNG

// With its own choice of filters and effort, or with those of our writer.
Bytes WriteWithSpng(bool quick) {
    spng_ctx* context = spng_ctx_new(SPNG_CTX_ENCODER);
    spng_set_option(context, SPNG_ENCODE_TO_BUFFER, 1);
    if (quick) {
        spng_set_option(context, SPNG_IMG_COMPRESSION_LEVEL, 1);
        spng_set_option(context, SPNG_FILTER_CHOICE, SPNG_FILTER_CHOICE_UP);
    }
    spng_ihdr header = {side, side, 8, SPNG_COLOR_TYPE_TRUECOLOR_ALPHA, 0, 0, 0};
    spng_set_ihdr(context, &header);
    spng_encode_image(context, TexturePicture().pixels.data(), plainSize, SPNG_FMT_PNG,
                      SPNG_ENCODE_FINALIZE);
    size_t size = 0;
    int error = 0;
    auto* png = static_cast<uint8_t*>(spng_get_png_buffer(context, &size, &error));
    Bytes bytes(png, png + size);
    std::free(png);
    spng_ctx_free(context);
    return bytes;
}

void WritePngSpng(benchmark::State& state) {
    size_t size = 0;
    for (auto _ : state) {
        size = WriteWithSpng(true).size();
    }
    Report(state, size);
}
BENCHMARK(WritePngSpng)->Name("WritePng/libspng")->Apply(InMilliseconds);

// Files as other programs write them, with a filter chosen for each row.
const Bytes& TextureFile() {
    static const Bytes file = WriteWithSpng(false);
    return file;
}

void ReadPngSpng(benchmark::State& state) {
    const Bytes& file = TextureFile();
    for (auto _ : state) {
        spng_ctx* context = spng_ctx_new(0);
        spng_set_png_buffer(context, file.data(), file.size());
        Bytes pixels(plainSize);
        spng_decode_image(context, pixels.data(), pixels.size(), SPNG_FMT_RGBA8, 0);
        spng_ctx_free(context);
        benchmark::DoNotOptimize(pixels.data());
    }
    Report(state, file.size());
}
BENCHMARK(ReadPngSpng)->Name("ReadPng/libspng")->Apply(InMilliseconds);

#else

const Bytes& TextureFile() {
    static const Bytes file = EncodePngRgba(TexturePicture(), 2);
    return file;
}

#endif

void ReadPng(benchmark::State& state) {
    const Bytes& file = TextureFile();
    for (auto _ : state) {
        ImageBuffer picture;
        if (!LoadPngMemory(file, picture)) {
            state.SkipWithError("the picture was refused");
        }
    }
    Report(state, file.size());
}
BENCHMARK(ReadPng)->Name("ReadPng/Brackfen")->Apply(InMilliseconds);

#ifdef HAVE_PNG

void ReadPngLibpng(benchmark::State& state) {
    const Bytes& file = TextureFile();
    for (auto _ : state) {
        png_image image = {};
        image.version = PNG_IMAGE_VERSION;
        png_image_begin_read_from_memory(&image, file.data(), file.size());
        image.format = PNG_FORMAT_RGBA;
        Bytes pixels(PNG_IMAGE_SIZE(image));
        png_image_finish_read(&image, nullptr, pixels.data(), 0, nullptr);
        benchmark::DoNotOptimize(pixels.data());
    }
    Report(state, file.size());
}
BENCHMARK(ReadPngLibpng)->Name("ReadPng/libpng")->Apply(InMilliseconds);

void AppendToBytes(png_structp png, png_bytep data, size_t size) {
    auto* bytes = static_cast<Bytes*>(png_get_io_ptr(png));
    bytes->insert(bytes->end(), data, data + size);
}

void WritePngLibpng(benchmark::State& state) {
    size_t size = 0;
    for (auto _ : state) {
        Bytes file;
        png_structp png = png_create_write_struct(PNG_LIBPNG_VER_STRING, nullptr, nullptr, nullptr);
        png_infop info = png_create_info_struct(png);
        png_set_write_fn(png, &file, AppendToBytes, nullptr);
        png_set_compression_level(png, 1);
        png_set_filter(png, 0, PNG_FILTER_UP);
        png_set_IHDR(png, info, side, side, 8, PNG_COLOR_TYPE_RGBA, 0, 0, 0);
        png_write_info(png, info);
        for (int y = 0; y < side; y++) {
            png_write_row(png, &TexturePicture().pixels[size_t{4} * side * y]);
        }
        png_write_end(png, nullptr);
        png_destroy_write_struct(&png, &info);
        size = file.size();
    }
    Report(state, size);
}
BENCHMARK(WritePngLibpng)->Name("WritePng/libpng")->Apply(InMilliseconds);

#endif

} // namespace
