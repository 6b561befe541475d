#include "platform/gpu/vulkan_objects.h"

VulkanBuffer::~VulkanBuffer() {
    context->remains.push_back({.buffer = handle, .memory = memory});
}

VulkanImage::~VulkanImage() {
    context->filters.Forget(view);
    context->remains.push_back({.image = handle, .view = view, .memory = memory});
}

std::unique_ptr<VulkanBuffer> CreateVulkanBuffer(const std::shared_ptr<VulkanContext>& context,
                                                 uint32_t size, MemoryUse use) {
    auto buffer = std::make_unique<VulkanBuffer>(context);
    const VkBufferCreateInfo info{
        .sType = VK_STRUCTURE_TYPE_BUFFER_CREATE_INFO,
        .size = size,
        .usage = VK_BUFFER_USAGE_VERTEX_BUFFER_BIT | VK_BUFFER_USAGE_INDEX_BUFFER_BIT |
                 VK_BUFFER_USAGE_UNIFORM_BUFFER_BIT | VK_BUFFER_USAGE_TRANSFER_SRC_BIT |
                 VK_BUFFER_USAGE_TRANSFER_DST_BIT};
    if (!Succeeded(*context, vkCreateBuffer(context->device, &info, nullptr, &buffer->handle))) {
        return nullptr;
    }
    VkMemoryRequirements needs;
    vkGetBufferMemoryRequirements(context->device, buffer->handle, &needs);
    buffer->memory = context->memory->Allocate(needs, use, false);
    if (buffer->memory.block == nullptr) {
        Succeeded(*context, VK_ERROR_OUT_OF_DEVICE_MEMORY);
        return nullptr;
    }
    if (!Succeeded(*context,
                   vkBindBufferMemory(context->device, buffer->handle, buffer->memory.block->memory,
                                      buffer->memory.offset))) {
        return nullptr;
    }
    buffer->size = size;
    return buffer;
}

bool CreateVulkanImage(VulkanImage& image, const ImageOptions& options) {
    VulkanContext& context = *image.context;
    const VkImageCreateInfo info{
        .sType = VK_STRUCTURE_TYPE_IMAGE_CREATE_INFO,
        .imageType = VK_IMAGE_TYPE_2D,
        .format = options.format,
        .extent = {static_cast<uint32_t>(options.width), static_cast<uint32_t>(options.height), 1},
        .mipLevels = static_cast<uint32_t>(options.levels),
        .arrayLayers = 1,
        .samples = VK_SAMPLE_COUNT_1_BIT,
        .usage = options.usage};
    if (!Succeeded(context, vkCreateImage(context.device, &info, nullptr, &image.handle))) {
        return false;
    }
    VkMemoryRequirements needs;
    vkGetImageMemoryRequirements(context.device, image.handle, &needs);
    image.memory = context.memory->Allocate(needs, MemoryUse::Gpu, true);
    if (image.memory.block == nullptr) {
        return Succeeded(context, VK_ERROR_OUT_OF_DEVICE_MEMORY);
    }
    if (!Succeeded(context, vkBindImageMemory(context.device, image.handle,
                                              image.memory.block->memory, image.memory.offset))) {
        return false;
    }
    const VkImageViewCreateInfo view{
        .sType = VK_STRUCTURE_TYPE_IMAGE_VIEW_CREATE_INFO,
        .image = image.handle,
        .viewType = VK_IMAGE_VIEW_TYPE_2D,
        .format = options.format,
        .subresourceRange = {options.aspects, 0, VK_REMAINING_MIP_LEVELS, 0, 1}};
    return Succeeded(context, vkCreateImageView(context.device, &view, nullptr, &image.view));
}

void ChangeUse(VkCommandBuffer commands, VkImage image, const ImageUse& from, const ImageUse& to,
               const ImagePart& part) {
    const VkImageMemoryBarrier2 barrier{
        .sType = VK_STRUCTURE_TYPE_IMAGE_MEMORY_BARRIER_2,
        .srcStageMask = from.stages,
        .srcAccessMask = from.access,
        .dstStageMask = to.stages,
        .dstAccessMask = to.access,
        .oldLayout = from.layout,
        .newLayout = to.layout,
        .srcQueueFamilyIndex = VK_QUEUE_FAMILY_IGNORED,
        .dstQueueFamilyIndex = VK_QUEUE_FAMILY_IGNORED,
        .image = image,
        .subresourceRange = {part.aspects, part.firstLevel, part.levels, 0, 1}};
    const VkDependencyInfo info{.sType = VK_STRUCTURE_TYPE_DEPENDENCY_INFO,
                                .imageMemoryBarrierCount = 1,
                                .pImageMemoryBarriers = &barrier};
    vkCmdPipelineBarrier2(commands, &info);
}
