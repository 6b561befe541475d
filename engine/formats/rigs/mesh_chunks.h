#pragma once

// The chunks of binary mesh and skeleton files:
//
//   u16 0x1000 | text                             once, at the start
//   u16 id | i32 length, with these six bytes | contents
//
// A text ends with a line feed. Writers get the lengths of chunks that hold texts or other chunks
// wrong, so readers go by the contents wherever they know them.

#include <optional>

#include "engine/formats/model/byte_reader.h"

constexpr uint16_t headerChunk = 0x1000;
constexpr int chunkHeaderSize = 6;

struct MeshChunk {
    uint16_t id = 0;
    int64_t length = 0; // of the contents
};

inline std::string_view ReadChunkText(ByteReader& file) {
    const auto start = file.bytes.begin() + file.position;
    const std::string_view line = file.ReadText(std::find(start, file.bytes.end(), '\n') - start);
    file.Take(1);
    return line;
}

// A reader behind the header, whose id tells the byte order. No value: there is none.
inline std::optional<ByteReader> OpenMeshChunks(std::span<const uint8_t> bytes) {
    ByteReader file = {bytes, !bytes.empty() && bytes[0] != 0};
    if (file.Read<uint16_t>() != headerChunk) {
        return std::nullopt;
    }
    ReadChunkText(file);
    return file;
}

inline MeshChunk ReadMeshChunk(ByteReader& file) {
    return {file.Read<uint16_t>(), int64_t{file.Read<int32_t>()} - chunkHeaderSize};
}

inline void SkipMeshChunk(ByteReader& file, const MeshChunk& chunk) {
    file.Seek(chunk.length < 0 ? -1 : static_cast<int64_t>(file.position) + chunk.length);
}
