#include "platform/gpu/vulkan_device.h"

#include <algorithm>
#include <limits>

#include "platform/gpu/gl_device.h"
#include "platform/gpu/texture_samplers.h"

namespace {

constexpr VkFilter filters[] = {VK_FILTER_LINEAR, VK_FILTER_NEAREST};
constexpr VkSamplerMipmapMode levelFilters[] = {VK_SAMPLER_MIPMAP_MODE_LINEAR,
                                                VK_SAMPLER_MIPMAP_MODE_NEAREST};
constexpr VkSamplerAddressMode addresses[] = {VK_SAMPLER_ADDRESS_MODE_REPEAT,
                                              VK_SAMPLER_ADDRESS_MODE_CLAMP_TO_EDGE,
                                              VK_SAMPLER_ADDRESS_MODE_MIRRORED_REPEAT};

// One for each GpuSampler, in the order of SamplerIndex.
std::vector<VkSampler> CreateSamplers(VulkanContext& context) {
    std::vector<VkSampler> samplers;
    for (size_t filter = 0; filter < std::size(filters); filter++) {
        for (const VkSamplerAddressMode addressU : addresses) {
            for (const VkSamplerAddressMode addressV : addresses) {
                const VkSamplerCreateInfo info{.sType = VK_STRUCTURE_TYPE_SAMPLER_CREATE_INFO,
                                               .magFilter = filters[filter],
                                               .minFilter = filters[filter],
                                               .mipmapMode = levelFilters[filter],
                                               .addressModeU = addressU,
                                               .addressModeV = addressV,
                                               .addressModeW = addressV,
                                               .maxLod = VK_LOD_CLAMP_NONE};
                VkSampler sampler = VK_NULL_HANDLE;
                Succeeded(context, vkCreateSampler(context.device, &info, nullptr, &sampler));
                samplers.push_back(sampler);
            }
        }
    }
    return samplers;
}

FrameData CreateFrameData(const std::shared_ptr<VulkanContext>& context) {
    return {context->properties.limits.minUniformBufferOffsetAlignment,
            [context](uint32_t size) -> MappedBuffer {
                auto buffer = CreateVulkanBuffer(context, size, MemoryUse::Upload);
                std::byte* bytes = buffer != nullptr ? buffer->Mapped() : nullptr;
                return {std::move(buffer), bytes};
            }};
}

int LargestTexture(const VkPhysicalDeviceLimits& limits) {
    return static_cast<int>(std::min({limits.maxImageDimension2D, limits.maxFramebufferWidth,
                                      limits.maxFramebufferHeight, limits.maxViewportDimensions[0],
                                      limits.maxViewportDimensions[1]}));
}

} // namespace

VulkanFrame::VulkanFrame(const std::shared_ptr<VulkanContext>& context,
                         std::span<const VkDescriptorSetLayout, 2> layouts)
    : context(context),
      pushed(CreateFrameData(context)),
      staging(CreateFrameData(context)),
      vertexSets(context, layouts[0]),
      pixelSets(context, layouts[1]) {
    const VkCommandPoolCreateInfo poolInfo{.sType = VK_STRUCTURE_TYPE_COMMAND_POOL_CREATE_INFO,
                                           .flags = VK_COMMAND_POOL_CREATE_TRANSIENT_BIT,
                                           .queueFamilyIndex = context->queueFamily};
    const VkFenceCreateInfo fenceInfo{.sType = VK_STRUCTURE_TYPE_FENCE_CREATE_INFO};
    const VkSemaphoreCreateInfo semaphoreInfo{.sType = VK_STRUCTURE_TYPE_SEMAPHORE_CREATE_INFO};
    VkDevice device = context->device;
    if (!Succeeded(*context, vkCreateCommandPool(device, &poolInfo, nullptr, &pool)) ||
        !Succeeded(*context, vkCreateFence(device, &fenceInfo, nullptr, &done)) ||
        !Succeeded(*context, vkCreateSemaphore(device, &semaphoreInfo, nullptr, &imageReady))) {
        return;
    }
    const VkCommandBufferAllocateInfo info{.sType = VK_STRUCTURE_TYPE_COMMAND_BUFFER_ALLOCATE_INFO,
                                           .commandPool = pool,
                                           .level = VK_COMMAND_BUFFER_LEVEL_PRIMARY,
                                           .commandBufferCount = 1};
    Succeeded(*context, vkAllocateCommandBuffers(device, &info, &commands));
}

VulkanFrame::~VulkanFrame() {
    DestroyRemains(*context, remains);
    vkDestroySemaphore(context->device, imageReady, nullptr);
    vkDestroyFence(context->device, done, nullptr);
    vkDestroyCommandPool(context->device, pool, nullptr);
}

VulkanDevice::VulkanDevice(std::shared_ptr<VulkanContext> context) : context(std::move(context)) {
    name = this->context->properties.deviceName;
    maxTextureSize = LargestTexture(this->context->properties.limits);
}

VulkanDevice::~VulkanDevice() {
    vkDeviceWaitIdle(context->device);
    for (auto& frame : frames) {
        frame.reset();
    }
    pipelines.reset();
    for (VkSampler sampler : samplers) {
        vkDestroySampler(context->device, sampler, nullptr);
    }
    vkDestroyPipelineLayout(context->device, pipelineLayout, nullptr);
    for (VkDescriptorSetLayout layout : stageLayouts) {
        vkDestroyDescriptorSetLayout(context->device, layout, nullptr);
    }
}

bool VulkanDevice::Start(const std::string& pipelineCacheFile) {
    stageLayouts = {CreateStageLayout(*context, VK_SHADER_STAGE_VERTEX_BIT),
                    CreateStageLayout(*context, VK_SHADER_STAGE_FRAGMENT_BIT)};
    const VkPipelineLayoutCreateInfo layoutInfo{
        .sType = VK_STRUCTURE_TYPE_PIPELINE_LAYOUT_CREATE_INFO,
        .setLayoutCount = static_cast<uint32_t>(stageLayouts.size()),
        .pSetLayouts = stageLayouts.data()};
    if (context->status != GpuStatus::Ok ||
        !Succeeded(*context, vkCreatePipelineLayout(context->device, &layoutInfo, nullptr,
                                                    &pipelineLayout))) {
        return false;
    }
    samplers = CreateSamplers(*context);
    pipelines = std::make_unique<VulkanPipelines>(context, pipelineLayout, pipelineCacheFile);
    for (auto& frame : frames) {
        frame = std::make_unique<VulkanFrame>(context, stageLayouts);
    }
    zeros = CreateVulkanBuffer(context, gpuConstantBytes, MemoryUse::Upload);
    if (context->status != GpuStatus::Ok) {
        return false;
    }
    std::fill_n(zeros->Mapped(), zeros->size, std::byte{0});
    BeginCommands();
    blackPixel = CreateTexture(1, 1, 1);
    return context->status == GpuStatus::Ok;
}

std::unique_ptr<GpuShader> VulkanDevice::CreateShader(std::span<const uint32_t> spirv) {
    return CreateVulkanShader(context, SeparateSamplers(spirv));
}

const GpuPipeline* VulkanDevice::FindPipeline(const GpuPipelineState& state) {
    return pipelines->Find(state);
}

GpuStatus VulkanDevice::EndFrame() {
    Submit();
    return NextFrame();
}

void VulkanDevice::BeginCommands() {
    VulkanFrame& frame = Frame();
    bound = {};
    const VkCommandBufferBeginInfo info{.sType = VK_STRUCTURE_TYPE_COMMAND_BUFFER_BEGIN_INFO,
                                        .flags = VK_COMMAND_BUFFER_USAGE_ONE_TIME_SUBMIT_BIT};
    if (Succeeded(*context, vkResetCommandPool(context->device, frame.pool, 0)) &&
        Succeeded(*context, vkBeginCommandBuffer(frame.commands, &info))) {
        const VkDeviceSize offset = 0;
        vkCmdBindVertexBuffers(frame.commands, zeroStream, 1, &zeros->handle, &offset);
    }
}

// A frame that can't be handed over leaves images in an unknown state, so nothing can follow it.
void VulkanDevice::Submit(VkSemaphore wait, VkSemaphore signal) {
    CloseTarget();
    VulkanFrame& frame = Frame();
    const VkSemaphoreSubmitInfo waitInfo{.sType = VK_STRUCTURE_TYPE_SEMAPHORE_SUBMIT_INFO,
                                         .semaphore = wait,
                                         .stageMask = VK_PIPELINE_STAGE_2_ALL_TRANSFER_BIT};
    const VkSemaphoreSubmitInfo signalInfo{.sType = VK_STRUCTURE_TYPE_SEMAPHORE_SUBMIT_INFO,
                                           .semaphore = signal,
                                           .stageMask = VK_PIPELINE_STAGE_2_ALL_COMMANDS_BIT};
    const VkCommandBufferSubmitInfo commands{.sType = VK_STRUCTURE_TYPE_COMMAND_BUFFER_SUBMIT_INFO,
                                             .commandBuffer = frame.commands};
    const VkSubmitInfo2 info{.sType = VK_STRUCTURE_TYPE_SUBMIT_INFO_2,
                             .waitSemaphoreInfoCount = wait != VK_NULL_HANDLE ? 1u : 0u,
                             .pWaitSemaphoreInfos = &waitInfo,
                             .commandBufferInfoCount = 1,
                             .pCommandBufferInfos = &commands,
                             .signalSemaphoreInfoCount = signal != VK_NULL_HANDLE ? 1u : 0u,
                             .pSignalSemaphoreInfos = &signalInfo};
    if (context->status == GpuStatus::DeviceLost ||
        vkEndCommandBuffer(frame.commands) != VK_SUCCESS ||
        vkResetFences(context->device, 1, &frame.done) != VK_SUCCESS ||
        vkQueueSubmit2(context->queue, 1, &info, frame.done) != VK_SUCCESS) {
        context->status = GpuStatus::DeviceLost;
        return;
    }
    frame.underWay = true;
}

void VulkanDevice::WaitForFrame(VulkanFrame& frame) {
    if (frame.underWay) {
        Succeeded(*context, vkWaitForFences(context->device, 1, &frame.done, VK_TRUE,
                                            std::numeric_limits<uint64_t>::max()));
        frame.underWay = false;
    }
}

void VulkanDevice::SubmitAndWait() {
    Submit();
    VulkanFrame& frame = Frame();
    WaitForFrame(frame);
    frame.staging.Reset();
    // Earlier frames are done, too, so all that was let go makes room.
    frame.vertexSets.Reset();
    frame.pixelSets.Reset();
    DestroyRemains(*context, context->remains);
    BeginCommands();
}

GpuStatus VulkanDevice::NextFrame() {
    Frame().remains = std::move(context->remains);
    context->remains.clear();
    frameIndex = (frameIndex + 1) % frames.size();
    VulkanFrame& frame = Frame();
    WaitForFrame(frame);
    DestroyRemains(*context, frame.remains);
    frame.pushed.Reset();
    frame.staging.Reset();
    frame.vertexSets.Reset();
    frame.pixelSets.Reset();
    BeginCommands();
    const GpuStatus status = context->status;
    if (status == GpuStatus::OutOfMemory) {
        context->status = GpuStatus::Ok;
    }
    return status;
}

std::unique_ptr<GpuDevice> CreateGpuDevice(const GpuOptions& options, std::string& error) {
    if (options.openGl) {
        return CreateGlDevice(options, error);
    }
    std::shared_ptr<VulkanContext> context = CreateVulkanContext(options, error);
    if (context == nullptr) {
        return nullptr;
    }
    auto device = std::make_unique<VulkanDevice>(context);
    if (!device->Start(options.pipelineCacheFile)) {
        error = "The GPU has no memory left: " + device->name + ".";
        return nullptr;
    }
    return device;
}
