#include "engine/scriptapi/textures/slot_jobs.h"

#include <algorithm>

#include "engine/scene/scene_record.h"

ImageBuffer& PixelsToFill(SceneTextureSlot& slot) {
    ImageBuffer& picture = EditSlotPixels(slot);
    if (picture.pixels.empty()) {
        static_cast<void>(CreateImage(picture, picture.width, picture.height, picture.grey));
    }
    return picture;
}

bool FillTexture(SceneRecord& scene, int slot, std::span<const uint8_t> rgba) {
    if (!IsTextureSlot(slot) || !scene.textureSlots[slot].used) {
        return false;
    }
    ImageBuffer& picture = PixelsToFill(scene.textureSlots[slot]);
    if (rgba.empty() || picture.pixels.size() != rgba.size()) {
        return false;
    }
    std::ranges::copy(rgba, picture.pixels.begin());
    picture.hasAlpha = true;
    scene.slotExtras[slot].pixelsChanged = true;
    return true;
}

bool FillBump(SceneRecord& scene, int slot, std::span<const uint8_t> heights) {
    if (!IsTextureSlot(slot) || !scene.bumpSlots[slot].used) {
        return false;
    }
    ImageBuffer& picture = PixelsToFill(scene.bumpSlots[slot]);
    if (heights.empty() || picture.pixels.size() != heights.size()) {
        return false;
    }
    std::ranges::copy(heights, picture.pixels.begin());
    scene.slotExtras[slot].heightsChanged = true;
    return true;
}

SlotJobs::~SlotJobs() {
    for (SlotJob& job : jobs) {
        job.job.Cancel(); // all, before the first one is waited for
    }
}

void PlaceSlotJobs(SceneRecord& scene) {
    std::vector<SlotJob>& jobs = SceneRunShare<SlotJobs>(scene).jobs;
    std::vector<SlotJob> waiting;
    for (SlotJob& job : jobs) {
        const bool isNext = std::ranges::none_of(waiting, [&job](const SlotJob& earlier) {
            return earlier.slot == job.slot && earlier.isBump == job.isBump;
        });
        if (isNext && job.job.Done()) {
            job.place(scene);
        } else {
            waiting.push_back(std::move(job));
        }
    }
    jobs = std::move(waiting);
}

void FinishSlotJobs(SceneRecord& scene) {
    for (SlotJob& job : SceneRunShare<SlotJobs>(scene).jobs) {
        job.job.Join();
    }
    PlaceSlotJobs(scene);
}
