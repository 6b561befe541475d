#pragma once

// The GPU device over Vulkan. Calls record commands into the current frame; EndFrame hands it to
// the GPU and goes on with the other one.

#include "platform/gpu/depth_copy.h"
#include "platform/gpu/frame_data.h"
#include "platform/gpu/picture_levels.h"
#include "platform/gpu/pipelines.h"
#include "platform/gpu/stage_sets.h"
#include "platform/gpu/vulkan_objects.h"

struct VulkanFrame {
    explicit VulkanFrame(const std::shared_ptr<VulkanContext>& context,
                         std::span<const VkDescriptorSetLayout, 2> layouts);
    VulkanFrame(const VulkanFrame&) = delete;
    VulkanFrame& operator=(const VulkanFrame&) = delete;
    ~VulkanFrame();

    std::shared_ptr<VulkanContext> context;
    VkCommandPool pool = VK_NULL_HANDLE;
    VkCommandBuffer commands = VK_NULL_HANDLE;
    VkFence done = VK_NULL_HANDLE;
    bool underWay = false;                   // done will be signalled
    VkSemaphore imageReady = VK_NULL_HANDLE; // a window's image can be written
    FrameData pushed;
    FrameData staging; // of uploads
    StageSets vertexSets;
    StageSets pixelSets;
    std::vector<VulkanRemains> remains; // let go in this frame
};

// What the command buffer has been told, so that draws only tell what differs.
struct BoundState {
    VkPipeline pipeline = VK_NULL_HANDLE;
    std::array<StageKey, 2> stages; // vertex, pixel
    std::array<VkDescriptorSet, 2> sets{};
    std::array<uint32_t, 2> constantOffsets{};
    std::array<VkBuffer, 2> vertexBuffers{};
    std::array<uint32_t, 2> vertexOffsets{};
    VkBuffer indexBuffer = VK_NULL_HANDLE;
    uint32_t indexOffset = 0;
    std::optional<GpuViewport> viewport;
    std::optional<GpuRect> scissor;
    std::optional<uint8_t> stencilReference;
};

// The target that is being drawn into. Its handles stay good when it is let go meanwhile.
struct OpenTarget {
    VkImage color = VK_NULL_HANDLE; // none: no target is open
    VkImageView view = VK_NULL_HANDLE;
};

struct VulkanSwapChain;

class VulkanDevice : public GpuDevice,
                     public DepthCopier,
                     public LevelMaker,
                     public TextureFilterer {
public:
    explicit VulkanDevice(std::shared_ptr<VulkanContext> context);
    VulkanDevice(const VulkanDevice&) = delete;
    VulkanDevice& operator=(const VulkanDevice&) = delete;
    ~VulkanDevice() override;

    // Once, before all else. False: no memory.
    bool Start(const std::string& pipelineCacheFile);

    // vulkan_device.cpp
    std::unique_ptr<GpuShader> CreateShader(std::span<const uint32_t> spirv) override;
    const GpuPipeline* FindPipeline(const GpuPipelineState& state) override;
    GpuStatus EndFrame() override;

    // transfers.cpp
    std::unique_ptr<GpuBuffer> CreateBuffer(std::span<const std::byte> data) override;
    std::unique_ptr<GpuTexture> CreateTexture(int width, int height, int levels) override;
    std::unique_ptr<GpuTarget> CreateTarget(int width, int height) override;
    bool UpdateBuffer(GpuBuffer& buffer, uint32_t offset, std::span<const std::byte> data) override;
    bool UpdateTexture(GpuTexture& texture, int level, const GpuRect& area,
                       std::span<const uint8_t> pixels) override;
    std::optional<std::vector<uint8_t>> ReadTexture(const GpuTexture& texture, int level) override;
    GpuSlice PushData(std::span<const std::byte> data) override;
    bool CopyDepthWithin(const GpuTarget& from, GpuTarget& to, const DepthCopy& copy) override;
    std::shared_ptr<const GpuTexture> CopyWithLevels(const GpuTexture& picture) override;
    bool FilterLast(GpuFilter filter) override { return context->filters.FilterLast(filter); }

    // drawing.cpp
    void Clear(GpuTarget& target, const GpuClear& values) override;
    void Draw(const GpuDraw& draw) override;

    // swap_chain.cpp
    std::unique_ptr<GpuSwapChain> CreateSwapChain(const GpuWindow& window) override;
    GpuStatus Present(GpuSwapChain& swapChain, const GpuTexture& picture) override;

private:
    // vulkan_device.cpp
    VulkanFrame& Frame() { return *frames[frameIndex]; }
    void BeginCommands();
    void Submit(VkSemaphore wait = VK_NULL_HANDLE, VkSemaphore signal = VK_NULL_HANDLE);
    void WaitForFrame(VulkanFrame& frame);
    void SubmitAndWait();
    GpuStatus NextFrame();

    // transfers.cpp
    std::unique_ptr<VulkanTexture> CreateColorImage(int width, int height, int levels,
                                                    VkImageUsageFlags usage);
    GpuSlice Stage(std::span<const std::byte> data);

    // drawing.cpp
    void OpenForDrawing(const VulkanTarget& target);
    void CloseTarget();
    bool BindStages(const GpuDraw& draw);
    StageKey MakeStageKey(const GpuStageInput& input) const;
    void BindVertices(const GpuDraw& draw, const VulkanPipeline& pipeline);
    bool SetArea(const GpuDraw& draw);

    // swap_chain.cpp
    std::optional<uint32_t> AcquireImage(VulkanSwapChain& chain);
    void Show(VulkanSwapChain& chain, uint32_t index, const VulkanTexture& picture);

    std::shared_ptr<VulkanContext> context;
    std::array<VkDescriptorSetLayout, 2> stageLayouts{};
    VkPipelineLayout pipelineLayout = VK_NULL_HANDLE;
    std::vector<VkSampler> samplers; // by SamplerIndex
    std::unique_ptr<VulkanPipelines> pipelines;
    std::unique_ptr<VulkanBuffer> zeros;    // constants and vertex inputs that nobody gave
    std::unique_ptr<GpuTexture> blackPixel; // textures that nobody gave
    std::array<std::unique_ptr<VulkanFrame>, 2> frames;
    size_t frameIndex = 0;
    BoundState bound;
    OpenTarget openTarget;
};
