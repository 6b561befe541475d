#include "engine/scene/texture_loading.h"

#include <algorithm>
#include <utility>

#include "engine/image/glow.h"
#include "engine/image/slot_pictures.h"
#include "engine/render/render_device.h"
#include "engine/scene/bump_maps.h"
#include "engine/scene/scene_record.h"
#include "platform/jobs/jobs.h"
#include "platform/jobs/run_in_memory.h"

struct DecodingJob {
    enum class State { Waiting, Running, Ended };
    State state = State::Ended;
    unsigned loadFlags = 0;
    SceneTextureSlot texture, bump; // as they were when it started
    SceneTextureSlot decodedTexture, decodedBump;
    bool textureRead = true, bumpRead = true;
    bool lacksMemory = false;
    Job job; // last: it ends before what it uses
};

struct TextureLoading {
    // All are cancelled before the first one is waited for.
    ~TextureLoading() {
        for (DecodingJob& job : jobs) {
            job.job.Cancel();
        }
    }

    std::vector<DecodingJob> jobs = std::vector<DecodingJob>(textureSlotCount);
};

namespace {

constexpr int placeholderSize = 16;

bool HasPreview(const SceneTextureSlot& slot) {
    return (slot.detailsMode & 1) != 0;
}

ImageBuffer Placeholder(uint32_t color) {
    ImageBuffer picture;
    if (CreateImage(picture, placeholderSize, placeholderSize)) {
        for (size_t i = 0; i < picture.pixels.size(); i++) {
            picture.pixels[i] = static_cast<uint8_t>(i % 4 == 3 ? 255 : color >> (i % 4 * 8));
        }
    }
    return picture;
}

// To a picture without alpha of its own, whose A bytes are all the same. Readers have given it to
// most, but neither to placeholders nor to palettes.
void GivePlainAlpha(SlotPicture& picture, uint8_t alpha) {
    const std::vector<uint8_t>& pixels = picture.Held()->pixels;
    if (!picture->hasAlpha && pixels.size() >= 4 && pixels[3] != alpha) {
        FillImageAlpha(picture.EditHeld(), alpha);
    }
}

void ReportDamage(SceneRecord& scene, const char* what, int slot) {
    if (scene.device != nullptr) {
        ReportMessage(*scene.device, std::string(what) + " " + std::to_string(slot) +
                                         " of the project is damaged and can't be shown.");
    }
}

void ReportDamages(SceneRecord& scene, int slot, bool textureRead, bool bumpRead) {
    if (!textureRead) {
        ReportDamage(scene, "Texture", slot);
    }
    if (!bumpRead) {
        ReportDamage(scene, "Height map", slot);
    }
}

// Only large pictures have a preview.
void ChooseDetails(SceneTextureSlot& slot, unsigned request) {
    const bool large = slot.picture->width > 1024 && slot.picture->height > 1024;
    slot.detailsMode = static_cast<uint16_t>(large ? request : request & ~1u);
    slot.detailsState = HasPreview(slot) ? 0 : 1;
}

// Gives the slot what a job decoded, unless it got something else meanwhile.
void TakeDecoded(SceneTextureSlot& slot, const SceneTextureSlot& before,
                 SceneTextureSlot& decoded) {
    if (!slot.used || slot.picture.Held()->pixels != before.picture.Held()->pixels ||
        slot.encodedData != before.encodedData || slot.jp2Data != before.jp2Data) {
        return;
    }
    if (!decoded.used) {
        slot = {};
        return;
    }
    slot.picture = std::move(decoded.picture);
    slot.normalMap = std::move(decoded.normalMap);
    if (slot.glowMode == before.glowMode && slot.glowParam == before.glowParam &&
        slot.opacity == before.opacity) {
        slot.glowPixels = std::move(decoded.glowPixels);
    }
}

size_t StoredSize(const SceneTextureSlot& slot) {
    return slot.jp2Data.empty() ? slot.encodedData.size() : slot.jp2Data.size();
}

// The waiting slot with the largest stored copy; -1: none waits.
int NextWaitingSlot(const SceneRecord& scene) {
    int next = -1;
    for (int i = 0; i < textureSlotCount; i++) {
        if (scene.textureLoading->jobs[i].state == DecodingJob::State::Waiting &&
            (next < 0 ||
             StoredSize(scene.textureSlots[i]) > StoredSize(scene.textureSlots[next]))) {
            next = i;
        }
    }
    return next;
}

// The jobs that the pool has been given. It runs one on each of its threads, in their order.
struct Backlog {
    int jobs = 0;
    size_t storedBytes = 0;
};

void AddToBacklog(Backlog& backlog, const DecodingJob& job) {
    backlog.jobs++;
    backlog.storedBytes += StoredSize(job.texture) + StoredSize(job.bump);
}

// Enough to keep the threads at work until the next frame, and no more: other jobs wait behind
// these. With one for each thread, 400 textures take 58 frames however small they are.
bool HasRoom(const Backlog& backlog, int mostJobsEach) {
    constexpr size_t mostBytesEach = 4 << 20;
    const int threads = std::max(WorkerCount() - 1, 1);
    return backlog.jobs < threads ||
           (backlog.jobs < threads * mostJobsEach && backlog.storedBytes < threads * mostBytesEach);
}

void StartDecoding(SceneRecord& scene, int slot) {
    DecodingJob& job = scene.textureLoading->jobs[slot];
    job.state = DecodingJob::State::Running;
    job.texture = scene.textureSlots[slot];
    job.bump = scene.bumpSlots[slot];
    scene.slotExtras[slot].slotDecoded = true;
    // The job has its own copies, so the scene's slots stay the caller's.
    job.job = StartJob(
        [&job, loadFlags = job.loadFlags, glowOn = scene.glowTextures](JobControl& control) {
            job.lacksMemory = !RunInMemory([&] {
                if (job.texture.used && !control.cancelled) {
                    job.decodedTexture = job.texture;
                    job.textureRead = DecodeTextureSlot(job.decodedTexture, loadFlags, glowOn);
                }
                job.decodedBump = job.bump;
                // Heights without a copy are none of the project's: they were made meanwhile.
                if (job.bump.used && HasStoredCopy(job.bump) && !control.cancelled) {
                    job.bumpRead = DecodeBumpSlot(job.decodedBump, loadFlags);
                }
            });
        });
}

void FinishDecoding(SceneRecord& scene, int slot) {
    DecodingJob job = std::exchange(scene.textureLoading->jobs[slot], {});
    if (job.lacksMemory) { // the stored copy stays
        if (scene.device != nullptr) {
            ReportMessage(*scene.device,
                          "There is not enough memory for texture " + std::to_string(slot) + ".");
        }
        return;
    }
    TakeDecoded(scene.textureSlots[slot], job.texture, job.decodedTexture);
    TakeDecoded(scene.bumpSlots[slot], job.bump, job.decodedBump);
    ReportDamages(scene, slot, job.textureRead, job.bumpRead);
    ShowDecodedSlot(scene, slot, job.loadFlags);
}

void ContinueDecoding(SceneRecord& scene, int mostJobsEach) {
    Backlog backlog;
    for (int i = 0; i < textureSlotCount; i++) {
        const DecodingJob& job = scene.textureLoading->jobs[i];
        if (job.state == DecodingJob::State::Running && job.job.Done()) {
            FinishDecoding(scene, i);
        } else if (job.state == DecodingJob::State::Running) {
            AddToBacklog(backlog, job);
        }
    }

    int next = NextWaitingSlot(scene);
    for (; next >= 0 && HasRoom(backlog, mostJobsEach); next = NextWaitingSlot(scene)) {
        if (scene.slotExtras[next].slotDecoded) {
            scene.textureLoading->jobs[next].state = DecodingJob::State::Ended;
            ShowDecodedSlot(scene, next, scene.textureLoading->jobs[next].loadFlags);
        } else {
            StartDecoding(scene, next);
            AddToBacklog(backlog, scene.textureLoading->jobs[next]);
        }
    }
    if (next < 0 && backlog.jobs == 0) {
        scene.textureLoading.reset();
    }
}

} // namespace

void MakeSlotPreview(SceneTextureSlot& slot) {
    slot.preview = {};
    if (HasPreview(slot)) {
        slot.preview = *SlotPixels(slot);
        ImageResizeNearest(slot.preview, previewSize, previewSize);
    }
}

bool DecodeTextureSlot(SceneTextureSlot& slot, unsigned loadFlags, bool glowOn) {
    if (!HasStoredCopy(slot) && slot.picture.HoldsPixels()) {
        return true;
    }
    ImageBuffer picture;
    const uint8_t alpha = AlphaOfOpacity(slot.opacity);
    const bool read = LoadStoredPicture(slot, alpha, picture);
    if (!read) {
        picture = Placeholder(slot.averageColor);
    }
    DownscaleImage(picture, loadFlags);
    slot.picture = std::move(picture);
    GivePlainAlpha(slot.picture, alpha);
    slot.glowPixels.clear();
    if (!HasPreview(slot) && glowOn && (loadFlags & withoutGlowCopies) == 0) {
        slot.glowPixels = ConvertImageGamma(*slot.picture.Held(), slot.glowParam, slot.glowMode);
    }
    return read;
}

bool IsTooSmallToKeep(const SceneTextureSlot& bump) {
    return bump.picture->width <= 32 && bump.picture->height <= 32;
}

bool DecodeBumpSlot(SceneTextureSlot& slot, unsigned loadFlags) {
    if (IsTooSmallToKeep(slot)) {
        slot = {};
        return true;
    }
    ImageBuffer heights;
    if (!LoadStoredHeights(slot, heights)) {
        slot = {};
        return false;
    }
    DownscaleImage(heights, loadFlags);
    slot.picture = std::move(heights);
    slot.normalMap = {};
    if (!HasPreview(slot)) {
        slot.normalMap = {.pixels = BumpToNormalMap(*slot.picture.Held()),
                          .width = slot.picture->width,
                          .height = slot.picture->height};
    }
    return true;
}

bool DecodeSlotNow(SceneRecord& scene, int slot, unsigned loadFlags) {
    if (!IsTextureSlot(slot) || scene.slotExtras[slot].slotDecoded) {
        return false;
    }
    scene.slotExtras[slot].slotDecoded = true;
    SceneTextureSlot& texture = scene.textureSlots[slot];
    SceneTextureSlot& bump = scene.bumpSlots[slot];
    const bool textureRead =
        !texture.used || DecodeTextureSlot(texture, loadFlags, scene.glowTextures);
    const bool bumpRead = !bump.used || DecodeBumpSlot(bump, loadFlags);
    ReportDamages(scene, slot, textureRead, bumpRead);
    return texture.used;
}

void DecodeAllSlots(SceneRecord& scene, unsigned loadFlags, int firstSlot) {
    ParallelFor(textureSlotCount - firstSlot, 1,
                [&](int i, int) { DecodeSlotNow(scene, firstSlot + i, loadFlags); });
}

void ShowDecodedSlot(SceneRecord& scene, int slot, unsigned loadFlags) {
    SceneTextureSlot& texture = scene.textureSlots[slot];
    const TextureSlotExtra& extra = scene.slotExtras[slot];
    if (texture.used && texture.picture.HoldsPixels()) {
        ChooseDetails(texture, extra.textureDetailsRequest);
        if (scene.alphaOverride && extra.textureAlphaOverride >= 0 && !HasPreview(texture)) {
            FillImageAlpha(texture.picture.EditHeld(),
                           static_cast<uint8_t>(extra.textureAlphaOverride));
        } else {
            GivePlainAlpha(texture.picture, AlphaOfOpacity(texture.opacity));
        }
        MakeSlotPreview(texture);
        ShowSlotTexture(scene, slot, ShownPicture(texture));
        if (scene.glowTextures && (loadFlags & withoutGlowCopies) == 0) {
            ShowSlotGlow(scene, slot, ShownPicture(texture));
        } else if (scene.textureActions.freeTexture) {
            scene.textureActions.freeTexture(slot + glowTextureOffset); // a placeholder's
        }
    }
    SceneTextureSlot& bump = scene.bumpSlots[slot];
    if (bump.used && bump.picture.HoldsPixels()) {
        ChooseDetails(bump, extra.bumpDetailsRequest);
        MakeSlotPreview(bump);
        SetBumpMapFromHeights(scene, slot, ShownPicture(bump));
    } else if (!bump.used) {
        SetBumpMapFromHeights(scene, slot, {}); // a placeholder's
    }
}

void DeferTextures(SceneRecord& scene, unsigned loadFlags, int firstSlot) {
    if (scene.textureLoading == nullptr) {
        scene.textureLoading = std::make_shared<TextureLoading>();
    }
    std::vector<DecodingJob>& jobs = scene.textureLoading->jobs;
    // What an earlier load left of these slots is cancelled before the first one is waited for.
    for (int i = firstSlot; i < textureSlotCount; i++) {
        jobs[i].job.Cancel();
    }
    const ImageBuffer flat = {
        .pixels = std::vector<uint8_t>(size_t{1} * placeholderSize * placeholderSize, 255),
        .width = placeholderSize,
        .height = placeholderSize,
        .grey = true};
    for (int i = firstSlot; i < textureSlotCount; i++) {
        jobs[i].job = {};
        jobs[i] = {};
        const SceneTextureSlot& texture = scene.textureSlots[i];
        SceneTextureSlot& bump = scene.bumpSlots[i];
        if (bump.used && IsTooSmallToKeep(bump)) {
            bump = {}; // now, so that the texture gets flat heights with those that have none
        }
        if (!texture.used && !bump.used) {
            continue;
        }
        scene.slotExtras[i].slotDecoded = false;
        jobs[i].state = DecodingJob::State::Waiting;
        jobs[i].loadFlags = loadFlags;
        if (texture.used) {
            const ImageBuffer placeholder = Placeholder(texture.averageColor);
            ShowSlotTexture(scene, i, placeholder);
            ShowSlotGlow(scene, i, placeholder);
        }
        if (bump.used) {
            SetBumpMapFromHeights(scene, i, flat);
        }
    }
    ContinueDecoding(scene, 1); // the first picture needs the processors more
}

bool LoadDeferredTextures(SceneRecord& scene) {
    if (scene.textureLoading == nullptr) {
        return false;
    }
    constexpr int jobsOfThread = 8;
    ContinueDecoding(scene, jobsOfThread);
    return true;
}

bool IsSlotDeferred(const SceneRecord& scene, int slot) {
    return IsTextureSlot(slot) && scene.textureLoading != nullptr &&
           scene.textureLoading->jobs[slot].state != DecodingJob::State::Ended;
}
