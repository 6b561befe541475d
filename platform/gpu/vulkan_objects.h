#pragma once

// Buffers, textures and targets as Vulkan has them.

#include "platform/gpu/picture_levels.h"
#include "platform/gpu/vulkan_context.h"

struct VulkanBuffer : GpuBuffer {
    explicit VulkanBuffer(std::shared_ptr<VulkanContext> context) : context(std::move(context)) {}
    ~VulkanBuffer() override;

    std::byte* Mapped() const { return memory.block->mapped + memory.offset; }

    std::shared_ptr<VulkanContext> context;
    VkBuffer handle = VK_NULL_HANDLE;
    MemoryPiece memory;
};

struct VulkanImage {
    explicit VulkanImage(std::shared_ptr<VulkanContext> context) : context(std::move(context)) {}
    VulkanImage(const VulkanImage&) = delete;
    VulkanImage& operator=(const VulkanImage&) = delete;
    ~VulkanImage();

    std::shared_ptr<VulkanContext> context;
    VkImage handle = VK_NULL_HANDLE;
    VkImageView view = VK_NULL_HANDLE;
    MemoryPiece memory;
};

// Between the operations of the device all textures are in sampledUse, and depth images in
// depthUse.
struct VulkanTexture : GpuTexture {
    explicit VulkanTexture(std::shared_ptr<VulkanContext> context) : image(std::move(context)) {}

    VulkanImage image;
    mutable LevelsOfPicture<VulkanTexture> all; // of a target's picture
};

struct VulkanTarget : GpuTarget {
    explicit VulkanTarget(std::shared_ptr<VulkanContext> context) : depth(std::move(context)) {}

    VulkanImage depth;
};

struct ImageOptions {
    VkFormat format = VK_FORMAT_R8G8B8A8_UNORM;
    VkImageUsageFlags usage = 0;
    VkImageAspectFlags aspects = VK_IMAGE_ASPECT_COLOR_BIT;
    int width = 0;
    int height = 0;
    int levels = 1;
};

// Null or false: no memory. The buffer's size is in bytes.
std::unique_ptr<VulkanBuffer> CreateVulkanBuffer(const std::shared_ptr<VulkanContext>& context,
                                                 uint32_t size, MemoryUse use);
bool CreateVulkanImage(VulkanImage& image, const ImageOptions& options);

// What an image is used for, and so which of the GPU's steps touch it.
struct ImageUse {
    VkImageLayout layout;
    VkPipelineStageFlags2 stages;
    VkAccessFlags2 access;
};

constexpr ImageUse newUse{VK_IMAGE_LAYOUT_UNDEFINED, VK_PIPELINE_STAGE_2_NONE, VK_ACCESS_2_NONE};
constexpr ImageUse sampledUse{
    VK_IMAGE_LAYOUT_SHADER_READ_ONLY_OPTIMAL,
    VK_PIPELINE_STAGE_2_VERTEX_SHADER_BIT | VK_PIPELINE_STAGE_2_FRAGMENT_SHADER_BIT,
    VK_ACCESS_2_SHADER_SAMPLED_READ_BIT};
constexpr ImageUse copyFromUse{VK_IMAGE_LAYOUT_TRANSFER_SRC_OPTIMAL,
                               VK_PIPELINE_STAGE_2_ALL_TRANSFER_BIT, VK_ACCESS_2_TRANSFER_READ_BIT};
constexpr ImageUse copyToUse{VK_IMAGE_LAYOUT_TRANSFER_DST_OPTIMAL,
                             VK_PIPELINE_STAGE_2_ALL_TRANSFER_BIT, VK_ACCESS_2_TRANSFER_WRITE_BIT};
constexpr ImageUse drawnUse{
    VK_IMAGE_LAYOUT_COLOR_ATTACHMENT_OPTIMAL, VK_PIPELINE_STAGE_2_COLOR_ATTACHMENT_OUTPUT_BIT,
    VK_ACCESS_2_COLOR_ATTACHMENT_READ_BIT | VK_ACCESS_2_COLOR_ATTACHMENT_WRITE_BIT};
constexpr ImageUse depthUse{
    VK_IMAGE_LAYOUT_DEPTH_STENCIL_ATTACHMENT_OPTIMAL,
    VK_PIPELINE_STAGE_2_EARLY_FRAGMENT_TESTS_BIT | VK_PIPELINE_STAGE_2_LATE_FRAGMENT_TESTS_BIT,
    VK_ACCESS_2_DEPTH_STENCIL_ATTACHMENT_READ_BIT | VK_ACCESS_2_DEPTH_STENCIL_ATTACHMENT_WRITE_BIT};
constexpr ImageUse shownUse{VK_IMAGE_LAYOUT_PRESENT_SRC_KHR, VK_PIPELINE_STAGE_2_NONE,
                            VK_ACCESS_2_NONE};

constexpr VkImageAspectFlags depthAspects = VK_IMAGE_ASPECT_DEPTH_BIT | VK_IMAGE_ASPECT_STENCIL_BIT;

struct ImagePart {
    VkImageAspectFlags aspects = VK_IMAGE_ASPECT_COLOR_BIT;
    uint32_t firstLevel = 0, levels = VK_REMAINING_MIP_LEVELS;
};
// Makes the GPU finish one use of the image before the next begins.
void ChangeUse(VkCommandBuffer commands, VkImage image, const ImageUse& from, const ImageUse& to,
               const ImagePart& part = {});
