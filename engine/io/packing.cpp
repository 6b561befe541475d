#include "engine/io/packing.h"

#include <libdeflate.h>

#include <memory>

#include "engine/io/deflate_decoder.h"
#include "engine/io/delta_blocks.h"

namespace {

struct FreePacker {
    void operator()(libdeflate_compressor* packer) const { libdeflate_free_compressor(packer); }
    void operator()(libdeflate_decompressor* unpacker) const {
        libdeflate_free_decompressor(unpacker);
    }
};
using Packer = std::unique_ptr<libdeflate_compressor, FreePacker>;
using Unpacker = std::unique_ptr<libdeflate_decompressor, FreePacker>;

constexpr size_t checksumSize = 4;

uint32_t ReadChecksum(std::span<const uint8_t> bytes) {
    return static_cast<uint32_t>(bytes[0]) << 24 | bytes[1] << 16 | bytes[2] << 8 | bytes[3];
}

CompressedBlock Compress(std::span<const uint8_t> bytes, PackEffort effort) {
    CompressedBlock block;
    block.size = bytes.size();
    AppendPacked(block.data, bytes, effort);
    return block;
}

} // namespace

void AppendPacked(std::vector<uint8_t>& target, std::span<const uint8_t> bytes, PackEffort effort) {
    const Packer packer(libdeflate_alloc_compressor(effort == PackEffort::Fast ? 1 : 6));
    const size_t start = target.size();
    const size_t bound = libdeflate_deflate_compress_bound(packer.get(), bytes.size());
    target.resize(start + bound + checksumSize);
    const size_t used = libdeflate_deflate_compress(packer.get(), bytes.data(), bytes.size(),
                                                    target.data() + start, bound);
    const uint32_t checksum = libdeflate_adler32(1, bytes.data(), bytes.size());
    for (size_t i = 0; i < checksumSize; i++) {
        target[start + used + i] = static_cast<uint8_t>(checksum >> (24 - 8 * i));
    }
    target.resize(start + used + checksumSize);
}

bool Unpack(std::span<const uint8_t> packed, std::span<uint8_t> target) {
    const Unpacker unpacker(libdeflate_alloc_decompressor());
    size_t used = 0;
    size_t written = 0;
    if (libdeflate_deflate_decompress_ex(unpacker.get(), packed.data(), packed.size(),
                                         target.data(), target.size(), &used,
                                         &written) != LIBDEFLATE_SUCCESS ||
        written != target.size() || packed.size() - used < checksumSize) {
        return false;
    }
    return ReadChecksum(packed.subspan(used)) == libdeflate_adler32(1, target.data(), written);
}

CompressedBlock CompressBlock(std::span<const uint8_t> bytes) {
    return Compress(bytes, PackEffort::Fast);
}

CompressedBlock CompressBlockDefault(std::span<const uint8_t> bytes) {
    return Compress(bytes, PackEffort::Small);
}

std::optional<std::vector<uint8_t>> InflateStoredBlock(const CompressedBlock& block) {
    if (!MayUnpackTo(block.data.size(), block.size)) {
        return std::nullopt;
    }
    std::vector<uint8_t> bytes(block.size);
    if (!Unpack(block.data, bytes)) {
        // Blocks of the own coder have no checksum and no last block, and end with the data.
        // Anything else is a damaged zlib stream.
        const std::optional<DeflateEnd> end = DeflateDecode(block.data, bytes);
        if (!end || end->lastBlock || block.data.size() - end->bytesUsed >= checksumSize) {
            return std::nullopt;
        }
    }
    if (!UndoPrefilter(block.kind, bytes)) {
        return std::nullopt;
    }
    return bytes;
}
