#include "platform/gpu/pipelines.h"

#include <algorithm>
#include <bit>
#include <cstring>

#include "platform/basics/hash.h"
#include "platform/files/files.h"

namespace {

constexpr VkCompareOp compares[] = {VK_COMPARE_OP_NEVER,
                                    VK_COMPARE_OP_LESS,
                                    VK_COMPARE_OP_EQUAL,
                                    VK_COMPARE_OP_LESS_OR_EQUAL,
                                    VK_COMPARE_OP_GREATER,
                                    VK_COMPARE_OP_NOT_EQUAL,
                                    VK_COMPARE_OP_GREATER_OR_EQUAL,
                                    VK_COMPARE_OP_ALWAYS};

constexpr VkBlendFactor blendFactors[] = {
    VK_BLEND_FACTOR_ZERO,      VK_BLEND_FACTOR_ONE,
    VK_BLEND_FACTOR_SRC_COLOR, VK_BLEND_FACTOR_ONE_MINUS_SRC_COLOR,
    VK_BLEND_FACTOR_SRC_ALPHA, VK_BLEND_FACTOR_ONE_MINUS_SRC_ALPHA,
    VK_BLEND_FACTOR_DST_ALPHA, VK_BLEND_FACTOR_ONE_MINUS_DST_ALPHA,
    VK_BLEND_FACTOR_DST_COLOR, VK_BLEND_FACTOR_ONE_MINUS_DST_COLOR};

constexpr VkStencilOp stencilOperations[] = {VK_STENCIL_OP_KEEP,
                                             VK_STENCIL_OP_ZERO,
                                             VK_STENCIL_OP_REPLACE,
                                             VK_STENCIL_OP_INCREMENT_AND_CLAMP,
                                             VK_STENCIL_OP_DECREMENT_AND_CLAMP,
                                             VK_STENCIL_OP_INVERT,
                                             VK_STENCIL_OP_INCREMENT_AND_WRAP,
                                             VK_STENCIL_OP_DECREMENT_AND_WRAP};

constexpr VkFormat vertexFormats[] = {VK_FORMAT_R32_SFLOAT, VK_FORMAT_R32G32_SFLOAT,
                                      VK_FORMAT_R32G32B32_SFLOAT, VK_FORMAT_R32G32B32A32_SFLOAT,
                                      VK_FORMAT_R8G8B8A8_UNORM};

constexpr VkCullModeFlags cullModes[] = {VK_CULL_MODE_NONE, VK_CULL_MODE_FRONT_BIT,
                                         VK_CULL_MODE_BACK_BIT};

// The Vulkan value at the same place as the enum's.
template <typename Value, size_t count, typename Enum>
constexpr Value Look(const Value (&table)[count], Enum value) {
    return table[std::min(static_cast<size_t>(value), count - 1)];
}

VkStencilOpState StencilFace(const GpuPipelineState& state, const GpuStencilFace& face) {
    return {.failOp = Look(stencilOperations, face.fail),
            .passOp = Look(stencilOperations, face.pass),
            .depthFailOp = Look(stencilOperations, face.depthFail),
            .compareOp = Look(compares, face.compare),
            .compareMask = state.stencilReadMask,
            .writeMask = state.stencilWriteMask};
}

VkPipelineShaderStageCreateInfo Stage(const VulkanShader& shader, VkShaderStageFlagBits stage) {
    return {.sType = VK_STRUCTURE_TYPE_PIPELINE_SHADER_STAGE_CREATE_INFO,
            .stage = stage,
            .module = shader.handle,
            .pName = shader.interface.entryPoint.c_str()};
}

std::vector<VkVertexInputAttributeDescription> FeedInputs(const GpuPipelineState& state,
                                                          const ShaderInterface& vertexShader) {
    std::vector<VkVertexInputAttributeDescription> attributes;
    for (const int location : vertexShader.inputs) {
        VkVertexInputAttributeDescription attribute{static_cast<uint32_t>(location), zeroStream,
                                                    VK_FORMAT_R32G32B32A32_SFLOAT, 0};
        for (const GpuVertexElement& element : state.vertexElements) {
            if (element.location == location) {
                attribute.binding = element.stream == 0 ? 0 : 1;
                attribute.format = Look(vertexFormats, element.format);
                attribute.offset = static_cast<uint32_t>(element.offset);
            }
        }
        attributes.push_back(attribute);
    }
    return attributes;
}

} // namespace

VulkanShader::~VulkanShader() {
    vkDestroyShaderModule(context->device, handle, nullptr);
    context->deadShaders.Add(this);
}

VulkanPipeline::~VulkanPipeline() {
    context->remains.push_back({.pipeline = handle});
}

std::unique_ptr<VulkanShader> CreateVulkanShader(const std::shared_ptr<VulkanContext>& context,
                                                 std::span<const uint32_t> spirv) {
    auto shader = std::make_unique<VulkanShader>(context);
    shader->interface = ReadShaderInterface(spirv);
    if (shader->interface.entryPoint.empty()) {
        return nullptr;
    }
    const VkShaderModuleCreateInfo info{.sType = VK_STRUCTURE_TYPE_SHADER_MODULE_CREATE_INFO,
                                        .codeSize = spirv.size_bytes(),
                                        .pCode = spirv.data()};
    if (vkCreateShaderModule(context->device, &info, nullptr, &shader->handle) != VK_SUCCESS) {
        return nullptr;
    }
    return shader;
}

VulkanPipelines::VulkanPipelines(std::shared_ptr<VulkanContext> context, VkPipelineLayout layout,
                                 std::string cacheFile)
    : context(std::move(context)), layout(layout), cacheFile(std::move(cacheFile)) {
    LoadCache();
}

VulkanPipelines::~VulkanPipelines() {
    SaveCache();
    vkDestroyPipelineCache(context->device, cache, nullptr);
}

const GpuPipeline* VulkanPipelines::Find(const GpuPipelineState& state) {
    if (const auto dead = context->deadShaders.Take(); !dead.empty()) {
        DropPipelinesOf(dead, pipelines);
    }
    const auto found = pipelines.find(state);
    if (found != pipelines.end()) {
        return found->second.get();
    }
    std::unique_ptr<VulkanPipeline> pipeline = Create(state);
    if (pipeline == nullptr && context->status != GpuStatus::Ok) {
        return nullptr; // it may work with more memory
    }
    return pipelines.emplace(state, std::move(pipeline)).first->second.get();
}

std::unique_ptr<VulkanPipeline> VulkanPipelines::Create(const GpuPipelineState& state) {
    const auto* vertexShader = static_cast<const VulkanShader*>(state.vertexShader);
    const auto* pixelShader = static_cast<const VulkanShader*>(state.pixelShader);
    if (vertexShader == nullptr || pixelShader == nullptr) {
        return nullptr;
    }
    const std::string problem =
        FindInterfaceProblem(vertexShader->interface, pixelShader->interface);
    if (!problem.empty()) {
        context->onMessage(problem);
        return nullptr;
    }
    auto pipeline = std::make_unique<VulkanPipeline>(context);

    // Vertices.
    const std::vector<VkVertexInputAttributeDescription> attributes =
        FeedInputs(state, vertexShader->interface);
    std::vector<VkVertexInputBindingDescription> streams;
    for (uint32_t i = 0; i <= zeroStream; i++) {
        const bool used = std::any_of(attributes.begin(), attributes.end(),
                                      [i](const auto& a) { return a.binding == i; });
        if (i < zeroStream) {
            pipeline->readsStream[i] = used;
        }
        if (used) {
            const int stride = i < zeroStream ? state.vertexStrides[i] : 0;
            streams.push_back({i, static_cast<uint32_t>(stride), VK_VERTEX_INPUT_RATE_VERTEX});
        }
    }
    const VkPipelineVertexInputStateCreateInfo vertexInput{
        .sType = VK_STRUCTURE_TYPE_PIPELINE_VERTEX_INPUT_STATE_CREATE_INFO,
        .vertexBindingDescriptionCount = static_cast<uint32_t>(streams.size()),
        .pVertexBindingDescriptions = streams.data(),
        .vertexAttributeDescriptionCount = static_cast<uint32_t>(attributes.size()),
        .pVertexAttributeDescriptions = attributes.data()};
    const VkPipelineInputAssemblyStateCreateInfo assembly{
        .sType = VK_STRUCTURE_TYPE_PIPELINE_INPUT_ASSEMBLY_STATE_CREATE_INFO,
        .topology = state.topology == GpuTopology::Lines ? VK_PRIMITIVE_TOPOLOGY_LINE_LIST
                                                         : VK_PRIMITIVE_TOPOLOGY_TRIANGLE_LIST};

    // Faces and lines.
    const VkPipelineRasterizationLineStateCreateInfoEXT lines{
        .sType = VK_STRUCTURE_TYPE_PIPELINE_RASTERIZATION_LINE_STATE_CREATE_INFO_EXT,
        .lineRasterizationMode = VK_LINE_RASTERIZATION_MODE_BRESENHAM_EXT};
    const VkPipelineRasterizationStateCreateInfo rasterization{
        .sType = VK_STRUCTURE_TYPE_PIPELINE_RASTERIZATION_STATE_CREATE_INFO,
        .pNext = context->canDrawPlainLines ? &lines : nullptr,
        .polygonMode = state.wireframe && context->canDrawWireframe ? VK_POLYGON_MODE_LINE
                                                                    : VK_POLYGON_MODE_FILL,
        .cullMode = Look(cullModes, state.cull),
        .frontFace = VK_FRONT_FACE_CLOCKWISE,
        .depthBiasEnable = state.depthBias != 0 || state.depthBiasSlope != 0,
        .depthBiasConstantFactor = state.depthBias,
        .depthBiasSlopeFactor = state.depthBiasSlope,
        .lineWidth = 1};

    // Pixels.
    const VkPipelineDepthStencilStateCreateInfo depthStencil{
        .sType = VK_STRUCTURE_TYPE_PIPELINE_DEPTH_STENCIL_STATE_CREATE_INFO,
        .depthTestEnable = state.depthTest,
        .depthWriteEnable = state.depthWrite,
        .depthCompareOp = Look(compares, state.depthCompare),
        .stencilTestEnable = state.stencilTest,
        .front = StencilFace(state, state.stencilFront),
        .back = StencilFace(state, state.stencilBack)};
    const VkPipelineColorBlendAttachmentState attachment{
        .blendEnable = state.blend,
        .srcColorBlendFactor = Look(blendFactors, state.sourceColor),
        .dstColorBlendFactor = Look(blendFactors, state.targetColor),
        .colorBlendOp = VK_BLEND_OP_ADD,
        .srcAlphaBlendFactor = Look(blendFactors, state.sourceAlpha),
        .dstAlphaBlendFactor = Look(blendFactors, state.targetAlpha),
        .alphaBlendOp = VK_BLEND_OP_ADD,
        .colorWriteMask = state.colorWriteMask & 0xFu};
    const VkPipelineColorBlendStateCreateInfo blend{
        .sType = VK_STRUCTURE_TYPE_PIPELINE_COLOR_BLEND_STATE_CREATE_INFO,
        .attachmentCount = 1,
        .pAttachments = &attachment};
    const VkPipelineMultisampleStateCreateInfo samples{
        .sType = VK_STRUCTURE_TYPE_PIPELINE_MULTISAMPLE_STATE_CREATE_INFO,
        .rasterizationSamples = VK_SAMPLE_COUNT_1_BIT};

    // What the draws set.
    const VkPipelineViewportStateCreateInfo viewport{
        .sType = VK_STRUCTURE_TYPE_PIPELINE_VIEWPORT_STATE_CREATE_INFO,
        .viewportCount = 1,
        .scissorCount = 1};
    constexpr VkDynamicState dynamicStates[] = {VK_DYNAMIC_STATE_VIEWPORT, VK_DYNAMIC_STATE_SCISSOR,
                                                VK_DYNAMIC_STATE_STENCIL_REFERENCE};
    const VkPipelineDynamicStateCreateInfo dynamic{
        .sType = VK_STRUCTURE_TYPE_PIPELINE_DYNAMIC_STATE_CREATE_INFO,
        .dynamicStateCount = std::size(dynamicStates),
        .pDynamicStates = dynamicStates};

    constexpr VkFormat colorFormat = VK_FORMAT_R8G8B8A8_UNORM;
    const VkPipelineRenderingCreateInfo target{
        .sType = VK_STRUCTURE_TYPE_PIPELINE_RENDERING_CREATE_INFO,
        .colorAttachmentCount = 1,
        .pColorAttachmentFormats = &colorFormat,
        .depthAttachmentFormat = context->depthFormat,
        .stencilAttachmentFormat = context->depthFormat};
    const VkPipelineShaderStageCreateInfo stages[] = {
        Stage(*vertexShader, VK_SHADER_STAGE_VERTEX_BIT),
        Stage(*pixelShader, VK_SHADER_STAGE_FRAGMENT_BIT)};
    const VkGraphicsPipelineCreateInfo info{
        .sType = VK_STRUCTURE_TYPE_GRAPHICS_PIPELINE_CREATE_INFO,
        .pNext = &target,
        .stageCount = std::size(stages),
        .pStages = stages,
        .pVertexInputState = &vertexInput,
        .pInputAssemblyState = &assembly,
        .pViewportState = &viewport,
        .pRasterizationState = &rasterization,
        .pMultisampleState = &samples,
        .pDepthStencilState = &depthStencil,
        .pColorBlendState = &blend,
        .pDynamicState = &dynamic,
        .layout = layout};
    if (!Succeeded(*context, vkCreateGraphicsPipelines(context->device, cache, 1, &info, nullptr,
                                                       &pipeline->handle))) {
        return nullptr;
    }
    cacheChanged = true;
    return pipeline;
}

// The file holds a hash of the driver's data, then the data. The driver looks for data of another
// GPU or version itself, but not for damage.
void VulkanPipelines::LoadCache() {
    std::vector<uint8_t> stored;
    if (!cacheFile.empty()) {
        stored = ReadWholeFile(cacheFile).value_or(stored);
    }
    std::span<const uint8_t> data;
    uint64_t hash = 0;
    if (stored.size() > sizeof(hash)) {
        std::memcpy(&hash, stored.data(), sizeof(hash));
        data = std::span(stored).subspan(sizeof(hash));
    }
    if (hash != HashBytes(data)) {
        data = {};
    }
    const VkPipelineCacheCreateInfo info{.sType = VK_STRUCTURE_TYPE_PIPELINE_CACHE_CREATE_INFO,
                                         .initialDataSize = data.size(),
                                         .pInitialData = data.data()};
    if (vkCreatePipelineCache(context->device, &info, nullptr, &cache) != VK_SUCCESS) {
        cache = VK_NULL_HANDLE;
    }
}

void VulkanPipelines::SaveCache() {
    size_t size = 0;
    if (cacheFile.empty() || !cacheChanged || cache == VK_NULL_HANDLE ||
        vkGetPipelineCacheData(context->device, cache, &size, nullptr) != VK_SUCCESS) {
        return;
    }
    std::vector<uint8_t> stored(sizeof(uint64_t) + size);
    if (vkGetPipelineCacheData(context->device, cache, &size, stored.data() + sizeof(uint64_t)) !=
        VK_SUCCESS) {
        return;
    }
    stored.resize(sizeof(uint64_t) + size);
    const uint64_t hash = HashBytes(std::span(stored).subspan(sizeof(hash)));
    std::memcpy(stored.data(), &hash, sizeof(hash));
    if (!SaveWholeFile(cacheFile, stored)) {
        context->onMessage("The pipeline cache can't be saved: " + cacheFile);
    }
}
