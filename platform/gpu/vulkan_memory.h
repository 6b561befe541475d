#pragma once

// GPU memory. Drivers allow only a few thousand allocations, so objects share large blocks.

#include <vulkan/vulkan.h>

#include <cstddef>
#include <map>
#include <memory>
#include <optional>
#include <vector>

// The free parts of a block.
class FreeRanges {
public:
    explicit FreeRanges(uint64_t size) : total(size), ranges{{0, size}} {}

    // Where the new part begins; nothing: no room. The alignment is a power of two.
    std::optional<uint64_t> Take(uint64_t size, uint64_t alignment);
    void Give(uint64_t offset, uint64_t size);
    bool AllFree() const;

private:
    uint64_t total;
    std::map<uint64_t, uint64_t> ranges; // sizes by offset; neighbours never touch
};

enum class MemoryUse {
    Gpu,     // only the GPU reads and writes
    Upload,  // the processor writes, the GPU reads
    ReadBack // the GPU writes, the processor reads
};

struct MemoryBlock {
    VkDeviceMemory memory = VK_NULL_HANDLE;
    std::byte* mapped = nullptr; // of memory that the processor sees
    uint32_t type = 0;
    bool forImages = false; // images and buffers must keep a distance: they get separate blocks
    FreeRanges free;
};

struct MemoryPiece {
    MemoryBlock* block = nullptr; // null: no memory
    uint64_t offset = 0;
    uint64_t size = 0;
};

class VulkanMemory {
public:
    VulkanMemory(VkPhysicalDevice physicalDevice, VkDevice device);
    ~VulkanMemory();

    MemoryPiece Allocate(const VkMemoryRequirements& needs, MemoryUse use, bool forImage);
    void Free(const MemoryPiece& piece);

private:
    MemoryBlock* AddBlock(uint64_t size, uint32_t type, bool forImages);

    VkDevice device;
    VkPhysicalDeviceMemoryProperties properties{};
    std::vector<std::unique_ptr<MemoryBlock>> blocks;
};
