#pragma once

// Pictures that can be drawn into and then used as textures: the screen and up to 24 others. As a
// texture, target i has the number -(i + 1).

#include <cstdint>
#include <memory>

#include "engine/image/image_buffer.h"
#include "engine/render/target_numbers.h"
#include "platform/gpu/gpu.h"

struct RenderDevice;

struct RenderTarget {
    // Null: not created. Shadow maps keep theirs while the device shows others.
    std::shared_ptr<GpuTarget> target;
    int size = 256; // when the device creates it, square
    int width = 256;
    int height = 256;
};

// Makes the target, in place of the one that was there. False: the device can't, and the old one
// stays.
[[nodiscard]] bool CreateRenderTarget(RenderDevice& device, int index, int width, int height);
void ReleaseRenderTarget(RenderDevice& device, int index);

// The target's picture as it is now; waits for the GPU. False: there is none, or no memory.
[[nodiscard]] bool ReadRenderTarget(RenderDevice& device, int id, ImageBuffer& image);
[[nodiscard]] bool ReadTarget(RenderDevice& device, const GpuTarget* target, ImageBuffer& image);

// What draws and clears go to from now on; other ids are ignored. The viewport becomes the whole
// target, or that of the screen.
void SelectRenderTarget(RenderDevice& device, int id);
// Null: the screen has no area, the target was not created, or there is no GPU.
GpuTarget* CurrentTarget(const RenderDevice& device);

// Sizes for the targets that the device makes when it is created.
void SetRenderTargetSize(RenderDevice& device, int id, int size);
void SetRenderTargetSizeWH(RenderDevice& device, int id, int width, int height);

int CurrentTargetWidth(const RenderDevice& device);
int CurrentTargetHeight(const RenderDevice& device);
bool IsTargetScreen(const RenderDevice& device);

// Ends the drawing of a frame.
void SetScreenTarget(RenderDevice& device);

int RenderTargetTextureIndex(int id); // -1 for ids without target
// Null: there is no such target.
std::shared_ptr<const GpuTexture> RenderTargetTexture(const RenderDevice& device, int textureIndex);
