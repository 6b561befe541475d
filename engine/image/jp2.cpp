#include "engine/image/jp2.h"

#include <openjpeg.h>

#include <algorithm>
#include <array>
#include <bit>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "engine/image/byte_fields.h"

namespace {

struct DestroyCodec {
    void operator()(opj_codec_t* codec) const { opj_destroy_codec(codec); }
};
struct DestroyStream {
    void operator()(opj_stream_t* stream) const { opj_stream_destroy(stream); }
};
struct DestroyImage {
    void operator()(opj_image_t* image) const { opj_image_destroy(image); }
};
using Codec = std::unique_ptr<opj_codec_t, DestroyCodec>;
using Stream = std::unique_ptr<opj_stream_t, DestroyStream>;
using Image = std::unique_ptr<opj_image_t, DestroyImage>;

// ---- Memory that the library reads and writes like a file

struct Input {
    std::span<const uint8_t> bytes;
    size_t position = 0;
};

OPJ_SIZE_T ReadInput(void* target, OPJ_SIZE_T size, void* data) {
    Input& input = *static_cast<Input*>(data);
    const size_t taken = std::min<size_t>(size, input.bytes.size() - input.position);
    if (taken == 0) {
        return static_cast<OPJ_SIZE_T>(-1); // the end
    }
    std::copy_n(&input.bytes[input.position], taken, static_cast<uint8_t*>(target));
    input.position += taken;
    return taken;
}

OPJ_BOOL SeekInput(OPJ_OFF_T position, void* data) {
    Input& input = *static_cast<Input*>(data);
    if (position < 0 || position > std::ssize(input.bytes)) {
        return OPJ_FALSE;
    }
    input.position = position;
    return OPJ_TRUE;
}

OPJ_OFF_T SkipInput(OPJ_OFF_T count, void* data) {
    Input& input = *static_cast<Input*>(data);
    const auto left = static_cast<OPJ_OFF_T>(input.bytes.size() - input.position);
    if (count < 0 || count > left) {
        return -1;
    }
    input.position += count;
    return count;
}

struct Output {
    std::vector<uint8_t> bytes;
    size_t position = 0;
};

OPJ_BOOL SeekOutput(OPJ_OFF_T position, void* data) {
    Output& output = *static_cast<Output*>(data);
    output.position = position;
    output.bytes.resize(std::max(output.bytes.size(), output.position));
    return OPJ_TRUE;
}

OPJ_OFF_T SkipOutput(OPJ_OFF_T count, void* data) {
    SeekOutput(static_cast<OPJ_OFF_T>(static_cast<Output*>(data)->position) + count, data);
    return count;
}

OPJ_SIZE_T WriteOutput(void* source, OPJ_SIZE_T size, void* data) {
    Output& output = *static_cast<Output*>(data);
    const size_t start = output.position;
    SkipOutput(static_cast<OPJ_OFF_T>(size), data);
    std::copy_n(static_cast<const uint8_t*>(source), size, &output.bytes[start]);
    return size;
}

// ---- Decoding

// What the reader gives to pixels of pictures without alpha.
struct AlphaRule {
    uint8_t alpha = 255;
    int transparentBelow = 0; // pixels whose R + G + B is smaller get 0
};

AlphaRule AlphaRuleOfMode(int mode) {
    switch (mode) {
        case 1:
            return {255, 10};
        case 3:
            return {128, 0};
        case 4:
            return {70, 0};
        case 5:
            return {150, 0};
        case 7:
            return {255, 1};
        default:
            return {};
    }
}

// No value: damaged, too large, or with other than one to four components.
Image DecodeToComponents(std::span<const uint8_t> bytes) {
    constexpr std::string_view jp2Signature = "jP  "; // from the fifth byte on
    constexpr std::array<uint8_t, 4> codestreamStart = {0xFF, 0x4F, 0xFF, 0x51};
    OPJ_CODEC_FORMAT format = OPJ_CODEC_JP2;
    const std::span<const uint8_t> fromFifth = BytesFrom(bytes, 4);
    if (!std::equal(jp2Signature.begin(), jp2Signature.end(), fromFifth.begin(),
                    fromFifth.begin() + std::min<size_t>(4, fromFifth.size()))) {
        format = OPJ_CODEC_J2K;
        const auto start =
            std::search(bytes.begin(), bytes.end(), codestreamStart.begin(), codestreamStart.end());
        bytes = bytes.subspan(start - bytes.begin());
    }
    if (bytes.empty()) {
        return nullptr;
    }

    Input input{bytes};
    const Stream stream(opj_stream_default_create(OPJ_TRUE));
    const Codec codec(opj_create_decompress(format));
    opj_stream_set_user_data(stream.get(), &input, nullptr);
    opj_stream_set_user_data_length(stream.get(), bytes.size());
    opj_stream_set_read_function(stream.get(), ReadInput);
    opj_stream_set_seek_function(stream.get(), SeekInput);
    opj_stream_set_skip_function(stream.get(), SkipInput);
    opj_dparameters_t parameters;
    opj_set_default_decoder_parameters(&parameters);
    opj_image_t* header = nullptr;
    if (!opj_setup_decoder(codec.get(), &parameters) ||
        !opj_read_header(stream.get(), codec.get(), &header)) {
        return nullptr;
    }
    Image image(header);
    if (image->numcomps < 1 || image->numcomps > 4 ||
        !IsPictureSize(int64_t{image->x1} - image->x0, int64_t{image->y1} - image->y0) ||
        !opj_decode(codec.get(), stream.get(), image.get())) {
        return nullptr;
    }
    return image;
}

// Writes a component to every step-th byte from the target on.
void CopyComponent(const opj_image_comp_t& component, uint8_t* target, size_t step) {
    const int precision = static_cast<int>(component.prec);
    const int64_t lowest = component.sgnd ? -(int64_t{1} << (precision - 1)) : 0;
    const int64_t highest = (int64_t{1} << precision) - 1;
    const size_t count = size_t{1} * component.w * component.h;
    for (size_t i = 0; i < count; i++, target += step) {
        const int64_t value = std::clamp<int64_t>(component.data[i] - lowest, 0, highest);
        *target =
            static_cast<uint8_t>(precision >= 8 ? value >> (precision - 8) : value * 255 / highest);
    }
}

bool Decode(std::span<const uint8_t> bytes, ImageBuffer& picture, const AlphaRule& rule) {
    const Image image = DecodeToComponents(bytes);
    ImageBuffer decoded;
    if (!image || !CreateImage(decoded, int64_t{image->x1} - image->x0,
                               int64_t{image->y1} - image->y0, image->numcomps == 1)) {
        return false;
    }
    const std::span<const opj_image_comp_t> components(image->comps, image->numcomps);
    for (const opj_image_comp_t& component : components) {
        if (component.data == nullptr || component.prec < 1 || component.prec > 31 ||
            static_cast<int>(component.w) != decoded.width ||
            static_cast<int>(component.h) != decoded.height) {
            return false; // a component of fewer samples: none of our pictures has one
        }
    }

    uint8_t* pixels = decoded.pixels.data();
    if (decoded.grey) {
        CopyComponent(components[0], pixels, 1);
    } else if (components.size() == 2) { // grey with alpha
        for (int channel = 0; channel < 4; channel++) {
            CopyComponent(components[channel / 3], pixels + channel, 4);
        }
    } else {
        for (size_t channel = 0; channel < components.size(); channel++) {
            CopyComponent(components[channel], pixels + channel, 4);
        }
    }
    decoded.hasAlpha = components.size() == 2 || components.size() == 4;
    if (components.size() == 3) {
        for (size_t i = 0; i < decoded.pixels.size(); i += 4) {
            const int sum = pixels[i] + pixels[i + 1] + pixels[i + 2];
            pixels[i + 3] = sum < rule.transparentBelow ? 0 : rule.alpha;
        }
    }
    picture = std::move(decoded);
    return true;
}

// ---- Encoding

Image PictureToOpjImage(const ImageBuffer& picture, const opj_cparameters_t& parameters) {
    const int count = picture.grey ? 1 : picture.hasAlpha ? 4 : 3;
    std::array<opj_image_cmptparm_t, 4> components = {};
    for (opj_image_cmptparm_t& component : components) {
        component.dx = parameters.subsampling_dx;
        component.dy = parameters.subsampling_dy;
        component.w = picture.width;
        component.h = picture.height;
        component.prec = 8;
    }
    Image image(opj_image_create(count, components.data(),
                                 picture.grey ? OPJ_CLRSPC_GRAY : OPJ_CLRSPC_SRGB));
    if (!image) {
        return nullptr;
    }
    image->x0 = parameters.image_offset_x0;
    image->y0 = parameters.image_offset_y0;
    image->x1 = image->x0 + (picture.width - 1) * parameters.subsampling_dx + 1;
    image->y1 = image->y0 + (picture.height - 1) * parameters.subsampling_dy + 1;
    const size_t pixelBytes = picture.grey ? 1 : 4;
    for (int channel = 0; channel < count; channel++) {
        OPJ_INT32* samples = image->comps[channel].data;
        for (size_t i = channel; i < picture.pixels.size(); i += pixelBytes) {
            *samples++ = picture.pixels[i];
        }
    }
    return image;
}

} // namespace

bool LoadJp2Memory(std::span<const uint8_t> bytes, ImageBuffer& picture, int mode) {
    return Decode(bytes, picture, AlphaRuleOfMode(mode));
}

bool LoadJp2Stored(std::span<const uint8_t> bytes, ImageBuffer& picture, uint8_t alpha) {
    return Decode(bytes, picture, {alpha, 0});
}

bool LoadJp2VideoFrame(std::span<const uint8_t> frame, ImageBuffer& picture, int mode) {
    const std::span<const uint8_t> bytes = BytesFrom(frame, 4);
    const size_t count = U32At(frame, 0);
    return count <= bytes.size() && LoadJp2Memory(bytes.first(count), picture, mode);
}

std::vector<uint8_t> EncodeJp2Memory(const ImageBuffer& picture, int quality) {
    if (picture.pixels.empty()) {
        return {};
    }
    std::string comment = std::string("OpenJPEG version ") + opj_version();
    opj_cparameters_t parameters;
    opj_set_default_encoder_parameters(&parameters);
    const Image image = PictureToOpjImage(picture, parameters);
    if (!image) {
        return {};
    }
    parameters.cp_comment = comment.data();
    parameters.cp_disto_alloc = 1;
    parameters.tcp_numlayers = 1;
    parameters.tcp_rates[0] = 100.0f / static_cast<float>(std::clamp(quality, 1, 100));
    // Each resolution halves the sides, and the smallest must have a pixel left.
    const auto shorterSide = static_cast<unsigned>(std::min(picture.width, picture.height));
    parameters.numresolution = std::min(6, static_cast<int>(std::bit_width(shorterSide)));
    parameters.tcp_mct = image->numcomps >= 3 ? 1 : 0;

    Output output;
    const Stream stream(opj_stream_default_create(OPJ_FALSE));
    const Codec codec(opj_create_compress(OPJ_CODEC_JP2));
    opj_stream_set_user_data(stream.get(), &output, nullptr);
    opj_stream_set_write_function(stream.get(), WriteOutput);
    opj_stream_set_seek_function(stream.get(), SeekOutput);
    opj_stream_set_skip_function(stream.get(), SkipOutput);
    if (!opj_setup_encoder(codec.get(), &parameters, image.get()) ||
        !opj_start_compress(codec.get(), image.get(), stream.get()) ||
        !opj_encode(codec.get(), stream.get()) || !opj_end_compress(codec.get(), stream.get())) {
        return {};
    }
    return std::move(output.bytes);
}

bool SaveJp2(FileWriter& file, const ImageBuffer& picture, int quality) {
    const std::vector<uint8_t> bytes = EncodeJp2Memory(picture, quality);
    if (bytes.empty()) {
        return false;
    }
    const auto count = static_cast<uint32_t>(bytes.size());
    const std::array<uint8_t, 4> stored = {
        static_cast<uint8_t>(count), static_cast<uint8_t>(count >> 8),
        static_cast<uint8_t>(count >> 16), static_cast<uint8_t>(count >> 24)};
    file.Write(stored.data(), stored.size());
    file.Write(bytes.data(), bytes.size());
    return !file.Failed();
}
