#include "engine/scriptapi/textures/script_videos.h"

#include <algorithm>

#include "engine/image/jp2.h"
#include "engine/image/picture_mapping.h"

namespace {

constexpr size_t headerSize = 9;
constexpr size_t countSize = 4;

size_t FrameSizeAt(std::span<const uint8_t> bytes, size_t start) {
    size_t size = 0;
    for (size_t i = 0; i < countSize; i++) {
        size |= size_t{bytes[start + i]} << (8 * i);
    }
    return size;
}

} // namespace

std::shared_ptr<ScriptVideo> ReadVideo(std::vector<uint8_t> file) {
    auto video = std::make_shared<ScriptVideo>();
    for (size_t start = headerSize; start + countSize <= file.size();) {
        const size_t size = FrameSizeAt(file, start);
        if (size == 0 || size > file.size() - start - countSize) {
            break;
        }
        video->frames.push_back({start, countSize + size});
        start += countSize + size;
    }
    video->file = std::move(file);
    return video->frames.empty() ? nullptr : video;
}

bool ReadVideoFrame(const ScriptVideo& video, int frame, ImageBuffer& picture) {
    const ScriptVideo::Frame& place = video.frames[frame];
    if (!LoadJp2VideoFrame(std::span(video.file).subspan(place.start, place.size), picture)) {
        return false;
    }
    if (picture.grey) {
        ExpandGreyImage(picture);
        FillImageAlpha(picture, 255);
    }
    return true;
}

std::vector<uint8_t> DecodeVideoFrame(const ScriptVideo& video, int frame, int width, int height) {
    ImageBuffer picture;
    return ReadVideoFrame(video, frame, picture) ? ScaleFrame(ViewOf(picture), width, height)
                                                 : std::vector<uint8_t>();
}

void ResetVideoFrameCache(ScriptVideo& video, int width, int height) {
    video.cache.clear();
    video.cacheWidth = width;
    video.cacheHeight = height;
}

void CacheVideoFrame(ScriptVideo& video, int frame, std::vector<uint8_t> rgba) {
    constexpr size_t mostBytes = size_t{256} << 20;
    const size_t mostFrames = std::max(mostBytes / std::max<size_t>(rgba.size(), 1), size_t{2});
    while (video.cache.size() >= mostFrames) {
        video.cache.erase(std::ranges::min_element(
            video.cache, {}, [](const auto& cached) { return cached.second.lastUse; }));
    }
    video.cache[frame] = {std::make_shared<const std::vector<uint8_t>>(std::move(rgba)),
                          ++video.uses};
}

std::shared_ptr<const std::vector<uint8_t>> CachedVideoFrame(ScriptVideo& video, int frame) {
    const auto found = video.cache.find(frame);
    if (found == video.cache.end()) {
        return nullptr;
    }
    found->second.lastUse = ++video.uses;
    return found->second.rgba;
}
