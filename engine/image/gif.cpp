#include "engine/image/gif.h"

#include <gif_lib.h>

#include <algorithm>
#include <optional>
#include <utility>

#include "engine/image/palette.h"

namespace {

// More would let a small file ask for all memory, or overflow the total delay.
constexpr size_t maximumFrames = 16384;
constexpr int64_t maximumPixelsOfAllFrames = 2 * maximumPicturePixels;

// One frame as it is stored: it covers a part of the picture.
struct StoredFrame {
    int left = 0, top = 0;
    ImageBuffer indices; // grey: one byte a pixel
    Palette palette;
    int transparentIndex = NO_TRANSPARENT_COLOR;
    int disposal = DISPOSAL_UNSPECIFIED; // what becomes of it before the next frame
    int delay = 0;
};

struct StoredGif {
    int width = 0, height = 0;
    std::vector<StoredFrame> frames;
};

struct CloseGif {
    void operator()(GifFileType* gif) const { DGifCloseFile(gif, nullptr); }
};

// Takes the next bytes off the front of the span that the library was given.
int ReadGifBytes(GifFileType* gif, GifByteType* target, int count) {
    auto& left = *static_cast<std::span<const uint8_t>*>(gif->UserData);
    const size_t taken = std::min(left.size(), static_cast<size_t>(std::max(0, count)));
    std::copy_n(left.begin(), taken, target);
    left = left.subspan(taken);
    return static_cast<int>(taken);
}

// Reads an extension; only what describes the next frame is kept.
bool ReadExtension(GifFileType* gif, StoredFrame& next) {
    int code = 0;
    GifByteType* block = nullptr; // its first byte counts the others
    if (DGifGetExtension(gif, &code, &block) != GIF_OK) {
        return false;
    }
    GraphicsControlBlock control;
    if (code == GRAPHICS_EXT_FUNC_CODE && block != nullptr &&
        DGifExtensionToGCB(block[0], block + 1, &control) == GIF_OK) {
        next.transparentIndex = control.TransparentColor;
        next.disposal = control.DisposalMode;
        next.delay = control.DelayTime;
    }
    while (block != nullptr) {
        if (DGifGetExtensionNext(gif, &block) != GIF_OK) {
            return false;
        }
    }
    return true;
}

bool ReadFrame(GifFileType* gif, StoredFrame& frame) {
    if (DGifGetImageDesc(gif) != GIF_OK) {
        return false;
    }
    const GifImageDesc& desc = gif->Image;
    const ColorMapObject* map = desc.ColorMap != nullptr ? desc.ColorMap : gif->SColorMap;
    if (map == nullptr || !CreateImage(frame.indices, desc.Width, desc.Height, true)) {
        return false;
    }
    frame.left = desc.Left;
    frame.top = desc.Top;
    for (int i = 0; i < std::min(map->ColorCount, 256); i++) {
        const GifColorType& colour = map->Colors[i];
        frame.palette.colours[i] = {colour.Red, colour.Green, colour.Blue, 255};
    }

    // Interlaced pictures bring every eighth row first, then those between.
    struct Pass {
        int start, step;
    };
    const std::vector<Pass> passes = desc.Interlace
                                         ? std::vector<Pass>{{0, 8}, {4, 8}, {2, 4}, {1, 2}}
                                         : std::vector<Pass>{{0, 1}};
    for (const Pass& pass : passes) {
        for (int y = pass.start; y < desc.Height; y += pass.step) {
            uint8_t* row = &frame.indices.pixels[size_t{1} * y * desc.Width];
            if (DGifGetLine(gif, row, desc.Width) != GIF_OK) {
                return false;
            }
        }
    }
    return true;
}

// Reads up to this many frames. No value: damaged, or there are none.
std::optional<StoredGif> ReadGif(std::span<const uint8_t> bytes, size_t frameLimit) {
    const std::unique_ptr<GifFileType, CloseGif> gif(DGifOpen(&bytes, ReadGifBytes, nullptr));
    if (!gif) {
        return std::nullopt;
    }
    StoredGif stored;
    StoredFrame next;
    int64_t pixelCount = 0; // of all frames
    while (stored.frames.size() < frameLimit) {
        GifRecordType record = UNDEFINED_RECORD_TYPE;
        if (DGifGetRecordType(gif.get(), &record) != GIF_OK) {
            return std::nullopt;
        }
        if (record == TERMINATE_RECORD_TYPE) {
            break;
        }
        if (record == EXTENSION_RECORD_TYPE) {
            if (!ReadExtension(gif.get(), next)) {
                return std::nullopt;
            }
        } else if (record == IMAGE_DESC_RECORD_TYPE) {
            if (stored.frames.size() == maximumFrames || !ReadFrame(gif.get(), next)) {
                return std::nullopt;
            }
            pixelCount += std::ssize(next.indices.pixels);
            if (pixelCount > maximumPixelsOfAllFrames) {
                return std::nullopt;
            }
            stored.frames.push_back(std::move(next));
            next = StoredFrame();
        }
    }
    // Some files give a smaller picture than their frames need.
    stored.width = gif->SWidth;
    stored.height = gif->SHeight;
    for (const StoredFrame& frame : stored.frames) {
        stored.width = std::max(stored.width, frame.left + frame.indices.width);
        stored.height = std::max(stored.height, frame.top + frame.indices.height);
    }
    if (stored.frames.empty() || !IsPictureSize(stored.width, stored.height)) {
        return std::nullopt;
    }
    return stored;
}

// Calls draw(pixel, index) for each pixel of the frame's area.
template <typename Draw>
void ForFramePixels(const StoredFrame& frame, ImageBuffer& picture, const Draw& draw) {
    const uint8_t* index = frame.indices.pixels.data();
    for (int y = 0; y < frame.indices.height; y++) {
        const size_t start = size_t{1} * (frame.top + y) * picture.width + frame.left;
        uint8_t* pixel = &picture.pixels[start * 4];
        for (int x = 0; x < frame.indices.width; x++, pixel += 4, index++) {
            draw(pixel, *index);
        }
    }
}

void DrawFrame(const StoredFrame& frame, ImageBuffer& picture) {
    ForFramePixels(frame, picture, [&](uint8_t* pixel, int index) {
        if (index != frame.transparentIndex) {
            std::copy_n(frame.palette.colours[index].begin(), 4, pixel);
        }
    });
}

void ClearFrame(const StoredFrame& frame, ImageBuffer& picture) {
    ForFramePixels(frame, picture, [](uint8_t* pixel, int) { std::fill_n(pixel, 4, 0); });
}

} // namespace

bool DecodeGif(std::span<const uint8_t> bytes, ImageBuffer& picture) {
    const std::optional<StoredGif> gif = ReadGif(bytes, 1);
    if (!gif || !CreateImage(picture, gif->width, gif->height)) {
        return false;
    }
    DrawFrame(gif->frames[0], picture);
    return true;
}

std::unique_ptr<AnimatedGif> LoadAnimatedGif(std::span<const uint8_t> bytes) {
    const std::optional<StoredGif> stored = ReadGif(bytes, maximumFrames + 1);
    ImageBuffer picture;
    if (!stored ||
        std::ssize(stored->frames) * stored->width * stored->height > maximumPixelsOfAllFrames ||
        !CreateImage(picture, stored->width, stored->height)) {
        return nullptr;
    }

    auto gif = std::make_unique<AnimatedGif>();
    gif->width = stored->width;
    gif->height = stored->height;
    for (const StoredFrame& frame : stored->frames) {
        std::vector<uint8_t> before;
        if (frame.disposal == DISPOSE_PREVIOUS) {
            before = picture.pixels;
        }
        DrawFrame(frame, picture);
        gif->frames.push_back(picture.pixels);
        gif->delays.push_back(frame.delay);
        if (frame.disposal == DISPOSE_PREVIOUS) {
            picture.pixels = std::move(before);
        } else if (frame.disposal == DISPOSE_BACKGROUND) {
            ClearFrame(frame, picture);
        }
    }

    gif->maxDelay = *std::max_element(gif->delays.begin(), gif->delays.end());
    if (gif->maxDelay == 0) {
        gif->maxDelay = 10;
        std::fill(gif->delays.begin(), gif->delays.end(), gif->maxDelay);
    }
    for (const int delay : gif->delays) {
        gif->totalDelay += delay;
    }
    return gif;
}
