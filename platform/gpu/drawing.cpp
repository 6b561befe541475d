// Recording clears and draws.

#include <algorithm>

#include "platform/gpu/gpu_checks.h"
#include "platform/gpu/vulkan_device.h"

namespace {

size_t SamplerIndex(const GpuSampler& sampler) {
    return (static_cast<size_t>(sampler.filter) * 3 + static_cast<size_t>(sampler.addressU)) * 3 +
           static_cast<size_t>(sampler.addressV);
}

VkRect2D WholeTarget(const GpuTarget& target) {
    return {
        {0, 0},
        {static_cast<uint32_t>(target.color->width), static_cast<uint32_t>(target.color->height)}};
}

const VulkanBuffer* BufferOf(const GpuSlice& slice) {
    return static_cast<const VulkanBuffer*>(slice.buffer);
}

} // namespace

void VulkanDevice::Clear(GpuTarget& target, const GpuClear& values) {
    OpenForDrawing(static_cast<const VulkanTarget&>(target));
    std::array<VkClearAttachment, 2> attachments{};
    uint32_t count = 0;
    if (values.color) {
        VkClearAttachment& color = attachments[count++];
        color.aspectMask = VK_IMAGE_ASPECT_COLOR_BIT;
        std::copy(values.color->begin(), values.color->end(), color.clearValue.color.float32);
    }
    if (values.depth || values.stencil) {
        VkClearAttachment& depth = attachments[count++];
        if (values.depth) {
            depth.aspectMask |= VK_IMAGE_ASPECT_DEPTH_BIT;
        }
        if (values.stencil) {
            depth.aspectMask |= VK_IMAGE_ASPECT_STENCIL_BIT;
        }
        depth.clearValue.depthStencil = {std::clamp(values.depth.value_or(1), 0.0f, 1.0f),
                                         values.stencil.value_or(0)};
    }
    if (count > 0) {
        const VkClearRect area{WholeTarget(target), 0, 1};
        vkCmdClearAttachments(Frame().commands, count, attachments.data(), 1, &area);
    }
}

void VulkanDevice::Draw(const GpuDraw& draw) {
    const auto* pipeline = static_cast<const VulkanPipeline*>(draw.pipeline);
    if (draw.target == nullptr || pipeline == nullptr || draw.count == 0 ||
        !HasItsData(draw, pipeline->readsStream)) {
        return;
    }
    OpenForDrawing(static_cast<const VulkanTarget&>(*draw.target));
    if (!SetArea(draw) || !BindStages(draw)) {
        return;
    }
    VkCommandBuffer commands = Frame().commands;
    if (bound.pipeline != pipeline->handle) {
        bound.pipeline = pipeline->handle;
        vkCmdBindPipeline(commands, VK_PIPELINE_BIND_POINT_GRAPHICS, pipeline->handle);
    }
    if (bound.stencilReference != draw.stencilReference) {
        bound.stencilReference = draw.stencilReference;
        vkCmdSetStencilReference(commands, VK_STENCIL_FACE_FRONT_AND_BACK, draw.stencilReference);
    }
    BindVertices(draw, *pipeline);
    if (draw.indices.buffer != nullptr) {
        vkCmdDrawIndexed(commands, draw.count, 1, draw.first, 0, 0);
    } else {
        vkCmdDraw(commands, draw.count, 1, draw.first, 0);
    }
}

void VulkanDevice::OpenForDrawing(const VulkanTarget& target) {
    const VulkanImage& color = static_cast<const VulkanTexture&>(*target.color).image;
    if (openTarget.view == color.view) {
        return;
    }
    CloseTarget();
    static_cast<VulkanTexture&>(*target.color).all.isOld = true;
    openTarget = {color.handle, color.view};
    VkCommandBuffer commands = Frame().commands;
    ChangeUse(commands, color.handle, sampledUse, drawnUse);
    ChangeUse(commands, target.depth.handle, depthUse, depthUse, {depthAspects});
    const VkRenderingAttachmentInfo colorInfo{.sType = VK_STRUCTURE_TYPE_RENDERING_ATTACHMENT_INFO,
                                              .imageView = color.view,
                                              .imageLayout = drawnUse.layout,
                                              .loadOp = VK_ATTACHMENT_LOAD_OP_LOAD,
                                              .storeOp = VK_ATTACHMENT_STORE_OP_STORE};
    const VkRenderingAttachmentInfo depthInfo{.sType = VK_STRUCTURE_TYPE_RENDERING_ATTACHMENT_INFO,
                                              .imageView = target.depth.view,
                                              .imageLayout = depthUse.layout,
                                              .loadOp = VK_ATTACHMENT_LOAD_OP_LOAD,
                                              .storeOp = VK_ATTACHMENT_STORE_OP_STORE};
    const VkRenderingInfo info{.sType = VK_STRUCTURE_TYPE_RENDERING_INFO,
                               .renderArea = WholeTarget(target),
                               .layerCount = 1,
                               .colorAttachmentCount = 1,
                               .pColorAttachments = &colorInfo,
                               .pDepthAttachment = &depthInfo,
                               .pStencilAttachment = &depthInfo};
    vkCmdBeginRendering(commands, &info);
}

void VulkanDevice::CloseTarget() {
    if (openTarget.color != VK_NULL_HANDLE) {
        vkCmdEndRendering(Frame().commands);
        ChangeUse(Frame().commands, openTarget.color, drawnUse, sampledUse);
        openTarget = {};
    }
}

bool VulkanDevice::BindStages(const GpuDraw& draw) {
    const std::array<const GpuStageInput*, 2> inputs = {&draw.vertex, &draw.pixel};
    const std::array<StageSets*, 2> stageSets = {&Frame().vertexSets, &Frame().pixelSets};
    for (uint32_t i = 0; i < inputs.size(); i++) {
        const StageKey key = MakeStageKey(*inputs[i]);
        const uint32_t offset = inputs[i]->constants.offset;
        const bool sameKey = bound.sets[i] != VK_NULL_HANDLE && bound.stages[i] == key;
        if (sameKey && bound.constantOffsets[i] == offset) {
            continue;
        }
        if (!sameKey) {
            bound.stages[i] = key;
            bound.sets[i] = stageSets[i]->Find(key);
            if (bound.sets[i] == VK_NULL_HANDLE) {
                return false;
            }
        }
        bound.constantOffsets[i] = offset;
        vkCmdBindDescriptorSets(Frame().commands, VK_PIPELINE_BIND_POINT_GRAPHICS, pipelineLayout,
                                i, 1, &bound.sets[i], 1, &offset);
    }
    if (const GpuTexture* last = LastTextureOf(draw)) {
        context->filters.last = static_cast<const VulkanTexture*>(last)->image.view;
    }
    return true;
}

StageKey VulkanDevice::MakeStageKey(const GpuStageInput& input) const {
    StageKey key;
    const GpuSlice& constants = input.constants;
    key.constants = constants.buffer != nullptr ? BufferOf(constants)->handle : zeros->handle;
    key.constantWindow = ConstantWindow(constants.buffer != nullptr ? constants.size : zeros->size);
    const GpuSampler& sampler = input.sampler;
    key.sampler = samplers[SamplerIndex(sampler)];
    VkImageView black = static_cast<const VulkanTexture&>(*blackPixel).image.view;
    for (size_t i = 0; i < key.textures.size(); i++) {
        const auto* texture = static_cast<const VulkanTexture*>(input.textures[i]);
        // A picture can't be read while it is drawn into.
        key.textures[i] = texture == nullptr || texture->image.view == openTarget.view
                              ? black
                              : texture->image.view;
    }
    for (size_t i = 0; i < key.textures.size() && !context->filters.own.empty(); i++) {
        const GpuSampler own = context->filters.SamplerOf(key.textures[i], sampler);
        if (own != sampler) {
            key.otherSampler = samplers[SamplerIndex(own)];
            key.otherTextures |= uint64_t{1} << i;
        }
    }
    return key;
}

void VulkanDevice::BindVertices(const GpuDraw& draw, const VulkanPipeline& pipeline) {
    VkCommandBuffer commands = Frame().commands;
    for (uint32_t i = 0; i < draw.vertices.size(); i++) {
        const GpuSlice& slice = draw.vertices[i];
        if (!pipeline.readsStream[i] || (bound.vertexBuffers[i] == BufferOf(slice)->handle &&
                                         bound.vertexOffsets[i] == slice.offset)) {
            continue;
        }
        bound.vertexBuffers[i] = BufferOf(slice)->handle;
        bound.vertexOffsets[i] = slice.offset;
        const VkDeviceSize offset = slice.offset;
        vkCmdBindVertexBuffers(commands, i, 1, &bound.vertexBuffers[i], &offset);
    }
    const GpuSlice& indices = draw.indices;
    if (indices.buffer != nullptr &&
        (bound.indexBuffer != BufferOf(indices)->handle || bound.indexOffset != indices.offset)) {
        bound.indexBuffer = BufferOf(indices)->handle;
        bound.indexOffset = indices.offset;
        vkCmdBindIndexBuffer(commands, bound.indexBuffer, indices.offset, VK_INDEX_TYPE_UINT32);
    }
}

// False: the draw's area is empty.
bool VulkanDevice::SetArea(const GpuDraw& draw) {
    const GpuTexture& picture = *draw.target->color;
    const GpuViewport viewport = draw.viewport.value_or(
        GpuViewport{0, 0, static_cast<float>(picture.width), static_cast<float>(picture.height)});
    const GpuRect scissor = ClipToTarget(draw.scissor, *draw.target);
    if (!(viewport.width > 0 && viewport.height > 0) || scissor.width == 0 || scissor.height == 0) {
        return false;
    }
    VkCommandBuffer commands = Frame().commands;
    if (bound.viewport != viewport) {
        bound.viewport = viewport;
        // Vulkan has y down in clip space: a negative height turns it over.
        const VkViewport flipped{viewport.x,        viewport.y + viewport.height,
                                 viewport.width,    -viewport.height,
                                 viewport.minDepth, viewport.maxDepth};
        vkCmdSetViewport(commands, 0, 1, &flipped);
    }
    if (bound.scissor != scissor) {
        bound.scissor = scissor;
        const VkRect2D area{
            {scissor.x, scissor.y},
            {static_cast<uint32_t>(scissor.width), static_cast<uint32_t>(scissor.height)}};
        vkCmdSetScissor(commands, 0, 1, &area);
    }
    return true;
}
