#include "engine/io/memory_stream.h"

#include <algorithm>
#include <limits>

#include "engine/io/packing.h"

namespace {

void FailEmpty(MemoryReadStream& stream) {
    MemoryReadStreamFree(stream);
    stream.failed = true;
}

bool TakeBytes(ByteSource& source, size_t count, std::vector<uint8_t>& bytes) {
    if (count > BytesLeft(source)) {
        return false;
    }
    bytes.resize(count);
    return ReadFromSource(source, bytes);
}

// The text up to the next such byte, which is passed over.
std::string ReadTextUntil(MemoryReadStream& stream, uint8_t end, bool endMustBeThere) {
    const auto start = stream.data.begin() + static_cast<ptrdiff_t>(stream.position);
    const auto found = std::find(start, stream.data.end(), end);
    if (found == stream.data.end()) {
        stream.position = stream.data.size();
        if (endMustBeThere) {
            stream.failed = true;
            return {};
        }
    } else {
        stream.position = static_cast<size_t>(found - stream.data.begin()) + 1;
    }
    return {start, found};
}

} // namespace

void ReserveBytes(MemoryWriteStream& stream, size_t count) {
    const size_t needed = stream.bytes.size() + count;
    if (needed > stream.bytes.capacity()) {
        stream.bytes.reserve(std::max(needed, 2 * stream.bytes.capacity()));
    }
}

void WriteString(MemoryWriteStream& stream, std::string_view text) {
    text = text.substr(0, text.find('\0'));
    stream.bytes.insert(stream.bytes.end(), text.begin(), text.end());
    stream.bytes.push_back(0);
}

void WriteBytes(MemoryWriteStream& stream, std::span<const uint8_t> bytes) {
    stream.bytes.insert(stream.bytes.end(), bytes.begin(), bytes.end());
}

void MemoryWriteStreamCompress(MemoryWriteStream& stream) {
    if (stream.compressFlag) {
        stream.compressed = CompressBlock(stream.bytes);
    }
}

void MemoryWriteStreamCompressDefault(MemoryWriteStream& stream) {
    if (stream.compressFlag) {
        stream.compressed = CompressBlockDefault(stream.bytes);
    }
}

std::span<const uint8_t> MemoryWriteStreamData(const MemoryWriteStream& stream) {
    if (!stream.compressFlag) {
        return stream.bytes;
    }
    return stream.compressed ? std::span<const uint8_t>(stream.compressed->data)
                             : std::span<const uint8_t>();
}

bool AppendStoredBlock(std::vector<uint8_t>& target, const MemoryWriteStream& stream) {
    const std::span<const uint8_t> data = MemoryWriteStreamData(stream);
    constexpr size_t limit = std::numeric_limits<uint32_t>::max();
    const bool packed = stream.compressed && stream.compressed->size == stream.bytes.size();
    if (data.size() > limit || stream.bytes.size() > limit || (stream.compressFlag && !packed)) {
        return false;
    }
    MemoryWriteStream header;
    WriteInt32(header, static_cast<int64_t>(data.size()));
    WriteInt32(header, static_cast<int64_t>(stream.bytes.size()));
    target.insert(target.end(), header.bytes.begin(), header.bytes.end());
    target.insert(target.end(), data.begin(), data.end());
    return true;
}

Vec2 ReadVec2(MemoryReadStream& stream) {
    const float x = ReadFloat(stream);
    return {x, ReadFloat(stream)};
}

Vec3 ReadVec3(MemoryReadStream& stream) {
    const Vec2 xy = ReadVec2(stream);
    return {xy.x, xy.y, ReadFloat(stream)};
}

Quat ReadQuat(MemoryReadStream& stream) {
    const Vec3 xyz = ReadVec3(stream);
    return {ReadFloat(stream), xyz.x, xyz.y, xyz.z};
}

void ReadBytes(MemoryReadStream& stream, std::span<uint8_t> target) {
    if (target.size() > BytesLeft(stream)) {
        std::fill(target.begin(), target.end(), uint8_t{0});
        stream.position = stream.data.size();
        stream.failed = true;
        return;
    }
    std::copy_n(stream.data.data() + stream.position, target.size(), target.data());
    stream.position += target.size();
}

std::vector<uint8_t> ReadBytesAlloc(MemoryReadStream& stream, size_t count) {
    if (count > BytesLeft(stream)) {
        stream.position = stream.data.size();
        stream.failed = true;
        return {};
    }
    std::vector<uint8_t> bytes(count);
    ReadBytes(stream, bytes);
    return bytes;
}

std::string ReadString(MemoryReadStream& stream) {
    return ReadTextUntil(stream, 0, true);
}

std::string ReadStringAlt(MemoryReadStream& stream) {
    return ReadTextUntil(stream, '\n', false);
}

bool MemoryReadStreamLoadFile(MemoryReadStream& stream, ByteSource& source, size_t count) {
    MemoryReadStreamFree(stream);
    std::vector<uint8_t> bytes;
    if (!TakeBytes(source, count, bytes)) {
        FailEmpty(stream);
        return false;
    }
    stream.data = std::move(bytes);
    return true;
}

bool MemoryReadStreamReadChunk(MemoryReadStream& stream, ByteSource& source) {
    if (!MemoryReadStreamLoadFile(stream, source, 8)) {
        return false;
    }
    const auto packedLength = static_cast<uint32_t>(ReadInt32(stream));
    const auto size = static_cast<uint32_t>(ReadInt32(stream));
    if (!stream.compressedFlag) {
        return MemoryReadStreamLoadFile(stream, source, size);
    }
    CompressedBlock block;
    block.size = size;
    if (!TakeBytes(source, packedLength, block.data)) {
        FailEmpty(stream);
        return false;
    }
    MemoryReadStreamFree(stream);
    if (packedLength == 0 || size == 0) {
        return true;
    }
    auto unpacked = InflateStoredBlock(block);
    if (!unpacked) {
        FailEmpty(stream);
        return false;
    }
    stream.data = std::move(*unpacked);
    return true;
}

size_t MemoryReadStreamFromBlock(MemoryReadStream& stream, std::span<const uint8_t> memory) {
    ByteSource source = MakeMemorySource(memory);
    return MemoryReadStreamReadChunk(stream, source) ? memory.size() - BytesLeft(source) : 0;
}

void MemoryReadStreamFree(MemoryReadStream& stream) {
    stream.data = {};
    stream.position = 0;
    stream.failed = false;
}
