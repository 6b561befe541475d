#include "platform/gpu/vulkan_context.h"

#include <algorithm>
#include <cstdio>
#include <cstring>

namespace {

constexpr const char* validationLayer = "VK_LAYER_KHRONOS_validation";
constexpr const char* windowExtension = "VK_KHR_xcb_surface";

std::vector<const char*> Present(std::span<const char* const> wanted,
                                 std::span<const VkExtensionProperties> available) {
    std::vector<const char*> present;
    for (const char* name : wanted) {
        if (std::any_of(available.begin(), available.end(), [&](const auto& extension) {
                return std::strcmp(extension.extensionName, name) == 0;
            })) {
            present.push_back(name);
        }
    }
    return present;
}

bool Contains(std::span<const char* const> names, const char* name) {
    return std::any_of(names.begin(), names.end(),
                       [&](const char* other) { return std::strcmp(name, other) == 0; });
}

VKAPI_ATTR VkBool32 VKAPI_CALL ReceiveMessage(VkDebugUtilsMessageSeverityFlagBitsEXT,
                                              VkDebugUtilsMessageTypeFlagsEXT,
                                              const VkDebugUtilsMessengerCallbackDataEXT* data,
                                              void* context) {
    static_cast<VulkanContext*>(context)->onMessage(data->pMessage);
    return VK_FALSE;
}

bool HasValidationLayer() {
    uint32_t count = 0;
    vkEnumerateInstanceLayerProperties(&count, nullptr);
    std::vector<VkLayerProperties> layers(count);
    vkEnumerateInstanceLayerProperties(&count, layers.data());
    return std::any_of(layers.begin(), layers.end(), [](const VkLayerProperties& layer) {
        return std::strcmp(layer.layerName, validationLayer) == 0;
    });
}

bool CreateInstance(VulkanContext& context, bool validation, std::string& error) {
    if (validation && !HasValidationLayer()) {
        error = "The Vulkan validation layer is not installed.";
        return false;
    }
    uint32_t count = 0;
    vkEnumerateInstanceExtensionProperties(nullptr, &count, nullptr);
    std::vector<VkExtensionProperties> available(count);
    vkEnumerateInstanceExtensionProperties(nullptr, &count, available.data());
    constexpr const char* windowExtensions[] = {VK_KHR_SURFACE_EXTENSION_NAME, windowExtension};
    std::vector<const char*> extensions = Present(windowExtensions, available);
    context.canShowWindows = extensions.size() == 2;
    if (validation) {
        extensions.push_back(VK_EXT_DEBUG_UTILS_EXTENSION_NAME);
    }

    const VkDebugUtilsMessengerCreateInfoEXT messengerInfo{
        .sType = VK_STRUCTURE_TYPE_DEBUG_UTILS_MESSENGER_CREATE_INFO_EXT,
        .messageSeverity = VK_DEBUG_UTILS_MESSAGE_SEVERITY_WARNING_BIT_EXT |
                           VK_DEBUG_UTILS_MESSAGE_SEVERITY_ERROR_BIT_EXT,
        .messageType = VK_DEBUG_UTILS_MESSAGE_TYPE_VALIDATION_BIT_EXT |
                       VK_DEBUG_UTILS_MESSAGE_TYPE_PERFORMANCE_BIT_EXT,
        .pfnUserCallback = ReceiveMessage,
        .pUserData = &context};
    constexpr VkValidationFeatureEnableEXT checks[] = {
        VK_VALIDATION_FEATURE_ENABLE_SYNCHRONIZATION_VALIDATION_EXT};
    const VkValidationFeaturesEXT features{.sType = VK_STRUCTURE_TYPE_VALIDATION_FEATURES_EXT,
                                           .pNext = &messengerInfo,
                                           .enabledValidationFeatureCount = std::size(checks),
                                           .pEnabledValidationFeatures = checks};
    const VkApplicationInfo application{.sType = VK_STRUCTURE_TYPE_APPLICATION_INFO,
                                        .pApplicationName = "Brackfen",
                                        .apiVersion = VK_API_VERSION_1_3};
    const VkInstanceCreateInfo info{
        .sType = VK_STRUCTURE_TYPE_INSTANCE_CREATE_INFO,
        .pNext = validation ? &features : nullptr,
        .pApplicationInfo = &application,
        .enabledLayerCount = validation ? 1u : 0u,
        .ppEnabledLayerNames = &validationLayer,
        .enabledExtensionCount = static_cast<uint32_t>(extensions.size()),
        .ppEnabledExtensionNames = extensions.data()};
    if (vkCreateInstance(&info, nullptr, &context.instance) != VK_SUCCESS) {
        context.instance = VK_NULL_HANDLE;
        error = "No Vulkan driver is installed for this computer's GPU.";
        return false;
    }
    if (validation) {
        const auto create = reinterpret_cast<PFN_vkCreateDebugUtilsMessengerEXT>(
            vkGetInstanceProcAddr(context.instance, "vkCreateDebugUtilsMessengerEXT"));
        if (create(context.instance, &messengerInfo, nullptr, &context.messenger) != VK_SUCCESS) {
            error = "The Vulkan validation layer can't report.";
            return false;
        }
    }
    return true;
}

std::optional<uint32_t> FindGraphicsQueue(VkPhysicalDevice device) {
    uint32_t count = 0;
    vkGetPhysicalDeviceQueueFamilyProperties(device, &count, nullptr);
    std::vector<VkQueueFamilyProperties> families(count);
    vkGetPhysicalDeviceQueueFamilyProperties(device, &count, families.data());
    for (uint32_t i = 0; i < count; i++) {
        if ((families[i].queueFlags & VK_QUEUE_GRAPHICS_BIT) != 0) {
            return i;
        }
    }
    return std::nullopt;
}

VkFormat FindDepthFormat(VkPhysicalDevice device) {
    for (const VkFormat format : {VK_FORMAT_D24_UNORM_S8_UINT, VK_FORMAT_D32_SFLOAT_S8_UINT}) {
        VkFormatProperties properties;
        vkGetPhysicalDeviceFormatProperties(device, format, &properties);
        if ((properties.optimalTilingFeatures & VK_FORMAT_FEATURE_DEPTH_STENCIL_ATTACHMENT_BIT) !=
            0) {
            return format;
        }
    }
    return VK_FORMAT_UNDEFINED;
}

// How well a GPU suits; 0: it can't be used.
int RateDevice(VkPhysicalDevice device, bool softwareDriver) {
    VkPhysicalDeviceProperties properties;
    vkGetPhysicalDeviceProperties(device, &properties);
    if (properties.apiVersion < VK_API_VERSION_1_3 || !FindGraphicsQueue(device) ||
        FindDepthFormat(device) == VK_FORMAT_UNDEFINED ||
        properties.limits.maxUniformBufferRange < gpuConstantBytes) {
        return 0;
    }
    switch (properties.deviceType) {
        case VK_PHYSICAL_DEVICE_TYPE_CPU:
            return softwareDriver ? 5 : 1;
        case VK_PHYSICAL_DEVICE_TYPE_DISCRETE_GPU:
            return 4;
        case VK_PHYSICAL_DEVICE_TYPE_INTEGRATED_GPU:
            return 3;
        default:
            return 2;
    }
}

bool ChooseDevice(VulkanContext& context, bool softwareDriver, std::string& error) {
    uint32_t count = 0;
    vkEnumeratePhysicalDevices(context.instance, &count, nullptr);
    std::vector<VkPhysicalDevice> devices(count);
    vkEnumeratePhysicalDevices(context.instance, &count, devices.data());
    int best = 0;
    std::string refused;
    for (VkPhysicalDevice device : devices) {
        const int rating = RateDevice(device, softwareDriver);
        if (rating > best) {
            best = rating;
            context.physicalDevice = device;
        }
        VkPhysicalDeviceProperties properties;
        vkGetPhysicalDeviceProperties(device, &properties);
        refused += (refused.empty() ? "" : ", ") + std::string(properties.deviceName);
    }
    if (best == 0) {
        error = refused.empty()
                    ? "No GPU was found that Vulkan can use."
                    : "Vulkan 1.3 is needed, which this GPU's driver doesn't offer: " + refused +
                          ". A newer driver may help.";
        return false;
    }
    vkGetPhysicalDeviceProperties(context.physicalDevice, &context.properties);
    context.depthFormat = FindDepthFormat(context.physicalDevice);
    context.queueFamily = *FindGraphicsQueue(context.physicalDevice);
    return true;
}

bool CreateDevice(VulkanContext& context, std::string& error) {
    uint32_t count = 0;
    vkEnumerateDeviceExtensionProperties(context.physicalDevice, nullptr, &count, nullptr);
    std::vector<VkExtensionProperties> available(count);
    vkEnumerateDeviceExtensionProperties(context.physicalDevice, nullptr, &count, available.data());
    std::vector<const char*> wanted = {VK_EXT_LINE_RASTERIZATION_EXTENSION_NAME};
    if (context.canShowWindows) {
        wanted.push_back(VK_KHR_SWAPCHAIN_EXTENSION_NAME);
    }
    const std::vector<const char*> extensions = Present(wanted, available);
    context.canShowWindows = Contains(extensions, VK_KHR_SWAPCHAIN_EXTENSION_NAME);

    // What the GPU can do.
    VkPhysicalDeviceLineRasterizationFeaturesEXT lines{
        .sType = VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_LINE_RASTERIZATION_FEATURES_EXT};
    const bool hasLines = Contains(extensions, VK_EXT_LINE_RASTERIZATION_EXTENSION_NAME);
    VkPhysicalDeviceFeatures2 features{.sType = VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_FEATURES_2,
                                       .pNext = hasLines ? &lines : nullptr};
    vkGetPhysicalDeviceFeatures2(context.physicalDevice, &features);
    context.canDrawWireframe = features.features.fillModeNonSolid == VK_TRUE;
    context.canDrawPlainLines = lines.bresenhamLines == VK_TRUE;

    // What is used of it. Index and vertex numbers come from files: reading outside a buffer must
    // be harmless.
    lines.pNext = nullptr;
    lines.rectangularLines = lines.smoothLines = VK_FALSE;
    lines.stippledRectangularLines = lines.stippledBresenhamLines = VK_FALSE;
    lines.stippledSmoothLines = VK_FALSE;
    VkPhysicalDeviceVulkan13Features features13{
        .sType = VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_VULKAN_1_3_FEATURES,
        .pNext = hasLines ? &lines : nullptr,
        .synchronization2 = VK_TRUE,
        .dynamicRendering = VK_TRUE,
        .maintenance4 = VK_TRUE};
    const VkPhysicalDeviceFeatures2 used{
        .sType = VK_STRUCTURE_TYPE_PHYSICAL_DEVICE_FEATURES_2,
        .pNext = &features13,
        .features = {.robustBufferAccess = VK_TRUE,
                     .fillModeNonSolid = features.features.fillModeNonSolid}};
    const float priority = 1;
    const VkDeviceQueueCreateInfo queue{.sType = VK_STRUCTURE_TYPE_DEVICE_QUEUE_CREATE_INFO,
                                        .queueFamilyIndex = context.queueFamily,
                                        .queueCount = 1,
                                        .pQueuePriorities = &priority};
    const VkDeviceCreateInfo info{.sType = VK_STRUCTURE_TYPE_DEVICE_CREATE_INFO,
                                  .pNext = &used,
                                  .queueCreateInfoCount = 1,
                                  .pQueueCreateInfos = &queue,
                                  .enabledExtensionCount = static_cast<uint32_t>(extensions.size()),
                                  .ppEnabledExtensionNames = extensions.data()};
    if (vkCreateDevice(context.physicalDevice, &info, nullptr, &context.device) != VK_SUCCESS) {
        context.device = VK_NULL_HANDLE;
        error = "The GPU can't be started: " + std::string(context.properties.deviceName) + ".";
        return false;
    }
    vkGetDeviceQueue(context.device, context.queueFamily, 0, &context.queue);
    context.memory = std::make_unique<VulkanMemory>(context.physicalDevice, context.device);
    return true;
}

} // namespace

VulkanContext::~VulkanContext() {
    if (device != VK_NULL_HANDLE) {
        vkDeviceWaitIdle(device);
        DestroyRemains(*this, remains);
        memory.reset();
        vkDestroyDevice(device, nullptr);
    }
    if (messenger != VK_NULL_HANDLE) {
        const auto destroy = reinterpret_cast<PFN_vkDestroyDebugUtilsMessengerEXT>(
            vkGetInstanceProcAddr(instance, "vkDestroyDebugUtilsMessengerEXT"));
        destroy(instance, messenger, nullptr);
    }
    if (instance != VK_NULL_HANDLE) {
        vkDestroyInstance(instance, nullptr);
    }
}

std::shared_ptr<VulkanContext> CreateVulkanContext(const GpuOptions& options, std::string& error) {
    auto context = std::make_shared<VulkanContext>();
    context->onMessage = options.onMessage ? options.onMessage : [](std::string_view message) {
        std::fprintf(stderr, "%.*s\n", static_cast<int>(message.size()), message.data());
    };
    if (!CreateInstance(*context, options.validation, error) ||
        !ChooseDevice(*context, options.softwareDriver, error) || !CreateDevice(*context, error)) {
        return nullptr;
    }
    return context;
}

bool Succeeded(VulkanContext& context, VkResult result) {
    if (result == VK_SUCCESS) {
        return true;
    }
    if (result == VK_ERROR_DEVICE_LOST) {
        context.status = GpuStatus::DeviceLost;
    } else if (context.status == GpuStatus::Ok) {
        context.status = GpuStatus::OutOfMemory;
    }
    return false;
}

void DestroyRemains(VulkanContext& context, std::vector<VulkanRemains>& remains) {
    for (const VulkanRemains& left : remains) {
        vkDestroyPipeline(context.device, left.pipeline, nullptr);
        vkDestroyImageView(context.device, left.view, nullptr);
        vkDestroyImage(context.device, left.image, nullptr);
        vkDestroyBuffer(context.device, left.buffer, nullptr);
        context.memory->Free(left.memory);
    }
    remains.clear();
}
