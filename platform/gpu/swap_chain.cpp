// Showing pictures in windows.

#include <xcb/xcb.h>
// It needs the two above and below.
#include <vulkan/vulkan.h>
#include <vulkan/vulkan_xcb.h>

#include <algorithm>

#include "platform/gpu/frame_pace.h"
#include "platform/gpu/vulkan_device.h"

struct VulkanSwapChain : GpuSwapChain {
    explicit VulkanSwapChain(std::shared_ptr<VulkanContext> context)
        : context(std::move(context)) {}
    ~VulkanSwapChain() override;

    void DestroyImages();

    std::shared_ptr<VulkanContext> context;
    GpuWindow window;
    VkSurfaceKHR surface = VK_NULL_HANDLE;
    VkSwapchainKHR handle = VK_NULL_HANDLE;
    VkExtent2D size{};
    bool outdated = false; // the window has changed
    std::vector<VkImage> images;
    std::vector<VkSemaphore> drawn; // by image: the picture is in it
    FramePace pace;
};

namespace {

constexpr uint64_t longestWait = 200'000'000; // nanoseconds for an image of a hidden window

// A fresh image: what the window shows may go once the image is ours.
constexpr ImageUse acquiredUse{VK_IMAGE_LAYOUT_UNDEFINED, VK_PIPELINE_STAGE_2_ALL_TRANSFER_BIT,
                               VK_ACCESS_2_NONE};

bool CreateSurface(VulkanSwapChain& chain) {
    const VkXcbSurfaceCreateInfoKHR info{
        .sType = VK_STRUCTURE_TYPE_XCB_SURFACE_CREATE_INFO_KHR,
        .connection = static_cast<xcb_connection_t*>(chain.window.connection),
        .window = chain.window.window};
    const VulkanContext& context = *chain.context;
    VkBool32 supported = VK_FALSE;
    if (vkCreateXcbSurfaceKHR(context.instance, &info, nullptr, &chain.surface) != VK_SUCCESS) {
        chain.surface = VK_NULL_HANDLE;
        return false;
    }
    if (vkGetPhysicalDeviceSurfaceSupportKHR(context.physicalDevice, context.queueFamily,
                                             chain.surface, &supported) != VK_SUCCESS ||
        supported == VK_FALSE) {
        vkDestroySurfaceKHR(context.instance, chain.surface, nullptr);
        chain.surface = VK_NULL_HANDLE;
        return false;
    }
    return true;
}

VkSurfaceFormatKHR ChooseFormat(const VulkanSwapChain& chain) {
    VkPhysicalDevice device = chain.context->physicalDevice;
    uint32_t count = 0;
    vkGetPhysicalDeviceSurfaceFormatsKHR(device, chain.surface, &count, nullptr);
    std::vector<VkSurfaceFormatKHR> formats(count);
    vkGetPhysicalDeviceSurfaceFormatsKHR(device, chain.surface, &count, formats.data());
    for (const VkSurfaceFormatKHR& format : formats) {
        if (format.format == VK_FORMAT_B8G8R8A8_UNORM ||
            format.format == VK_FORMAT_R8G8B8A8_UNORM) {
            return format;
        }
    }
    return formats.empty() ? VkSurfaceFormatKHR{} : formats.front();
}

bool CreateImages(VulkanSwapChain& chain, const VkSurfaceCapabilitiesKHR& capabilities) {
    VulkanContext& context = *chain.context;
    const VkSurfaceFormatKHR format = ChooseFormat(chain);
    if (format.format == VK_FORMAT_UNDEFINED) {
        return false;
    }
    const uint32_t mostImages =
        capabilities.maxImageCount == 0 ? UINT32_MAX : capabilities.maxImageCount;
    const bool canBeOpaque =
        (capabilities.supportedCompositeAlpha & VK_COMPOSITE_ALPHA_OPAQUE_BIT_KHR) != 0;
    const VkSwapchainCreateInfoKHR info{
        .sType = VK_STRUCTURE_TYPE_SWAPCHAIN_CREATE_INFO_KHR,
        .surface = chain.surface,
        .minImageCount = std::min(capabilities.minImageCount + 1, mostImages),
        .imageFormat = format.format,
        .imageColorSpace = format.colorSpace,
        .imageExtent = capabilities.currentExtent,
        .imageArrayLayers = 1,
        .imageUsage = VK_IMAGE_USAGE_TRANSFER_DST_BIT,
        .preTransform = capabilities.currentTransform,
        .compositeAlpha =
            canBeOpaque ? VK_COMPOSITE_ALPHA_OPAQUE_BIT_KHR : VK_COMPOSITE_ALPHA_INHERIT_BIT_KHR,
        .presentMode = VK_PRESENT_MODE_FIFO_KHR,
        .clipped = VK_TRUE};
    if (vkCreateSwapchainKHR(context.device, &info, nullptr, &chain.handle) != VK_SUCCESS) {
        chain.handle = VK_NULL_HANDLE;
        return false;
    }
    chain.size = capabilities.currentExtent;
    uint32_t count = 0;
    VkResult result = vkGetSwapchainImagesKHR(context.device, chain.handle, &count, nullptr);
    chain.images.resize(count);
    if (result == VK_SUCCESS) {
        result = vkGetSwapchainImagesKHR(context.device, chain.handle, &count, chain.images.data());
    }
    chain.drawn.resize(count);
    const VkSemaphoreCreateInfo semaphore{.sType = VK_STRUCTURE_TYPE_SEMAPHORE_CREATE_INFO};
    for (VkSemaphore& drawn : chain.drawn) {
        if (result == VK_SUCCESS) {
            result = vkCreateSemaphore(context.device, &semaphore, nullptr, &drawn);
        }
    }
    if (!Succeeded(context, result)) {
        chain.DestroyImages();
        return false;
    }
    return true;
}

// Makes the images fit the window. False: the window has no room for any, or it is gone.
bool FollowWindow(VulkanSwapChain& chain) {
    VkPhysicalDevice device = chain.context->physicalDevice;
    VkSurfaceCapabilitiesKHR capabilities{};
    if (chain.surface == VK_NULL_HANDLE ||
        vkGetPhysicalDeviceSurfaceCapabilitiesKHR(device, chain.surface, &capabilities) !=
            VK_SUCCESS) {
        chain.DestroyImages();
        vkDestroySurfaceKHR(chain.context->instance, chain.surface, nullptr);
        if (!CreateSurface(chain) || vkGetPhysicalDeviceSurfaceCapabilitiesKHR(
                                         device, chain.surface, &capabilities) != VK_SUCCESS) {
            return false;
        }
    }
    const VkExtent2D size = capabilities.currentExtent;
    if (size.width == 0 || size.height == 0) {
        return false;
    }
    if (chain.handle != VK_NULL_HANDLE && !chain.outdated && size.width == chain.size.width &&
        size.height == chain.size.height) {
        return true;
    }
    chain.DestroyImages();
    chain.outdated = false;
    return CreateImages(chain, capabilities);
}

} // namespace

VulkanSwapChain::~VulkanSwapChain() {
    DestroyImages();
    vkDestroySurfaceKHR(context->instance, surface, nullptr);
}

void VulkanSwapChain::DestroyImages() {
    if (handle == VK_NULL_HANDLE) {
        return;
    }
    vkDeviceWaitIdle(context->device);
    for (VkSemaphore semaphore : drawn) {
        vkDestroySemaphore(context->device, semaphore, nullptr);
    }
    drawn.clear();
    images.clear();
    vkDestroySwapchainKHR(context->device, handle, nullptr);
    handle = VK_NULL_HANDLE;
}

std::unique_ptr<GpuSwapChain> VulkanDevice::CreateSwapChain(const GpuWindow& window) {
    if (!context->canShowWindows || window.connection == nullptr) {
        return nullptr;
    }
    auto chain = std::make_unique<VulkanSwapChain>(context);
    chain->window = window;
    if (!CreateSurface(*chain)) {
        return nullptr;
    }
    return chain;
}

GpuStatus VulkanDevice::Present(GpuSwapChain& swapChain, const GpuTexture& picture) {
    auto& chain = static_cast<VulkanSwapChain&>(swapChain);
    CloseTarget();
    const std::optional<uint32_t> index = AcquireImage(chain);
    if (index) {
        Show(chain, *index, static_cast<const VulkanTexture&>(picture));
    } else {
        Submit();
    }
    if (!index || context->properties.deviceType == VK_PHYSICAL_DEVICE_TYPE_CPU) {
        chain.pace.Wait();
    }
    return NextFrame();
}

void VulkanDevice::Show(VulkanSwapChain& chain, uint32_t index, const VulkanTexture& picture) {
    // Copy the picture.
    VkCommandBuffer commands = Frame().commands;
    VkImage from = picture.image.handle;
    VkImage to = chain.images[index];
    ChangeUse(commands, from, sampledUse, copyFromUse);
    ChangeUse(commands, to, acquiredUse, copyToUse);
    const auto toWidth = static_cast<int>(chain.size.width);
    const auto toHeight = static_cast<int>(chain.size.height);
    const VkImageBlit whole{.srcSubresource = {VK_IMAGE_ASPECT_COLOR_BIT, 0, 0, 1},
                            .srcOffsets = {{0, 0, 0}, {picture.width, picture.height, 1}},
                            .dstSubresource = {VK_IMAGE_ASPECT_COLOR_BIT, 0, 0, 1},
                            .dstOffsets = {{0, 0, 0}, {toWidth, toHeight, 1}}};
    const bool sameSize = picture.width == toWidth && picture.height == toHeight;
    vkCmdBlitImage(commands, from, copyFromUse.layout, to, copyToUse.layout, 1, &whole,
                   sameSize ? VK_FILTER_NEAREST : VK_FILTER_LINEAR);
    ChangeUse(commands, from, copyFromUse, sampledUse);
    ChangeUse(commands, to, copyToUse, shownUse);

    // Show it.
    Submit(Frame().imageReady, chain.drawn[index]);
    if (context->status == GpuStatus::DeviceLost) {
        return;
    }
    const VkPresentInfoKHR info{.sType = VK_STRUCTURE_TYPE_PRESENT_INFO_KHR,
                                .waitSemaphoreCount = 1,
                                .pWaitSemaphores = &chain.drawn[index],
                                .swapchainCount = 1,
                                .pSwapchains = &chain.handle,
                                .pImageIndices = &index};
    const VkResult result = vkQueuePresentKHR(context->queue, &info);
    if (result == VK_SUBOPTIMAL_KHR || result == VK_ERROR_OUT_OF_DATE_KHR ||
        result == VK_ERROR_SURFACE_LOST_KHR) {
        chain.outdated = true;
    } else {
        Succeeded(*context, result);
    }
}

// Nothing: the window shows nothing now.
std::optional<uint32_t> VulkanDevice::AcquireImage(VulkanSwapChain& chain) {
    for (int attempt = 0; attempt < 2; attempt++) {
        if (!FollowWindow(chain)) {
            return std::nullopt;
        }
        uint32_t index = 0;
        const VkResult result = vkAcquireNextImageKHR(context->device, chain.handle, longestWait,
                                                      Frame().imageReady, VK_NULL_HANDLE, &index);
        switch (result) {
            case VK_SUCCESS:
                return index;
            case VK_SUBOPTIMAL_KHR: // good for once
                chain.outdated = true;
                return index;
            case VK_ERROR_OUT_OF_DATE_KHR:
            case VK_ERROR_SURFACE_LOST_KHR:
                chain.outdated = true;
                continue;
            case VK_TIMEOUT:
            case VK_NOT_READY:
                return std::nullopt;
            default:
                Succeeded(*context, result);
                return std::nullopt;
        }
    }
    return std::nullopt;
}
