#pragma once

// Copies the depth and the stencil of one target into another.

#include <optional>

#include "platform/gpu/gpu.h"

// Two opposite corners of a rectangle, in any order. Rows count from the top.
struct GpuCorners {
    int x1 = 0, y1 = 0;
    int x2 = 0, y2 = 0;

    bool operator==(const GpuCorners&) const = default;
};

struct DepthCopy {
    GpuCorners from, to;
};

// Stretches the part of one target to a place on the other; corners in another order mirror it.
// Pixels that either target lacks are left out. False: the device can't, or it is the same target.
[[nodiscard]] bool CopyDepth(GpuDevice& device, const GpuTarget& from, GpuTarget& to,
                             const DepthCopy& copy);

// ---- For devices

// What they implement beside GpuDevice, for copies that lie on both targets.
struct DepthCopier {
    virtual ~DepthCopier() = default;
    [[nodiscard]] virtual bool CopyDepthWithin(const GpuTarget& from, GpuTarget& to,
                                               const DepthCopy& copy) = 0;
};

// The part of the copy that both targets have. None: nothing is left.
std::optional<DepthCopy> ClipDepthCopy(const DepthCopy& copy, const GpuTexture& from,
                                       const GpuTexture& to);
