#pragma once

// The connection to the GPU: what all objects of one device share, and how they are let go.

#include <memory>
#include <mutex>
#include <string>
#include <vector>

#include "platform/gpu/dead_shaders.h"
#include "platform/gpu/gpu.h"
#include "platform/gpu/texture_filter.h"
#include "platform/gpu/vulkan_memory.h"

// What an object leaves behind. It is destroyed when the GPU is done with the frame in which it was
// let go; until then no new object can get the same handles.
struct VulkanRemains {
    VkBuffer buffer = VK_NULL_HANDLE;
    VkImage image = VK_NULL_HANDLE;
    VkImageView view = VK_NULL_HANDLE;
    VkPipeline pipeline = VK_NULL_HANDLE;
    MemoryPiece memory;
};

// Lives until the last object of the device is gone.
struct VulkanContext {
    VulkanContext() = default;
    VulkanContext(const VulkanContext&) = delete;
    VulkanContext& operator=(const VulkanContext&) = delete;
    ~VulkanContext();

    std::function<void(std::string_view)> onMessage;
    VkInstance instance = VK_NULL_HANDLE;
    VkDebugUtilsMessengerEXT messenger = VK_NULL_HANDLE;
    VkPhysicalDevice physicalDevice = VK_NULL_HANDLE;
    VkPhysicalDeviceProperties properties{};
    VkDevice device = VK_NULL_HANDLE;
    uint32_t queueFamily = 0;
    VkQueue queue = VK_NULL_HANDLE;
    VkFormat depthFormat = VK_FORMAT_UNDEFINED; // with stencil
    bool canShowWindows = false;
    bool canDrawWireframe = false;
    bool canDrawPlainLines = false; // one pixel for each step along the longer axis

    std::unique_ptr<VulkanMemory> memory;
    std::vector<VulkanRemains> remains; // let go since the last frame ended
    GpuStatus status = GpuStatus::Ok;   // first failure since the last frame ended
    TextureFilters<VkImageView> filters;

    DeadShaders deadShaders; // whose pipelines must go
};

// Null: there is no usable GPU, and error says why.
std::shared_ptr<VulkanContext> CreateVulkanContext(const GpuOptions& options, std::string& error);

// Notes a failure for the frame's status. True: the result is none.
bool Succeeded(VulkanContext& context, VkResult result);

void DestroyRemains(VulkanContext& context, std::vector<VulkanRemains>& remains);
