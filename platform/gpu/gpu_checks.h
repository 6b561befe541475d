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
