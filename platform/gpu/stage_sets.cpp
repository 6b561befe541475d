#include "platform/gpu/stage_sets.h"

#include <algorithm>
#include <bit>
#include <type_traits>

#include "platform/shaders/hlsl.h"

namespace {

constexpr uint32_t setsPerPool = 256;

} // namespace

size_t StageKeyHash::operator()(const StageKey& key) const {
    static_assert(std::has_unique_object_representations_v<StageKey>);
    uint64_t hash = 0;
    for (const uint64_t word : std::bit_cast<std::array<uint64_t, sizeof(StageKey) / 8>>(key)) {
        hash = std::rotl((hash ^ word) * 0x9E3779B97F4A7C15, 29);
    }
    return hash;
}

VkDeviceSize ConstantWindow(uint32_t size) {
    constexpr uint32_t smallest = 256;
    return std::bit_ceil(std::clamp<uint32_t>(size, smallest, gpuConstantBytes));
}

VkDescriptorSetLayout CreateStageLayout(VulkanContext& context, VkShaderStageFlags stage) {
    std::vector<VkDescriptorSetLayoutBinding> bindings = {
        {0, VK_DESCRIPTOR_TYPE_UNIFORM_BUFFER_DYNAMIC, 1, stage, nullptr}};
    for (uint32_t i = 0; i < gpuTextureCount; i++) {
        bindings.push_back(
            {textureBinding + i, VK_DESCRIPTOR_TYPE_SAMPLED_IMAGE, 1, stage, nullptr});
        bindings.push_back({samplerBinding + i, VK_DESCRIPTOR_TYPE_SAMPLER, 1, stage, nullptr});
    }
    const VkDescriptorSetLayoutCreateInfo info{
        .sType = VK_STRUCTURE_TYPE_DESCRIPTOR_SET_LAYOUT_CREATE_INFO,
        .bindingCount = static_cast<uint32_t>(bindings.size()),
        .pBindings = bindings.data()};
    VkDescriptorSetLayout layout = VK_NULL_HANDLE;
    Succeeded(context, vkCreateDescriptorSetLayout(context.device, &info, nullptr, &layout));
    return layout;
}

StageSets::StageSets(std::shared_ptr<VulkanContext> context, VkDescriptorSetLayout layout)
    : context(std::move(context)), layout(layout) {}

StageSets::~StageSets() {
    for (VkDescriptorPool pool : pools) {
        vkDestroyDescriptorPool(context->device, pool, nullptr);
    }
}

VkDescriptorSet StageSets::Find(const StageKey& key) {
    const auto found = sets.find(key);
    if (found != sets.end()) {
        return found->second;
    }
    VkDescriptorSet set = Allocate();
    if (set == VK_NULL_HANDLE) {
        return VK_NULL_HANDLE;
    }
    const VkDescriptorBufferInfo constants{key.constants, 0, key.constantWindow};
    std::array<VkDescriptorImageInfo, gpuTextureCount> textures, samplers;
    for (size_t i = 0; i < textures.size(); i++) {
        textures[i] = {VK_NULL_HANDLE, key.textures[i], VK_IMAGE_LAYOUT_SHADER_READ_ONLY_OPTIMAL};
        const bool isOther = (key.otherTextures >> i & 1) != 0;
        samplers[i] = {isOther ? key.otherSampler : key.sampler, VK_NULL_HANDLE,
                       VK_IMAGE_LAYOUT_UNDEFINED};
    }
    // Textures stand at neighbouring bindings, so one write runs on through all of them. So do
    // samplers.
    const VkWriteDescriptorSet writes[] = {
        {.sType = VK_STRUCTURE_TYPE_WRITE_DESCRIPTOR_SET,
         .dstSet = set,
         .dstBinding = 0,
         .descriptorCount = 1,
         .descriptorType = VK_DESCRIPTOR_TYPE_UNIFORM_BUFFER_DYNAMIC,
         .pBufferInfo = &constants},
        {.sType = VK_STRUCTURE_TYPE_WRITE_DESCRIPTOR_SET,
         .dstSet = set,
         .dstBinding = samplerBinding,
         .descriptorCount = gpuTextureCount,
         .descriptorType = VK_DESCRIPTOR_TYPE_SAMPLER,
         .pImageInfo = samplers.data()},
        {.sType = VK_STRUCTURE_TYPE_WRITE_DESCRIPTOR_SET,
         .dstSet = set,
         .dstBinding = textureBinding,
         .descriptorCount = gpuTextureCount,
         .descriptorType = VK_DESCRIPTOR_TYPE_SAMPLED_IMAGE,
         .pImageInfo = textures.data()}};
    vkUpdateDescriptorSets(context->device, std::size(writes), writes, 0, nullptr);
    sets.emplace(key, set);
    return set;
}

VkDescriptorSet StageSets::Allocate() {
    if (sets.size() == pools.size() * setsPerPool) {
        const VkDescriptorPoolSize sizes[] = {
            {VK_DESCRIPTOR_TYPE_UNIFORM_BUFFER_DYNAMIC, setsPerPool},
            {VK_DESCRIPTOR_TYPE_SAMPLER, setsPerPool * gpuTextureCount},
            {VK_DESCRIPTOR_TYPE_SAMPLED_IMAGE, setsPerPool * gpuTextureCount}};
        const VkDescriptorPoolCreateInfo info{
            .sType = VK_STRUCTURE_TYPE_DESCRIPTOR_POOL_CREATE_INFO,
            .maxSets = setsPerPool,
            .poolSizeCount = std::size(sizes),
            .pPoolSizes = sizes};
        VkDescriptorPool pool = VK_NULL_HANDLE;
        if (!Succeeded(*context, vkCreateDescriptorPool(context->device, &info, nullptr, &pool))) {
            return VK_NULL_HANDLE;
        }
        pools.push_back(pool);
    }
    const VkDescriptorSetAllocateInfo info{.sType = VK_STRUCTURE_TYPE_DESCRIPTOR_SET_ALLOCATE_INFO,
                                           .descriptorPool = pools[sets.size() / setsPerPool],
                                           .descriptorSetCount = 1,
                                           .pSetLayouts = &layout};
    VkDescriptorSet set = VK_NULL_HANDLE;
    Succeeded(*context, vkAllocateDescriptorSets(context->device, &info, &set));
    return set;
}

void StageSets::Reset() {
    for (VkDescriptorPool pool : pools) {
        vkResetDescriptorPool(context->device, pool, 0);
    }
    sets.clear();
}
