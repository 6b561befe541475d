#pragma once

// Shaders, and the pipelines made of them, each found by all that it was made for.

#include <unordered_map>

#include "platform/gpu/pipeline_state_hash.h"
#include "platform/gpu/shader_interface.h"
#include "platform/gpu/vulkan_context.h"

// A vertex stream of zeros that feeds the shader inputs for which a vertex format has nothing.
constexpr uint32_t zeroStream = 2;

struct VulkanShader : GpuShader {
    explicit VulkanShader(std::shared_ptr<VulkanContext> context) : context(std::move(context)) {}
    ~VulkanShader() override;

    std::shared_ptr<VulkanContext> context;
    VkShaderModule handle = VK_NULL_HANDLE;
    ShaderInterface interface;
};

struct VulkanPipeline : GpuPipeline {
    explicit VulkanPipeline(std::shared_ptr<VulkanContext> context) : context(std::move(context)) {}
    ~VulkanPipeline() override;

    std::shared_ptr<VulkanContext> context;
    VkPipeline handle = VK_NULL_HANDLE;
    std::array<bool, 2> readsStream{};
};

// Null: no memory, or no SPIR-V.
std::unique_ptr<VulkanShader> CreateVulkanShader(const std::shared_ptr<VulkanContext>& context,
                                                 std::span<const uint32_t> spirv);

class VulkanPipelines {
public:
    VulkanPipelines(std::shared_ptr<VulkanContext> context, VkPipelineLayout layout,
                    std::string cacheFile);
    VulkanPipelines(const VulkanPipelines&) = delete;
    VulkanPipelines& operator=(const VulkanPipelines&) = delete;
    ~VulkanPipelines();

    const GpuPipeline* Find(const GpuPipelineState& state);

private:
    std::unique_ptr<VulkanPipeline> Create(const GpuPipelineState& state);
    void LoadCache();
    void SaveCache();

    std::shared_ptr<VulkanContext> context;
    VkPipelineLayout layout;
    std::string cacheFile;
    VkPipelineCache cache = VK_NULL_HANDLE;
    bool cacheChanged = false;
    // A refused state is kept, too, as null.
    std::unordered_map<GpuPipelineState, std::unique_ptr<VulkanPipeline>, PipelineStateHash>
        pipelines;
};
