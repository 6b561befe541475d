#pragma once

// Pictures of targets have one level. Surfaces that may be far away show a copy that has all.

#include "platform/gpu/gpu.h"

// The copy, which is made anew when something was drawn into the target since. The picture itself:
// the device can't.
std::shared_ptr<const GpuTexture> WithAllLevels(GpuDevice& device,
                                                const std::shared_ptr<const GpuTexture>& picture);

// ---- For devices

// What they implement beside GpuDevice.
struct LevelMaker {
    virtual ~LevelMaker() = default;
    // Null: no memory.
    virtual std::shared_ptr<const GpuTexture> CopyWithLevels(const GpuTexture& picture) = 0;
};

// What they keep beside a target's picture.
template <typename Texture>
struct LevelsOfPicture {
    std::shared_ptr<Texture> copy; // null: nobody has asked for it
    bool isOld = true;             // something was drawn since
};

int CountLevels(const GpuTexture& picture); // down to one pixel
