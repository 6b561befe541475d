#include "platform/gpu/vulkan_memory.h"

#include <algorithm>

namespace {

constexpr uint64_t blockSize = 64 << 20;
constexpr uint64_t largestShared = blockSize / 4; // what is larger gets a block of its own
constexpr uint64_t grain = 256; // else thousands of tiny gaps would have to be searched

// The first memory type that has all the flags.
std::optional<uint32_t> FindType(const VkPhysicalDeviceMemoryProperties& properties,
                                 uint32_t allowedTypes, VkMemoryPropertyFlags flags) {
    for (uint32_t i = 0; i < properties.memoryTypeCount; i++) {
        if ((allowedTypes >> i & 1) != 0 &&
            (properties.memoryTypes[i].propertyFlags & flags) == flags) {
            return i;
        }
    }
    return std::nullopt;
}

std::optional<uint32_t> ChooseType(const VkPhysicalDeviceMemoryProperties& properties,
                                   uint32_t allowedTypes, MemoryUse use) {
    constexpr VkMemoryPropertyFlags visible =
        VK_MEMORY_PROPERTY_HOST_VISIBLE_BIT | VK_MEMORY_PROPERTY_HOST_COHERENT_BIT;
    std::optional<uint32_t> type;
    if (use == MemoryUse::Gpu) {
        type = FindType(properties, allowedTypes, VK_MEMORY_PROPERTY_DEVICE_LOCAL_BIT);
        return type ? type : FindType(properties, allowedTypes, 0);
    }
    if (use == MemoryUse::ReadBack) {
        type = FindType(properties, allowedTypes, visible | VK_MEMORY_PROPERTY_HOST_CACHED_BIT);
    }
    return type ? type : FindType(properties, allowedTypes, visible);
}

} // namespace

std::optional<uint64_t> FreeRanges::Take(uint64_t size, uint64_t alignment) {
    for (auto range = ranges.begin(); range != ranges.end(); ++range) {
        const auto [begin, length] = *range;
        const uint64_t offset = (begin + alignment - 1) & ~(alignment - 1);
        if (offset + size > begin + length) {
            continue;
        }
        ranges.erase(range);
        if (offset > begin) {
            ranges[begin] = offset - begin;
        }
        if (offset + size < begin + length) {
            ranges[offset + size] = begin + length - offset - size;
        }
        return offset;
    }
    return std::nullopt;
}

void FreeRanges::Give(uint64_t offset, uint64_t size) {
    auto next = ranges.lower_bound(offset);
    if (next != ranges.end() && next->first == offset + size) {
        size += next->second;
        next = ranges.erase(next);
    }
    if (next != ranges.begin()) {
        auto previous = std::prev(next);
        if (previous->first + previous->second == offset) {
            previous->second += size;
            return;
        }
    }
    ranges[offset] = size;
}

bool FreeRanges::AllFree() const {
    return ranges.size() == 1 && ranges.begin()->second == total;
}

VulkanMemory::VulkanMemory(VkPhysicalDevice physicalDevice, VkDevice device) : device(device) {
    vkGetPhysicalDeviceMemoryProperties(physicalDevice, &properties);
}

VulkanMemory::~VulkanMemory() {
    for (const auto& block : blocks) {
        vkFreeMemory(device, block->memory, nullptr);
    }
}

MemoryPiece VulkanMemory::Allocate(const VkMemoryRequirements& needs, MemoryUse use,
                                   bool forImage) {
    const std::optional<uint32_t> type = ChooseType(properties, needs.memoryTypeBits, use);
    if (!type) {
        return {};
    }
    const uint64_t size = (needs.size + grain - 1) & ~(grain - 1);
    if (size <= largestShared) {
        for (const auto& block : blocks) {
            if (block->type != *type || block->forImages != forImage) {
                continue;
            }
            if (const auto offset = block->free.Take(size, needs.alignment)) {
                return {block.get(), *offset, size};
            }
        }
    }
    MemoryBlock* block = size <= largestShared ? AddBlock(blockSize, *type, forImage) : nullptr;
    if (block == nullptr) {
        block = AddBlock(size, *type, forImage);
    }
    if (block == nullptr) {
        return {};
    }
    return {block, *block->free.Take(size, needs.alignment), size};
}

void VulkanMemory::Free(const MemoryPiece& piece) {
    if (piece.block == nullptr) {
        return;
    }
    piece.block->free.Give(piece.offset, piece.size);
    if (!piece.block->free.AllFree()) {
        return;
    }
    // One empty shared block of each kind stays for the next object.
    const bool spare = std::any_of(blocks.begin(), blocks.end(), [&](const auto& other) {
        return other.get() != piece.block && other->type == piece.block->type &&
               other->forImages == piece.block->forImages && other->free.AllFree();
    });
    if (spare || piece.size > largestShared) {
        vkFreeMemory(device, piece.block->memory, nullptr);
        std::erase_if(blocks, [&](const auto& block) { return block.get() == piece.block; });
    }
}

MemoryBlock* VulkanMemory::AddBlock(uint64_t size, uint32_t type, bool forImages) {
    const VkMemoryAllocateInfo info{.sType = VK_STRUCTURE_TYPE_MEMORY_ALLOCATE_INFO,
                                    .allocationSize = size,
                                    .memoryTypeIndex = type};
    VkDeviceMemory memory = VK_NULL_HANDLE;
    if (vkAllocateMemory(device, &info, nullptr, &memory) != VK_SUCCESS) {
        return nullptr;
    }
    void* mapped = nullptr;
    const bool visible =
        (properties.memoryTypes[type].propertyFlags & VK_MEMORY_PROPERTY_HOST_VISIBLE_BIT) != 0;
    if (visible && vkMapMemory(device, memory, 0, VK_WHOLE_SIZE, 0, &mapped) != VK_SUCCESS) {
        vkFreeMemory(device, memory, nullptr);
        return nullptr;
    }
    blocks.push_back(std::make_unique<MemoryBlock>(
        MemoryBlock{memory, static_cast<std::byte*>(mapped), type, forImages, FreeRanges(size)}));
    return blocks.back().get();
}
