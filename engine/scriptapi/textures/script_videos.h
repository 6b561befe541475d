#pragma once

// Videos of scripts: files of JPEG 2000 frames, which are decoded when they are asked for.

#include <cstdint>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <vector>

#include "engine/image/image_buffer.h"

struct ScriptVideo {
    struct Frame {
        size_t start = 0, size = 0; // in the file, with its byte count
    };
    struct Cached {
        std::shared_ptr<const std::vector<uint8_t>> rgba;
        uint64_t lastUse = 0;
    };

    std::vector<uint8_t> file;
    std::vector<Frame> frames;
    bool firstFrameDone = false;

    // Frames in the size of the texture that showed them last. The longest unused ones go.
    int cacheWidth = -1, cacheHeight = -1;
    std::map<int, Cached> cache;
    uint64_t uses = 0;
};

// Null: it holds no frame.
std::shared_ptr<ScriptVideo> ReadVideo(std::vector<uint8_t> file);
// The frame as RGBA; false: it is damaged. Any thread may ask, here and below.
[[nodiscard]] bool ReadVideoFrame(const ScriptVideo& video, int frame, ImageBuffer& picture);
// The same in this size; empty: it is damaged.
std::vector<uint8_t> DecodeVideoFrame(const ScriptVideo& video, int frame, int width, int height);

void ResetVideoFrameCache(ScriptVideo& video, int width = -1, int height = -1);
void CacheVideoFrame(ScriptVideo& video, int frame, std::vector<uint8_t> rgba);
// Null: it isn't there.
std::shared_ptr<const std::vector<uint8_t>> CachedVideoFrame(ScriptVideo& video, int frame);
