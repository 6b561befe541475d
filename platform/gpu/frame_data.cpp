#include "platform/gpu/frame_data.h"

#include <algorithm>
#include <limits>

namespace {

constexpr uint64_t bufferSize = 4 << 20;

} // namespace

FrameData::FrameData(std::shared_ptr<VulkanContext> context)
    : context(std::move(context)),
      alignment(std::max<uint64_t>(this->context->properties.limits.minUniformBufferOffsetAlignment,
                                   16)) {}

GpuSlice FrameData::Push(std::span<const std::byte> data) {
    // Shaders see constants through a window that can be larger than the data (see ConstantWindow)
    // and must lie inside the buffer.
    const uint64_t room = std::max<uint64_t>(data.size(), gpuConstantBytes);
    if ((usedBuffers == 0 || filled + room > buffers[usedBuffers - 1]->size) && !NextBuffer(room)) {
        return {};
    }
    const VulkanBuffer& buffer = *buffers[usedBuffers - 1];
    const GpuSlice slice{&buffer, static_cast<uint32_t>(filled),
                         static_cast<uint32_t>(data.size())};
    std::copy(data.begin(), data.end(), buffer.Mapped() + filled);
    filled = (filled + data.size() + alignment - 1) & ~(alignment - 1);
    return slice;
}

void FrameData::Reset() {
    buffers.resize(usedBuffers);
    usedBuffers = 0;
    filled = 0;
}

uint64_t FrameData::TotalSize() const {
    uint64_t size = 0;
    for (size_t i = 0; i < usedBuffers; i++) {
        size += buffers[i]->size;
    }
    return size;
}

bool FrameData::NextBuffer(uint64_t room) {
    if (usedBuffers == buffers.size() || buffers[usedBuffers]->size < room) {
        if (room > std::numeric_limits<uint32_t>::max()) {
            return false;
        }
        auto buffer = CreateVulkanBuffer(context, static_cast<uint32_t>(std::max(room, bufferSize)),
                                         MemoryUse::Upload);
        if (buffer == nullptr) {
            return false;
        }
        buffers.insert(buffers.begin() + static_cast<ptrdiff_t>(usedBuffers), std::move(buffer));
    }
    usedBuffers++;
    filled = 0;
    return true;
}
