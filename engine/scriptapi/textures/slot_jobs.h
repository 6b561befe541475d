#pragma once

// Pictures on their way into a scene's texture slots: how they are written there, and the work of
// other threads on them, which is put in place between two frames.

#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "engine/game/run_shares.h"
#include "platform/jobs/jobs.h"

struct ImageBuffer;
struct SceneRecord;
struct SceneTextureSlot;

// The slot's pixels to write into: RGBA or heights, of the slot's size. Empty: there is no memory.
// The caller marks the slot as changed.
ImageBuffer& PixelsToFill(SceneTextureSlot& slot);
// Shown with the next frame. False: the slot isn't used or has another size, and stays as it was.
bool FillTexture(SceneRecord& scene, int slot, std::span<const uint8_t> rgba);
bool FillBump(SceneRecord& scene, int slot, std::span<const uint8_t> heights);

// ---- A run share of each scene: nothing lands in a scene or a game that has ended.

struct SlotJob {
    int slot = 0;
    bool isBump = false;
    std::function<void(SceneRecord&)> place;
    Job job;
};

struct SlotJobs {
    ~SlotJobs();
    std::vector<SlotJob> jobs; // those of one slot are placed in their order
};

// `work` runs on another thread and sees nothing but its own copies; `place` gets its result.
template <class Result>
void StartSlotJob(SceneRecord& scene, int slot, bool isBump, std::function<Result()> work,
                  std::function<void(SceneRecord&, Result&)> place) {
    const auto result = std::make_shared<Result>();
    SlotJob job = {
        slot, isBump, [result, place](SceneRecord& owner) { place(owner, *result); }, {}};
    job.job = StartJob([result, work](JobControl& control) {
        if (!control.cancelled) {
            *result = work();
        }
    });
    SceneRunShare<SlotJobs>(scene).jobs.push_back(std::move(job));
}

// Between frames: places what is ready.
void PlaceSlotJobs(SceneRecord& scene);
// Waits until all is placed.
void FinishSlotJobs(SceneRecord& scene);
