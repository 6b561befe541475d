#include "platform/gpu/recording_gpu.h"

#include <algorithm>

#include "platform/gpu/gpu_checks.h"

RecordingGpuDevice::RecordingGpuDevice() {
    name = "recording";
    maxTextureSize = 8192;
}

std::unique_ptr<GpuBuffer> RecordingGpuDevice::CreateBuffer(std::span<const std::byte> data) {
    auto buffer = std::make_unique<RecordedBuffer>();
    buffer->size = static_cast<uint32_t>(data.size());
    buffer->bytes.assign(data.begin(), data.end());
    return buffer;
}

std::unique_ptr<GpuTexture> RecordingGpuDevice::CreateTexture(int width, int height, int levels) {
    if (!IsTextureSize(*this, width, height, levels)) {
        return nullptr;
    }
    auto texture = std::make_unique<RecordedTexture>();
    texture->width = width;
    texture->height = height;
    texture->levels = levels;
    for (int level = 0; level < levels; level++) {
        const GpuRect area = LevelArea(*texture, level);
        texture->pixels.emplace_back(size_t{4} * area.width * area.height);
    }
    return texture;
}

std::unique_ptr<GpuTarget> RecordingGpuDevice::CreateTarget(int width, int height) {
    auto target = std::make_unique<GpuTarget>();
    target->color = CreateTexture(width, height);
    return target->color != nullptr ? std::move(target) : nullptr;
}

std::unique_ptr<GpuShader> RecordingGpuDevice::CreateShader(std::span<const uint32_t> spirv) {
    auto shader = std::make_unique<RecordedShader>();
    shader->spirv.assign(spirv.begin(), spirv.end());
    return shader;
}

std::unique_ptr<GpuSwapChain> RecordingGpuDevice::CreateSwapChain(const GpuWindow& window) {
    auto swapChain = std::make_unique<RecordedSwapChain>();
    swapChain->window = window;
    return swapChain;
}

const GpuPipeline* RecordingGpuDevice::FindPipeline(const GpuPipelineState& state) {
    const auto found = std::find_if(pipelines.begin(), pipelines.end(),
                                    [&](const auto& pipeline) { return pipeline->state == state; });
    if (found != pipelines.end()) {
        return found->get();
    }
    pipelines.push_back(std::make_unique<RecordedPipeline>());
    pipelines.back()->state = state;
    return pipelines.back().get();
}

bool RecordingGpuDevice::UpdateBuffer(GpuBuffer& buffer, uint32_t offset,
                                      std::span<const std::byte> data) {
    if (!FitsBuffer(buffer, offset, data)) {
        return false;
    }
    std::copy(data.begin(), data.end(),
              static_cast<RecordedBuffer&>(buffer).bytes.begin() + offset);
    calls.push_back({.kind = GpuCallKind::UpdateBuffer, .buffer = &buffer});
    return true;
}

bool RecordingGpuDevice::UpdateTexture(GpuTexture& texture, int level, const GpuRect& area,
                                       std::span<const uint8_t> pixels) {
    if (!FitsTexture(texture, level, area, pixels)) {
        return false;
    }
    std::vector<uint8_t>& all = static_cast<RecordedTexture&>(texture).pixels[level];
    const size_t rowBytes = size_t{4} * area.width;
    for (int row = 0; row < area.height; row++) {
        const size_t pixel = size_t{1} * (area.y + row) * LevelArea(texture, level).width + area.x;
        std::copy_n(pixels.begin() + row * rowBytes, rowBytes, all.begin() + 4 * pixel);
    }
    calls.push_back(
        {.kind = GpuCallKind::UpdateTexture, .texture = &texture, .level = level, .area = area});
    return true;
}

std::optional<std::vector<uint8_t>> RecordingGpuDevice::ReadTexture(const GpuTexture& texture,
                                                                    int level) {
    if (level < 0 || level >= texture.levels) {
        return std::nullopt;
    }
    calls.push_back({.kind = GpuCallKind::ReadTexture, .texture = &texture, .level = level});
    return static_cast<const RecordedTexture&>(texture).pixels[level];
}

GpuSlice RecordingGpuDevice::PushData(std::span<const std::byte> data) {
    pushed.push_back(CreateBuffer(data));
    return {pushed.back().get(), 0, pushed.back()->size};
}

void RecordingGpuDevice::Clear(GpuTarget& target, const GpuClear& values) {
    calls.push_back({.kind = GpuCallKind::Clear, .target = &target, .clear = values});
}

void RecordingGpuDevice::Draw(const GpuDraw& draw) {
    calls.push_back({.kind = GpuCallKind::Draw, .draw = draw});
}

GpuStatus RecordingGpuDevice::EndFrame() {
    calls.push_back({.kind = GpuCallKind::EndFrame});
    return status;
}

GpuStatus RecordingGpuDevice::Present(GpuSwapChain&, const GpuTexture& picture) {
    calls.push_back({.kind = GpuCallKind::Present, .texture = &picture});
    return status;
}

const GpuPipelineState& RecordedState(const GpuDraw& draw) {
    return static_cast<const RecordedPipeline*>(draw.pipeline)->state;
}

std::span<const std::byte> RecordedBytes(const GpuSlice& slice) {
    if (slice.buffer == nullptr) {
        return {};
    }
    return std::span(static_cast<const RecordedBuffer*>(slice.buffer)->bytes).subspan(slice.offset);
}
