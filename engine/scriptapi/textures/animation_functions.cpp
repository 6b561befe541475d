// Animated GIF pictures and videos on textures.

#include <cmath>

#include "engine/image/gif.h"
#include "engine/image/image_in_quad.h"
#include "engine/image/picture_mapping.h"
#include "engine/scene/scene_record.h"
#include "engine/scene/scene_textures.h"
#include "engine/scriptapi/arguments/script_paths.h"
#include "engine/scriptapi/textures/script_videos.h"
#include "engine/scriptapi/textures/slot_jobs.h"
#include "engine/scriptapi/textures/texture_tables.h"
#include "platform/basics/convert.h"

namespace {

constexpr int animationCount = 32;

// A run share.
struct ScriptAnimations {
    std::array<std::unique_ptr<AnimatedGif>, animationCount> gifs;
    std::array<std::shared_ptr<ScriptVideo>, animationCount> videos;
};

std::unique_ptr<AnimatedGif>* GifSlot(const ScriptCall& call) {
    return ElementAt(call, 0, RunShare<ScriptAnimations>(call).gifs);
}
const AnimatedGif* GifAt(const ScriptCall& call) {
    const std::unique_ptr<AnimatedGif>* slot = GifSlot(call);
    return slot != nullptr ? slot->get() : nullptr;
}
std::shared_ptr<ScriptVideo>* VideoSlot(const ScriptCall& call) {
    return ElementAt(call, 0, RunShare<ScriptAnimations>(call).videos);
}
std::shared_ptr<ScriptVideo> VideoAt(const ScriptCall& call) {
    const std::shared_ptr<ScriptVideo>* slot = VideoSlot(call);
    return slot != nullptr ? *slot : nullptr;
}

// The file of an animation that the slot is free for; no value: reported, or it isn't free.
template <class Slot>
std::optional<std::vector<uint8_t>> ReadAnimation(const ScriptCall& call, const Slot* slot) {
    if (slot == nullptr || *slot != nullptr) {
        return std::nullopt;
    }
    auto bytes = ReadScriptBytes(LoadPath(call, 1));
    if (!bytes || bytes->empty()) {
        call.Fail("Error reading file.");
        return std::nullopt;
    }
    return bytes;
}

// ---- Laying a frame over a part of the texture

template <bool areShares>
void MapFrame(const ScriptCall& call, SceneTextureSlot& slot, const ImageBuffer& frame,
              bool byBrightness) {
    ImageBuffer& picture = PixelsToFill(slot);
    std::array<PixelPlace, 4> corners;
    for (int i = 0; i < 4; i++) {
        const Vec2 corner = call.Pixel(3 + i);
        const auto width = static_cast<float>(areShares ? picture.width : 1);
        const auto height = static_cast<float>(areShares ? picture.height : 1);
        corners[i] = {TruncateToInt(corner.x * width), TruncateToInt(corner.y * height)};
    }
    MapImageToQuad(corners, picture, frame, byBrightness);
    TextureScene(call).slotExtras[call.Int(1)].pixelsChanged = true;
}

// ---- GIF

int32_t LoadGif(ScriptCall& call) {
    std::unique_ptr<AnimatedGif>* slot = GifSlot(call);
    const auto bytes = ReadAnimation(call, slot);
    if (!bytes) {
        return -1;
    }
    *slot = LoadAnimatedGif(*bytes);
    return *slot != nullptr ? static_cast<int32_t>((*slot)->frames.size())
                            : call.Fail("Error reading file.");
}

int32_t FindGifFrame(ScriptCall& call) {
    constexpr float millisecondsOfFrame = 16.6666f;
    const AnimatedGif* gif = GifAt(call);
    if (gif == nullptr) {
        return -1;
    }
    const float loop = 10 * static_cast<float>(gif->totalDelay);
    const float time = std::fmod(call.Float(1) * millisecondsOfFrame, loop);
    int64_t end = 0;
    for (size_t i = 0; i < gif->delays.size(); i++) {
        end += int64_t{10} * gif->delays[i];
        if (static_cast<float>(end) > time) {
            return static_cast<int32_t>(i);
        }
    }
    return 0;
}

FrameView GifFrame(const AnimatedGif& gif, int frame) {
    return {gif.frames[frame], gif.width, gif.height};
}

enum class GifAlpha { Opaque, Brightness, Given };

template <GifAlpha kind>
int32_t ShowGifFrame(ScriptCall& call) {
    const AnimatedGif* gif = GifAt(call);
    const SceneTextureSlot* slot = TextureAt(call, 1);
    if (gif == nullptr || slot == nullptr) {
        return -1;
    }
    const int width = slot->picture->width, height = slot->picture->height;
    const std::vector<uint8_t>* pixels = ElementAt(call, 2, gif->frames);
    if (pixels == nullptr) { // white, behind the last one
        FillTexture(TextureScene(call), call.Int(1),
                    std::vector<uint8_t>(ByteCount(width, height, 4), 255));
        return 0;
    }
    std::vector<uint8_t> scaled = ScaleFrame(GifFrame(*gif, call.Int(2)), width, height);
    const float given = kind == GifAlpha::Given ? call.Float(3) : 1;
    const auto alpha = static_cast<uint8_t>(given > 0 ? std::min(given, 1.0f) * 255 : 0);
    for (size_t i = 0; i < scaled.size(); i += 4) {
        scaled[i + 3] = kind == GifAlpha::Brightness ? BrightnessOf(&scaled[i]) : alpha;
    }
    FillTexture(TextureScene(call), call.Int(1), scaled);
    return gif->delays[call.Int(2)];
}

int32_t ShowGifHeights(ScriptCall& call) {
    const AnimatedGif* gif = GifAt(call);
    const SceneTextureSlot* slot = BumpAt(call, 1);
    if (gif == nullptr || slot == nullptr) {
        return -1;
    }
    const int width = slot->picture->width, height = slot->picture->height;
    std::vector<uint8_t> heights(ByteCount(width, height), 255);
    const bool exists = ElementAt(call, 2, gif->frames) != nullptr;
    if (exists) {
        const std::vector<uint8_t> scaled = ScaleFrame(GifFrame(*gif, call.Int(2)), width, height);
        for (size_t i = 0; i < scaled.size() / 4; i++) {
            heights[i] = BrightnessOf(&scaled[4 * i]);
        }
    }
    FillBump(TextureScene(call), call.Int(1), heights);
    return exists ? gif->delays[call.Int(2)] : 0;
}

template <bool areShares>
int32_t MapGifFrame(ScriptCall& call) {
    const AnimatedGif* gif = GifAt(call);
    SceneTextureSlot* slot = TextureAt(call, 1);
    if (gif == nullptr || slot == nullptr) {
        return -1;
    }
    if (ElementAt(call, 2, gif->frames) == nullptr) {
        return 0;
    }
    const ImageBuffer frame = {gif->frames[call.Int(2)], gif->width, gif->height, true};
    MapFrame<areShares>(call, *slot, frame, call.Int(7) == 1);
    return gif->delays[call.Int(2)];
}

int32_t FreeGif(ScriptCall& call) {
    if (std::unique_ptr<AnimatedGif>* slot = GifSlot(call)) {
        slot->reset();
    }
    return 0;
}

int32_t FreeAllGifs(ScriptCall& call) {
    RunShare<ScriptAnimations>(call).gifs = {};
    return 0;
}

// ---- Videos

int32_t LoadVideo(ScriptCall& call) {
    std::shared_ptr<ScriptVideo>* slot = VideoSlot(call);
    auto bytes = ReadAnimation(call, slot);
    if (!bytes) {
        return -1;
    }
    *slot = ReadVideo(std::move(*bytes));
    return *slot != nullptr ? static_cast<int32_t>((*slot)->frames.size())
                            : call.Fail("Error reading file.");
}

int32_t CountVideoFrames(ScriptCall& call) {
    const std::shared_ptr<ScriptVideo> video = VideoAt(call);
    return video != nullptr ? static_cast<int32_t>(video->frames.size()) : 0;
}

// On another thread. What a script shows in the slot meanwhile is overwritten, as with a video that
// is decoded in time.
void StartVideoFrame(const ScriptCall& call, const std::shared_ptr<ScriptVideo>& video, int frame) {
    constexpr size_t mostWaiting = 32;
    if (SceneRunShare<SlotJobs>(TextureScene(call)).jobs.size() >= mostWaiting) {
        return; // decoding is too slow, and the picture would fall behind more and more
    }
    const int slot = call.Int(1), width = video->cacheWidth, height = video->cacheHeight;
    StartSlotJob<std::vector<uint8_t>>(
        TextureScene(call), slot, false,
        [video, frame, width, height] { return DecodeVideoFrame(*video, frame, width, height); },
        [video, frame, width, height, slot](SceneRecord& scene, std::vector<uint8_t>& rgba) {
            const SceneTextureSlot& texture = scene.textureSlots[slot];
            if (rgba.empty() || texture.picture->width != width ||
                texture.picture->height != height) {
                return;
            }
            FillTexture(scene, slot, rgba);
            if (video->cacheWidth == width && video->cacheHeight == height) {
                CacheVideoFrame(*video, frame, std::move(rgba));
            }
        });
}

// `isDirect`: what is there shows at once, and nothing is decoded on this thread.
template <bool isDirect>
int32_t ShowVideoFrame(ScriptCall& call) {
    const std::shared_ptr<ScriptVideo> video = VideoAt(call);
    const SceneTextureSlot* slot = TextureAt(call, 1);
    if (video == nullptr || slot == nullptr) {
        return -1;
    }
    SceneRecord& scene = TextureScene(call);
    const int width = slot->picture->width, height = slot->picture->height;
    if (video->cacheWidth != width || video->cacheHeight != height) {
        ResetVideoFrameCache(*video, width, height);
    }
    const auto count = static_cast<int>(video->frames.size());
    const int frame = (call.Int(2) % count + count) % count;
    const bool isFirst = !std::exchange(video->firstFrameDone, true);

    std::shared_ptr<const std::vector<uint8_t>> pixels = CachedVideoFrame(*video, frame);
    const bool isCached = pixels != nullptr;
    if (!isCached && isFirst) {
        std::vector<uint8_t> first = isDirect ? std::vector<uint8_t>(ByteCount(width, height, 4))
                                              : DecodeVideoFrame(*video, frame, width, height);
        pixels = std::make_shared<const std::vector<uint8_t>>(first);
        if (!isDirect) {
            CacheVideoFrame(*video, frame, std::move(first));
        }
    }
    if (pixels != nullptr) {
        FillTexture(scene, call.Int(1), *pixels);
    }
    if (isDirect && pixels != nullptr) {
        const TextureSceneScope scope(call, TextureScene(call));
        UploadSceneTexture(scene, call.Int(1));
        scene.slotExtras[call.Int(1)].pixelsChanged = false;
    }
    if (!isCached && (isDirect || !isFirst)) {
        StartVideoFrame(call, video, frame);
    }
    return 0;
}

template <bool areShares>
int32_t MapVideoFrame(ScriptCall& call) {
    const std::shared_ptr<ScriptVideo> video = VideoAt(call);
    SceneTextureSlot* slot = TextureAt(call, 1);
    if (video == nullptr || slot == nullptr) {
        return -1;
    }
    const int frame = std::max(call.Int(2) % static_cast<int>(video->frames.size()), 0);
    ImageBuffer picture;
    if (!ReadVideoFrame(*video, frame, picture)) {
        return -1;
    }
    MapFrame<areShares>(call, *slot, picture, false);
    return 0;
}

// Frames that are being decoded keep what they need.
int32_t FreeVideo(ScriptCall& call) {
    if (std::shared_ptr<ScriptVideo>* slot = VideoSlot(call)) {
        slot->reset();
    }
    return 0;
}

int32_t FreeAllVideos(ScriptCall& call) {
    RunShare<ScriptAnimations>(call).videos = {};
    return 0;
}

// Shown when the script says so.
int32_t ClearTexture(ScriptCall& call) {
    SceneTextureSlot* slot = TextureAt(call, 0);
    if (slot == nullptr) {
        return -1;
    }
    ImageBuffer& picture = PixelsToFill(*slot);
    std::ranges::fill(picture.pixels, 0);
    picture.hasAlpha = true;
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"loadGIF", LoadGif},
    {"numframeGIF", FindGifFrame},
    {"frameGIF", ShowGifFrame<GifAlpha::Opaque>},
    {"frameAlphaDarkGIF", ShowGifFrame<GifAlpha::Brightness>},
    {"frameGIFAlpha", ShowGifFrame<GifAlpha::Given>},
    {"frameGIFBump", ShowGifHeights},
    {"frameGIFMap", MapGifFrame<false>},
    {"frameGIFMapFloats", MapGifFrame<true>},
    {"freeGIF", FreeGif},
    {"freeAllGIFs", FreeAllGifs},
    {"loadVideo", LoadVideo},
    {"nbFramesVideo", CountVideoFrames},
    {"frameVideo", ShowVideoFrame<false>},
    {"frameVideoDirect", ShowVideoFrame<true>, Gate::Device},
    {"frameVideoMap", MapVideoFrame<false>},
    {"frameVideoMapFloats", MapVideoFrame<true>},
    {"freeVideo", FreeVideo},
    {"freeAllVideos", FreeAllVideos},
    {"frameClear", ClearTexture},
};

} // namespace

void BindTexturesAnimationFunctions(Session& session) {
    BindHandlers(session, handlers);
}
