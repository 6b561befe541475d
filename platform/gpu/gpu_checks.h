#pragma once

// Checks that every kind of device makes of what it is given.

#include "platform/gpu/gpu.h"

// All pixels of a level.
GpuRect LevelArea(const GpuTexture& texture, int level);

bool IsTextureSize(const GpuDevice& device, int width, int height, int levels);

// The level has the area, and there are as many pixels as it needs.
bool FitsTexture(const GpuTexture& texture, int level, const GpuRect& area,
                 std::span<const uint8_t> pixels);

bool FitsBuffer(const GpuBuffer& buffer, uint32_t offset, std::span<const std::byte> data);

// The part of the area that lies on the target.
GpuRect ClipToTarget(const std::optional<GpuRect>& area, const GpuTarget& target);

// Counts come from files: reading behind the end of the indices is refused here, a wrong index is
// harmless.
bool HasItsData(const GpuDraw& draw, const std::array<bool, 2>& readsStream);
