#pragma once

// Descriptor sets: how a shader stage is told what it reads. Draws that read the same share one.

#include <unordered_map>

#include "platform/gpu/vulkan_context.h"

struct StageKey {
    VkBuffer constants = VK_NULL_HANDLE;
    VkDeviceSize constantWindow = 0;
    VkSampler sampler = VK_NULL_HANDLE;
    VkSampler otherSampler = VK_NULL_HANDLE; // of textures with a filter of their own
    uint64_t otherTextures = 0;              // a bit for each of these
    std::array<VkImageView, gpuTextureCount> textures{};

    bool operator==(const StageKey&) const = default;
};

struct StageKeyHash {
    size_t operator()(const StageKey& key) const;
};

// How many bytes the shader sees of constants of this size: one of a few sizes, so that sets are
// shared. The software driver copies all of them for every draw.
VkDeviceSize ConstantWindow(uint32_t size);

// Null: no memory.
VkDescriptorSetLayout CreateStageLayout(VulkanContext& context, VkShaderStageFlags stage);

// The sets of one stage in one frame.
class StageSets {
public:
    StageSets(std::shared_ptr<VulkanContext> context, VkDescriptorSetLayout layout);
    StageSets(const StageSets&) = delete;
    StageSets& operator=(const StageSets&) = delete;
    ~StageSets();

    // Null: no memory.
    VkDescriptorSet Find(const StageKey& key);

    // The GPU is done with all sets.
    void Reset();

private:
    VkDescriptorSet Allocate();

    std::shared_ptr<VulkanContext> context;
    VkDescriptorSetLayout layout;
    std::unordered_map<StageKey, VkDescriptorSet, StageKeyHash> sets;
    std::vector<VkDescriptorPool> pools;
};
