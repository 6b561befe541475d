#include "engine/render/device_effects.h"

#include "engine/render/effect_sources.h"
#include "engine/render/render_device.h"
#include "engine/shader/builtin_effects.h"

namespace {

void CompileDeviceEffect(RenderDevice& device, VertexBuffer& buffer) {
    const std::optional<std::string> source =
        LoadBuiltinEffect(device.options.programFolder, buffer.name);
    const std::optional<EffectFailure> failure =
        source ? VertexBufferSetEffect(buffer, *source) : EffectFailure{"Its file is missing."};
    if (failure) {
        ReportMessage(device, "The effect " + buffer.name + " can't be used. " + failure->text);
    }
}

} // namespace

void CreateDeviceEffects(RenderDevice& device) {
    for (size_t i = 0; i < device.deviceEffects.buffers.size(); i++) {
        if (BuiltinEffects()[i].compileAtDeviceInit) {
            EnsureBuiltinEffect(device, static_cast<DeviceEffect>(i));
        }
    }
}

VertexBuffer& EnsureBuiltinEffect(RenderDevice& device, DeviceEffect effect) {
    std::unique_ptr<VertexBuffer>& buffer =
        device.deviceEffects.buffers[static_cast<size_t>(effect)];
    if (buffer == nullptr) {
        buffer = std::make_unique<VertexBuffer>();
        buffer->name = BuiltinEffects()[static_cast<size_t>(effect)].name;
        VertexBufferSetDevice(*buffer, device);
        CompileDeviceEffect(device, *buffer);
    }
    return *buffer;
}
