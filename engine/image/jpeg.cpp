#include "engine/image/jpeg.h"

#include <algorithm>
#include <csetjmp>
#include <cstdio>
#include <cstring>
#include <utility>

#include "engine/image/picture_shapes.h"

// In this order: each needs what stands before it.
#include <jpeglib.h>

#include <jerror.h>

namespace {

// A few bytes can hold a scan over the whole picture, so a small file could keep us busy for hours.
constexpr int maximumScans = 500;

constexpr int exifMarker = JPEG_APP0 + 1;
constexpr unsigned largestMarker = 0xFFFF;

struct JpegErrors {
    jpeg_error_mgr manager; // first: the library knows its address only
    std::jmp_buf stop;
};

[[noreturn]] void StopDecoding(j_common_ptr jpeg) {
    std::longjmp(reinterpret_cast<JpegErrors*>(jpeg->err)->stop, 1);
}

// The library would go on after a warning with made-up pixels.
void StopAtDamage(j_common_ptr jpeg, int level) {
    if (level >= 0) {
        return;
    }
    switch (jpeg->err->msg_code) {
        case JWRN_ARITH_BAD_CODE:
        case JWRN_HIT_MARKER:
        case JWRN_HUFF_BAD_CODE:
        case JWRN_MUST_RESYNC:
            StopDecoding(jpeg);
        case JWRN_JPEG_EOF:
            // In a picture of one scan only the end mark is missing, as some cameras leave it out.
            if (jpeg_has_multiple_scans(reinterpret_cast<j_decompress_ptr>(jpeg))) {
                StopDecoding(jpeg);
            }
    }
}

void StopAtManyScans(j_common_ptr jpeg) {
    if (reinterpret_cast<j_decompress_ptr>(jpeg)->input_scan_number > maximumScans) {
        StopDecoding(jpeg);
    }
}

// Printers' colours to R, G, B, A in place. Files with an Adobe mark store them inverted.
void ConvertInks(uint8_t* pixel, int count, bool inverted) {
    for (int i = 0; i < count; i++, pixel += 4) {
        const int paper = inverted ? pixel[3] : 255 - pixel[3];
        for (int channel = 0; channel < 3; channel++) {
            const int light = inverted ? pixel[channel] : 255 - pixel[channel];
            pixel[channel] = static_cast<uint8_t>(light * paper / 255);
        }
        pixel[3] = 255;
    }
}

// How the camera was held, as EXIF numbers it: 1 is upright. The data are a small TIFF file.
uint32_t OrientationOf(std::span<const uint8_t> exif) {
    constexpr size_t headerSize = 6, entrySize = 12;
    constexpr uint32_t orientationTag = 0x112;
    const std::span<const uint8_t> tiff = exif.subspan(std::min(headerSize, exif.size()));
    const bool bigEndian = !tiff.empty() && tiff[0] == 'M';
    const auto number = [&](size_t offset, size_t size) {
        uint32_t value = 0;
        for (size_t i = 0; i < size && offset + size <= tiff.size(); i++) {
            value |= uint32_t{tiff[offset + i]} << 8 * (bigEndian ? size - 1 - i : i);
        }
        return value;
    };
    const size_t directory = number(4, 4), entryCount = number(directory, 2);
    for (size_t i = 0; i < entryCount; i++) {
        const size_t entry = directory + 2 + i * entrySize;
        if (number(entry, 2) == orientationTag) {
            return number(entry + 8, 2);
        }
    }
    return 1;
}

// Errors jump out of the library to the start of this function, so nothing here may need a
// destructor.
bool ReadPicture(jpeg_decompress_struct& jpeg, JpegErrors& errors, std::span<const uint8_t> bytes,
                 ImageBuffer& picture, uint32_t& orientation) {
    if (setjmp(errors.stop) != 0) {
        return false;
    }
    jpeg_mem_src(&jpeg, bytes.data(), bytes.size());
    jpeg_save_markers(&jpeg, exifMarker, largestMarker);
    jpeg_read_header(&jpeg, TRUE);
    for (const jpeg_marker_struct* marker = jpeg.marker_list; marker; marker = marker->next) {
        if (marker->data_length > 4 && std::memcmp(marker->data, "Exif", 4) == 0) {
            orientation = OrientationOf({marker->data, marker->data_length});
        }
    }
    switch (jpeg.jpeg_color_space) {
        case JCS_GRAYSCALE:
            break;
        case JCS_YCbCr:
        case JCS_RGB:
            jpeg.out_color_space = JCS_EXT_RGBA;
            break;
        case JCS_CMYK:
        case JCS_YCCK:
            jpeg.out_color_space = JCS_CMYK;
            break;
        default:
            return false;
    }
    if (!CreateImage(picture, jpeg.image_width, jpeg.image_height,
                     jpeg.jpeg_color_space == JCS_GRAYSCALE)) {
        return false;
    }
    jpeg_start_decompress(&jpeg);
    while (jpeg.output_scanline < jpeg.output_height) {
        JSAMPROW row = picture.pixels.data() + size_t{1} * jpeg.output_scanline *
                                                   jpeg.output_width * jpeg.output_components;
        jpeg_read_scanlines(&jpeg, &row, 1);
        if (jpeg.out_color_space == JCS_CMYK) {
            ConvertInks(row, picture.width, jpeg.saw_Adobe_marker != 0);
        }
    }
    jpeg_finish_decompress(&jpeg);
    return true;
}

} // namespace

bool DecodeJpeg(std::span<const uint8_t> bytes, ImageBuffer& picture) {
    if (bytes.empty()) {
        return false;
    }
    jpeg_decompress_struct jpeg = {};
    JpegErrors errors = {};
    jpeg.err = jpeg_std_error(&errors.manager);
    errors.manager.error_exit = StopDecoding;
    errors.manager.emit_message = StopAtDamage;
    if (setjmp(errors.stop) != 0) {
        return false; // no memory for the decoder
    }
    jpeg_create_decompress(&jpeg);
    jpeg_progress_mgr progress = {};
    progress.progress_monitor = StopAtManyScans;
    jpeg.progress = &progress;

    ImageBuffer decoded;
    uint32_t orientation = 1;
    const bool read = ReadPicture(jpeg, errors, bytes, decoded, orientation);
    jpeg_destroy_decompress(&jpeg);
    if (read) {
        TurnUpright(decoded, orientation);
        picture = std::move(decoded);
    }
    return read;
}
