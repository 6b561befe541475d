#pragma once

// Typed values in little-endian byte order, written to and read from memory without tags or gaps:
// a reader takes exactly the sequence that the writer wrote.
//
// A stream is stored as a block:
//
//   u32 packed length L | u32 size N | L bytes
//
// The bytes are zlib's output without its two header bytes, or the N bytes themselves (L = N).
// Which of the two stands in no block: the reader learns it from the file's own header.

#include <array>
#include <bit>
#include <cstdint>
#include <cstring>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "engine/io/byte_source.h"
#include "engine/io/compressed_block.h"
#include "engine/io/shared_bytes.h"
#include "engine/math/vectors.h"

// ---- Writing

struct MemoryWriteStream {
    std::vector<uint8_t> bytes;
    std::optional<CompressedBlock> compressed; // of the last compress call
    bool compressFlag = true;                  // false: stored as it is
};

// Makes room for so many more bytes at once. Only worth it before many small writes.
void ReserveBytes(MemoryWriteStream& stream, size_t count);

template <size_t count>
void WriteLittleEndian(MemoryWriteStream& stream, uint64_t value) {
    std::array<uint8_t, count> bytes;
    for (size_t i = 0; i < count; i++) {
        bytes[i] = static_cast<uint8_t>(value >> (8 * i));
    }
    stream.bytes.insert(stream.bytes.end(), bytes.begin(), bytes.end());
}

// Integers are cut to the stored width.
inline void WriteU8(MemoryWriteStream& stream, int value) {
    WriteLittleEndian<1>(stream, static_cast<uint64_t>(value));
}
inline void WriteInt16(MemoryWriteStream& stream, int value) {
    WriteLittleEndian<2>(stream, static_cast<uint64_t>(value));
}
inline void WriteUInt24(MemoryWriteStream& stream, uint32_t value) {
    WriteLittleEndian<3>(stream, value);
}
inline void WriteInt32(MemoryWriteStream& stream, int64_t value) {
    WriteLittleEndian<4>(stream, static_cast<uint64_t>(value));
}
inline void WriteInt64(MemoryWriteStream& stream, int64_t value) {
    WriteLittleEndian<8>(stream, static_cast<uint64_t>(value));
}
inline void WriteFloat(MemoryWriteStream& stream, float value) {
    WriteLittleEndian<4>(stream, std::bit_cast<uint32_t>(value));
}
inline void WriteDouble(MemoryWriteStream& stream, double value) {
    WriteLittleEndian<8>(stream, std::bit_cast<uint64_t>(value));
}
inline void WriteVec2(MemoryWriteStream& stream, const Vec2& value) {
    WriteFloat(stream, value.x);
    WriteFloat(stream, value.y);
}
inline void WriteVec3(MemoryWriteStream& stream, const Vec3& value) {
    WriteFloat(stream, value.x);
    WriteFloat(stream, value.y);
    WriteFloat(stream, value.z);
}
// The text up to its first zero, and a zero.
void WriteString(MemoryWriteStream& stream, std::string_view text);
void WriteBytes(MemoryWriteStream& stream, std::span<const uint8_t> bytes);

// Packs what was written, unless compression is off: quickly, or better.
void MemoryWriteStreamCompress(MemoryWriteStream& stream);
void MemoryWriteStreamCompressDefault(MemoryWriteStream& stream);
// The bytes to store: packed ones, or all that was written when compression is off. Compress first.
std::span<const uint8_t> MemoryWriteStreamData(const MemoryWriteStream& stream);
// Adds the stored block to the target. False: it is too large for its 32-bit lengths, or was not
// packed since the last write.
[[nodiscard]] bool AppendStoredBlock(std::vector<uint8_t>& target, const MemoryWriteStream& stream);

// ---- Reading

// Reads past the end give zeros and set `failed`, which stays set: test it after a record is read
// and before the record is used. Counts must be checked against BytesLeft before they size
// anything.
struct MemoryReadStream {
    SharedBytes data;
    size_t position = 0;
    bool compressedFlag = true; // stored blocks read into this stream are packed
    bool failed = false;
};

inline size_t BytesLeft(const MemoryReadStream& stream) {
    return stream.data.size() - stream.position;
}
inline bool MemoryReadStreamAtEnd(const MemoryReadStream& stream) {
    return BytesLeft(stream) == 0;
}

template <size_t count>
uint32_t ReadLittleEndian(MemoryReadStream& stream) {
    static_assert(count <= sizeof(uint32_t) && std::endian::native == std::endian::little);
    if (count > BytesLeft(stream)) {
        stream.position = stream.data.size();
        stream.failed = true;
        return 0;
    }
    uint32_t value = 0;
    std::memcpy(&value, &stream.data[stream.position], count);
    stream.position += count;
    return value;
}

inline uint8_t ReadU8(MemoryReadStream& stream) {
    return static_cast<uint8_t>(ReadLittleEndian<1>(stream));
}
inline uint16_t ReadU16(MemoryReadStream& stream) {
    return static_cast<uint16_t>(ReadLittleEndian<2>(stream));
}
inline uint32_t ReadUInt24(MemoryReadStream& stream) {
    return ReadLittleEndian<3>(stream);
}
inline int32_t ReadInt32(MemoryReadStream& stream) {
    return static_cast<int32_t>(ReadLittleEndian<4>(stream));
}
inline float ReadFloat(MemoryReadStream& stream) {
    return std::bit_cast<float>(ReadLittleEndian<4>(stream));
}
Vec2 ReadVec2(MemoryReadStream& stream);
Vec3 ReadVec3(MemoryReadStream& stream);
// Stored as x, y, z, w.
Quat ReadQuat(MemoryReadStream& stream);
void ReadBytes(MemoryReadStream& stream, std::span<uint8_t> target);
// Empty if there are fewer.
std::vector<uint8_t> ReadBytesAlloc(MemoryReadStream& stream, size_t count);
// The text up to the next zero, which must be there.
std::string ReadString(MemoryReadStream& stream);
// The text up to the next line feed or the end.
std::string ReadStringAlt(MemoryReadStream& stream);

// The loads below replace what the stream held and start at its first byte. After a false result
// the stream is empty and failed.

[[nodiscard]] bool MemoryReadStreamLoadFile(MemoryReadStream& stream, ByteSource& source,
                                            size_t count);
// Reads the next stored block, unpacked if the stream's compressed flag is set.
[[nodiscard]] bool MemoryReadStreamReadChunk(MemoryReadStream& stream, ByteSource& source);
// The same from the start of a piece of memory. Returns the bytes that the block takes there; 0: it
// is damaged.
[[nodiscard]] size_t MemoryReadStreamFromBlock(MemoryReadStream& stream,
                                               std::span<const uint8_t> memory);
void MemoryReadStreamFree(MemoryReadStream& stream);
