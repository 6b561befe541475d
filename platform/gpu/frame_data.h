#pragma once

// Data that the GPU reads during one frame only, packed into buffers that serve again and again.

#include "platform/gpu/vulkan_objects.h"

class FrameData {
public:
    explicit FrameData(std::shared_ptr<VulkanContext> context);

    // No buffer in the result: no memory.
    GpuSlice Push(std::span<const std::byte> data);

    // The GPU is done with everything. Buffers that weren't needed since the last call are let go.
    void Reset();

    uint64_t TotalSize() const;

private:
    bool NextBuffer(uint64_t room);

    std::shared_ptr<VulkanContext> context;
    uint64_t alignment;
    std::vector<std::unique_ptr<VulkanBuffer>> buffers;
    size_t usedBuffers = 0; // the last of them is being filled
    uint64_t filled = 0;    // bytes of it
};
