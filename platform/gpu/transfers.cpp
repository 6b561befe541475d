// Making objects, and moving data between them and the processor.

#include <algorithm>
#include <bit>
#include <limits>

#include "platform/gpu/gpu_checks.h"
#include "platform/gpu/vulkan_device.h"

namespace {

// Uploads wait in memory that the processor sees. Beyond this much the GPU takes them at once.
constexpr uint64_t mostStaged = 64 << 20;

// Makes the GPU finish what it does with buffers before a copy, or the other way round.
void SeparateCopyFromDraws(VkCommandBuffer commands, bool copyComesFirst) {
    constexpr VkPipelineStageFlags2 copyStage = VK_PIPELINE_STAGE_2_COPY_BIT;
    constexpr VkAccessFlags2 copyAccess = VK_ACCESS_2_TRANSFER_WRITE_BIT;
    constexpr VkPipelineStageFlags2 drawStage = VK_PIPELINE_STAGE_2_VERTEX_INPUT_BIT;
    constexpr VkAccessFlags2 drawAccess =
        VK_ACCESS_2_VERTEX_ATTRIBUTE_READ_BIT | VK_ACCESS_2_INDEX_READ_BIT;
    const VkMemoryBarrier2 barrier{.sType = VK_STRUCTURE_TYPE_MEMORY_BARRIER_2,
                                   .srcStageMask = copyComesFirst ? copyStage : drawStage,
                                   .srcAccessMask = copyComesFirst ? copyAccess : drawAccess,
                                   .dstStageMask = copyComesFirst ? drawStage : copyStage,
                                   .dstAccessMask = copyComesFirst ? drawAccess : copyAccess};
    const VkDependencyInfo info{.sType = VK_STRUCTURE_TYPE_DEPENDENCY_INFO,
                                .memoryBarrierCount = 1,
                                .pMemoryBarriers = &barrier};
    vkCmdPipelineBarrier2(commands, &info);
}

bool CanStretchDepth(const VulkanContext& context) {
    constexpr VkFormatFeatureFlags needed =
        VK_FORMAT_FEATURE_BLIT_SRC_BIT | VK_FORMAT_FEATURE_BLIT_DST_BIT;
    VkFormatProperties properties;
    vkGetPhysicalDeviceFormatProperties(context.physicalDevice, context.depthFormat, &properties);
    return (properties.optimalTilingFeatures & needed) == needed;
}

VkBufferImageCopy PixelCopy(uint64_t bufferOffset, int level, const GpuRect& area) {
    return {
        .bufferOffset = bufferOffset,
        .imageSubresource = {VK_IMAGE_ASPECT_COLOR_BIT, static_cast<uint32_t>(level), 0, 1},
        .imageOffset = {area.x, area.y, 0},
        .imageExtent = {static_cast<uint32_t>(area.width), static_cast<uint32_t>(area.height), 1}};
}

} // namespace

std::unique_ptr<GpuBuffer> VulkanDevice::CreateBuffer(std::span<const std::byte> data) {
    if (data.size() > std::numeric_limits<uint32_t>::max()) {
        return nullptr;
    }
    const auto size = static_cast<uint32_t>(std::max<size_t>(data.size(), 4));
    std::unique_ptr<VulkanBuffer> buffer = CreateVulkanBuffer(context, size, MemoryUse::Gpu);
    if (buffer == nullptr || !UpdateBuffer(*buffer, 0, data)) {
        return nullptr;
    }
    buffer->size = static_cast<uint32_t>(data.size());
    return buffer;
}

bool VulkanDevice::UpdateBuffer(GpuBuffer& buffer, uint32_t offset,
                                std::span<const std::byte> data) {
    if (!FitsBuffer(buffer, offset, data)) {
        return false;
    }
    if (data.empty()) {
        return true;
    }
    const GpuSlice staged = Stage(data);
    if (staged.buffer == nullptr) {
        return false;
    }
    CloseTarget();
    VkCommandBuffer commands = Frame().commands;
    SeparateCopyFromDraws(commands, false);
    const VkBufferCopy copy{staged.offset, offset, data.size()};
    vkCmdCopyBuffer(commands, static_cast<const VulkanBuffer*>(staged.buffer)->handle,
                    static_cast<VulkanBuffer&>(buffer).handle, 1, &copy);
    SeparateCopyFromDraws(commands, true);
    return true;
}

std::unique_ptr<GpuTexture> VulkanDevice::CreateTexture(int width, int height, int levels) {
    auto texture = CreateColorImage(width, height, levels, 0);
    context->filters.last = texture != nullptr ? texture->image.view : VK_NULL_HANDLE;
    return texture;
}

std::unique_ptr<GpuTarget> VulkanDevice::CreateTarget(int width, int height) {
    auto target = std::make_unique<VulkanTarget>(context);
    target->color = CreateColorImage(width, height, 1, VK_IMAGE_USAGE_COLOR_ATTACHMENT_BIT);
    if (target->color == nullptr ||
        !CreateVulkanImage(target->depth, {.format = context->depthFormat,
                                           .usage = VK_IMAGE_USAGE_DEPTH_STENCIL_ATTACHMENT_BIT |
                                                    VK_IMAGE_USAGE_TRANSFER_SRC_BIT |
                                                    VK_IMAGE_USAGE_TRANSFER_DST_BIT,
                                           .aspects = depthAspects,
                                           .width = width,
                                           .height = height})) {
        return nullptr;
    }
    ChangeUse(Frame().commands, target->depth.handle, newUse, depthUse, {depthAspects});
    Clear(*target, {.depth = 1.0f, .stencil = uint8_t{0}});
    return target;
}

bool VulkanDevice::UpdateTexture(GpuTexture& texture, int level, const GpuRect& area,
                                 std::span<const uint8_t> pixels) {
    if (!FitsTexture(texture, level, area, pixels)) {
        return false;
    }
    if (pixels.empty()) {
        return true;
    }
    const GpuSlice staged = Stage(std::as_bytes(pixels));
    if (staged.buffer == nullptr) {
        return false;
    }
    CloseTarget();
    VkCommandBuffer commands = Frame().commands;
    VkImage image = static_cast<VulkanTexture&>(texture).image.handle;
    context->filters.last = static_cast<VulkanTexture&>(texture).image.view;
    ChangeUse(commands, image, sampledUse, copyToUse);
    const VkBufferImageCopy copy = PixelCopy(staged.offset, level, area);
    vkCmdCopyBufferToImage(commands, static_cast<const VulkanBuffer*>(staged.buffer)->handle, image,
                           copyToUse.layout, 1, &copy);
    ChangeUse(commands, image, copyToUse, sampledUse);
    return true;
}

std::optional<std::vector<uint8_t>> VulkanDevice::ReadTexture(const GpuTexture& texture,
                                                              int level) {
    if (level < 0 || level >= texture.levels) {
        return std::nullopt;
    }
    const GpuRect area = LevelArea(texture, level);
    const size_t size = size_t{4} * area.width * area.height;
    const std::unique_ptr<VulkanBuffer> buffer =
        CreateVulkanBuffer(context, static_cast<uint32_t>(size), MemoryUse::ReadBack);
    if (buffer == nullptr) {
        return std::nullopt;
    }
    CloseTarget();
    VkCommandBuffer commands = Frame().commands;
    VkImage image = static_cast<const VulkanTexture&>(texture).image.handle;
    context->filters.last = static_cast<const VulkanTexture&>(texture).image.view;
    ChangeUse(commands, image, sampledUse, copyFromUse);
    const VkBufferImageCopy copy = PixelCopy(0, level, area);
    vkCmdCopyImageToBuffer(commands, image, copyFromUse.layout, buffer->handle, 1, &copy);
    ChangeUse(commands, image, copyFromUse, sampledUse);
    const VkMemoryBarrier2 barrier{.sType = VK_STRUCTURE_TYPE_MEMORY_BARRIER_2,
                                   .srcStageMask = VK_PIPELINE_STAGE_2_COPY_BIT,
                                   .srcAccessMask = VK_ACCESS_2_TRANSFER_WRITE_BIT,
                                   .dstStageMask = VK_PIPELINE_STAGE_2_HOST_BIT,
                                   .dstAccessMask = VK_ACCESS_2_HOST_READ_BIT};
    const VkDependencyInfo info{.sType = VK_STRUCTURE_TYPE_DEPENDENCY_INFO,
                                .memoryBarrierCount = 1,
                                .pMemoryBarriers = &barrier};
    vkCmdPipelineBarrier2(commands, &info);
    SubmitAndWait();
    if (context->status == GpuStatus::DeviceLost) {
        return std::nullopt;
    }
    const auto* pixels = std::bit_cast<const uint8_t*>(buffer->Mapped());
    return std::vector<uint8_t>(pixels, pixels + size);
}

GpuSlice VulkanDevice::PushData(std::span<const std::byte> data) {
    return Frame().pushed.Push(data);
}

bool VulkanDevice::CopyDepthWithin(const GpuTarget& from, GpuTarget& to, const DepthCopy& copy) {
    const auto& [a, b] = copy;
    const int width = a.x2 - a.x1, height = a.y2 - a.y1;
    const bool isPlain = width > 0 && height > 0 && b.x2 - b.x1 == width && b.y2 - b.y1 == height;
    if (!isPlain && !CanStretchDepth(*context)) {
        return false;
    }
    CloseTarget();
    VkCommandBuffer commands = Frame().commands;
    VkImage source = static_cast<const VulkanTarget&>(from).depth.handle;
    VkImage target = static_cast<VulkanTarget&>(to).depth.handle;
    ChangeUse(commands, source, depthUse, copyFromUse, {depthAspects});
    ChangeUse(commands, target, depthUse, copyToUse, {depthAspects});
    const VkImageSubresourceLayers all{depthAspects, 0, 0, 1};
    if (isPlain) {
        const VkImageCopy region{
            .srcSubresource = all,
            .srcOffset = {a.x1, a.y1, 0},
            .dstSubresource = all,
            .dstOffset = {b.x1, b.y1, 0},
            .extent = {static_cast<uint32_t>(width), static_cast<uint32_t>(height), 1}};
        vkCmdCopyImage(commands, source, copyFromUse.layout, target, copyToUse.layout, 1, &region);
    } else {
        const VkImageBlit region{.srcSubresource = all,
                                 .srcOffsets = {{a.x1, a.y1, 0}, {a.x2, a.y2, 1}},
                                 .dstSubresource = all,
                                 .dstOffsets = {{b.x1, b.y1, 0}, {b.x2, b.y2, 1}}};
        vkCmdBlitImage(commands, source, copyFromUse.layout, target, copyToUse.layout, 1, &region,
                       VK_FILTER_NEAREST);
    }
    ChangeUse(commands, source, copyFromUse, depthUse, {depthAspects});
    ChangeUse(commands, target, copyToUse, depthUse, {depthAspects});
    return true;
}

std::shared_ptr<const GpuTexture> VulkanDevice::CopyWithLevels(const GpuTexture& picture) {
    const auto& source = static_cast<const VulkanTexture&>(picture);
    LevelsOfPicture<VulkanTexture>& all = source.all;
    if (!all.isOld) {
        return all.copy;
    }
    if (all.copy == nullptr) {
        all.copy = CreateColorImage(picture.width, picture.height, CountLevels(picture), 0);
    }
    if (all.copy == nullptr) {
        return nullptr;
    }
    all.isOld = false;
    context->filters.Share(source.image.view, all.copy->image.view);
    CloseTarget();
    VkCommandBuffer commands = Frame().commands;
    VkImage target = all.copy->image.handle;
    const auto halve = [&](int level) {
        const GpuRect large = LevelArea(*all.copy, level), small = LevelArea(*all.copy, level + 1);
        const auto number = static_cast<uint32_t>(level);
        const VkImageBlit region{.srcSubresource = {VK_IMAGE_ASPECT_COLOR_BIT, number, 0, 1},
                                 .srcOffsets = {{0, 0, 0}, {large.width, large.height, 1}},
                                 .dstSubresource = {VK_IMAGE_ASPECT_COLOR_BIT, number + 1, 0, 1},
                                 .dstOffsets = {{0, 0, 0}, {small.width, small.height, 1}}};
        vkCmdBlitImage(commands, target, copyFromUse.layout, target, copyToUse.layout, 1, &region,
                       VK_FILTER_LINEAR);
    };
    ChangeUse(commands, source.image.handle, sampledUse, copyFromUse);
    ChangeUse(commands, target, sampledUse, copyToUse);
    const VkImageSubresourceLayers whole{VK_IMAGE_ASPECT_COLOR_BIT, 0, 0, 1};
    const VkImageCopy region{
        .srcSubresource = whole,
        .dstSubresource = whole,
        .extent = {static_cast<uint32_t>(picture.width), static_cast<uint32_t>(picture.height), 1}};
    vkCmdCopyImage(commands, source.image.handle, copyFromUse.layout, target, copyToUse.layout, 1,
                   &region);
    ChangeUse(commands, source.image.handle, copyFromUse, sampledUse);
    const int last = all.copy->levels - 1;
    for (int level = 0; level < last; level++) {
        const ImagePart part = {.firstLevel = static_cast<uint32_t>(level), .levels = 1};
        ChangeUse(commands, target, copyToUse, copyFromUse, part);
        halve(level);
        ChangeUse(commands, target, copyFromUse, sampledUse, part);
    }
    ChangeUse(commands, target, copyToUse, sampledUse,
              {.firstLevel = static_cast<uint32_t>(last), .levels = 1});
    return all.copy;
}

std::unique_ptr<VulkanTexture> VulkanDevice::CreateColorImage(int width, int height, int levels,
                                                              VkImageUsageFlags usage) {
    if (!IsTextureSize(*this, width, height, levels)) {
        return nullptr;
    }
    auto texture = std::make_unique<VulkanTexture>(context);
    texture->width = width;
    texture->height = height;
    texture->levels = levels;
    if (!CreateVulkanImage(texture->image, {.usage = usage | VK_IMAGE_USAGE_SAMPLED_BIT |
                                                     VK_IMAGE_USAGE_TRANSFER_SRC_BIT |
                                                     VK_IMAGE_USAGE_TRANSFER_DST_BIT,
                                            .width = width,
                                            .height = height,
                                            .levels = levels})) {
        return nullptr;
    }
    CloseTarget();
    VkCommandBuffer commands = Frame().commands;
    ChangeUse(commands, texture->image.handle, newUse, copyToUse);
    const VkClearColorValue transparentBlack{};
    const VkImageSubresourceRange all{VK_IMAGE_ASPECT_COLOR_BIT, 0, VK_REMAINING_MIP_LEVELS, 0, 1};
    vkCmdClearColorImage(commands, texture->image.handle, copyToUse.layout, &transparentBlack, 1,
                         &all);
    ChangeUse(commands, texture->image.handle, copyToUse, sampledUse);
    return texture;
}

GpuSlice VulkanDevice::Stage(std::span<const std::byte> data) {
    if (Frame().staging.TotalSize() > mostStaged) {
        SubmitAndWait();
    }
    return Frame().staging.Push(data);
}
