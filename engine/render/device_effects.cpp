#include "engine/render/device_effects.h"

#include "engine/render/effect_sources.h"
#include "engine/render/render_device.h"
#include "engine/shader/builtin_effects.h"
#include "platform/jobs/jobs.h"

namespace {

void CompileDeviceEffect(const RenderDevice& device, VertexBuffer& buffer) {
    SetProgramEffect(
        buffer,
        LoadBuiltinEffect(device.options.programFolder, buffer.name).value_or(std::string()));
}

VertexBuffer& MakeEffectBuffer(RenderDevice& device, size_t effect) {
    std::unique_ptr<VertexBuffer>& buffer = device.deviceEffects.buffers[effect];
    buffer = std::make_unique<VertexBuffer>();
    buffer->name = BuiltinEffects()[effect].name;
    VertexBufferSetDevice(*buffer, device);
    return *buffer;
}

} // namespace

void CreateDeviceEffects(RenderDevice& device) {
    std::vector<VertexBuffer*> made;
    for (size_t i = 0; i < device.deviceEffects.buffers.size(); i++) {
        if (BuiltinEffects()[i].compileAtDeviceInit) {
            made.push_back(&MakeEffectBuffer(device, i));
        }
    }
    ParallelFor(static_cast<int>(made.size()), 1, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            CompileDeviceEffect(device, *made[i]);
        }
    });
}

VertexBuffer& EnsureBuiltinEffect(RenderDevice& device, DeviceEffect effect) {
    const auto index = static_cast<size_t>(effect);
    if (device.deviceEffects.buffers[index] == nullptr) {
        CompileDeviceEffect(device, MakeEffectBuffer(device, index));
    }
    return *device.deviceEffects.buffers[index];
}
