#pragma once

// What the writers of binary formats share.

#include <cstring>
#include <initializer_list>

#include "engine/io/memory_stream.h"

// Each with 32 bits.
inline void WriteInts(MemoryWriteStream& stream, std::initializer_list<int64_t> values) {
    for (const int64_t value : values) {
        WriteInt32(stream, value);
    }
}

// u16 id | u32 length, these six bytes included | what the function writes
template <typename Id, typename WriteContent>
void WriteChunk(MemoryWriteStream& stream, Id id, WriteContent writeContent) {
    const size_t start = stream.bytes.size();
    WriteInt16(stream, static_cast<int>(id));
    WriteInt32(stream, 0);
    writeContent();
    const auto length = static_cast<uint32_t>(stream.bytes.size() - start);
    std::memcpy(&stream.bytes[start + sizeof(uint16_t)], &length, sizeof(length));
}
