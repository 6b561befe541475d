#pragma once

// Data that the GPU reads during one frame only, packed into buffers that serve again and again.

#include "platform/gpu/gpu.h"

// A buffer that the processor writes into.
struct MappedBuffer {
    std::unique_ptr<GpuBuffer> buffer; // null: no memory
    std::byte* bytes = nullptr;
};

class FrameData {
public:
    using MakeBuffer = std::function<MappedBuffer(uint32_t size)>;

    // Constants must begin at multiples of the alignment.
    FrameData(uint64_t alignment, MakeBuffer makeBuffer);

    // No buffer in the result: no memory.
    GpuSlice Push(std::span<const std::byte> data);

    // The GPU is done with everything. Buffers that weren't needed since the last call are let go.
    void Reset();

    uint64_t TotalSize() const;

private:
    bool NextBuffer(uint64_t room);

    uint64_t alignment;
    MakeBuffer makeBuffer;
    std::vector<MappedBuffer> buffers;
    size_t usedBuffers = 0; // the last of them is being filled
    uint64_t filled = 0;    // bytes of it
};
