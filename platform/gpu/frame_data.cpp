#include "platform/gpu/frame_data.h"

#include <algorithm>
#include <limits>

namespace {

constexpr uint64_t bufferSize = 4 << 20;

} // namespace

FrameData::FrameData(uint64_t alignment, MakeBuffer makeBuffer)
    : alignment(std::max<uint64_t>(alignment, 16)), makeBuffer(std::move(makeBuffer)) {}

GpuSlice FrameData::Push(std::span<const std::byte> data) {
    // Shaders see constants through a window that can be larger than the data (see ConstantWindow)
    // and must lie inside the buffer.
    const uint64_t room = std::max<uint64_t>(data.size(), gpuConstantBytes);
    if ((usedBuffers == 0 || filled + room > buffers[usedBuffers - 1].buffer->size) &&
        !NextBuffer(room)) {
        return {};
    }
    const MappedBuffer& buffer = buffers[usedBuffers - 1];
    const GpuSlice slice{buffer.buffer.get(), static_cast<uint32_t>(filled),
                         static_cast<uint32_t>(data.size())};
    std::copy(data.begin(), data.end(), buffer.bytes + filled);
    filled = (filled + data.size() + alignment - 1) & ~(alignment - 1);
    return slice;
}

void FrameData::Reset() {
    buffers.erase(buffers.begin() + static_cast<ptrdiff_t>(usedBuffers), buffers.end());
    usedBuffers = 0;
    filled = 0;
}

uint64_t FrameData::TotalSize() const {
    uint64_t size = 0;
    for (size_t i = 0; i < usedBuffers; i++) {
        size += buffers[i].buffer->size;
    }
    return size;
}

bool FrameData::NextBuffer(uint64_t room) {
    if (usedBuffers == buffers.size() || buffers[usedBuffers].buffer->size < room) {
        if (room > std::numeric_limits<uint32_t>::max()) {
            return false;
        }
        MappedBuffer buffer = makeBuffer(static_cast<uint32_t>(std::max(room, bufferSize)));
        if (buffer.buffer == nullptr) {
            return false;
        }
        buffers.insert(buffers.begin() + static_cast<ptrdiff_t>(usedBuffers), std::move(buffer));
    }
    usedBuffers++;
    filled = 0;
    return true;
}
