#include "engine/io/packing.h"

#include <libdeflate.h>

#include <algorithm>
#include <array>
#include <atomic>
#include <cstring>
#include <memory>

#include "engine/io/deflate_decoder.h"
#include "engine/io/delta_blocks.h"
#include "engine/io/fast_deflate.h"
#include "platform/jobs/jobs.h"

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
// Large data is packed in pieces of this size, side by side.
constexpr size_t pieceSize = 1 << 18;

uint32_t ReadChecksum(std::span<const uint8_t> bytes) {
    return static_cast<uint32_t>(bytes[0]) << 24 | bytes[1] << 16 | bytes[2] << 8 | bytes[3];
}

void AppendQuickly(std::vector<uint8_t>& target, std::span<const uint8_t> bytes) {
    const size_t count = std::max<size_t>((bytes.size() + pieceSize - 1) / pieceSize, 1);
    std::vector<std::vector<uint8_t>> pieces(count);
    ParallelFor(static_cast<int>(count), 1, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            const size_t start = i * pieceSize;
            const size_t size = std::min(pieceSize, bytes.size() - start);
            pieces[i] = DeflatePiece(bytes.subspan(start, size), i + 1u == count);
        }
    });
    size_t size = target.size();
    for (const auto& piece : pieces) {
        size += piece.size();
    }
    target.reserve(size + checksumSize);
    for (const auto& piece : pieces) {
        target.insert(target.end(), piece.begin(), piece.end());
    }
}

void AppendSmall(std::vector<uint8_t>& target, std::span<const uint8_t> bytes) {
    const Packer packer(libdeflate_alloc_compressor(6));
    const size_t start = target.size();
    target.resize(start + libdeflate_deflate_compress_bound(packer.get(), bytes.size()));
    const size_t used = libdeflate_deflate_compress(packer.get(), bytes.data(), bytes.size(),
                                                    target.data() + start, target.size() - start);
    target.resize(start + used);
}

struct UnpackedSize {
    size_t used; // of the packed bytes
    size_t written;
};

std::optional<UnpackedSize> UnpackStream(std::span<const uint8_t> packed,
                                         std::span<uint8_t> target) {
    const Unpacker unpacker(libdeflate_alloc_decompressor());
    UnpackedSize size;
    if (libdeflate_deflate_decompress_ex(unpacker.get(), packed.data(), packed.size(),
                                         target.data(), target.size(), &size.used,
                                         &size.written) != LIBDEFLATE_SUCCESS) {
        return std::nullopt;
    }
    return size;
}

// Unpacks the pieces of AppendQuickly side by side. No value: the stream has other pieces or none.
std::optional<UnpackedSize> UnpackPieces(std::span<const uint8_t> packed,
                                         std::span<uint8_t> target) {
    if (target.size() <= pieceSize) {
        return std::nullopt;
    }
    // Each piece but the last ends with an empty stored block. These bytes may appear elsewhere,
    // too; then the sizes don't fit.
    constexpr std::array<uint8_t, 4> pieceEnd = {0x00, 0x00, 0xff, 0xff};
    std::vector<size_t> starts = {0};
    while (const void* found = memmem(packed.data() + starts.back(), packed.size() - starts.back(),
                                      pieceEnd.data(), pieceEnd.size())) {
        starts.push_back(static_cast<const uint8_t*>(found) + pieceEnd.size() - packed.data());
    }
    const size_t lastPiece = starts.size() - 1;
    if (lastPiece == 0 || lastPiece > target.size() / pieceSize) {
        return std::nullopt;
    }

    std::atomic<bool> failed = false;
    UnpackedSize lastSize = {};
    ParallelFor(static_cast<int>(starts.size()), 1, [&](int begin, int end) {
        for (size_t i = begin; i < static_cast<size_t>(end) && !failed; i++) {
            const std::span<uint8_t> room = target.subspan(i * pieceSize);
            if (i == lastPiece) {
                const auto size = UnpackStream(packed.subspan(starts[i]), room);
                failed = failed || !size;
                lastSize = size.value_or(UnpackedSize{});
                continue;
            }
            // The library wants to see the end of a stream.
            constexpr std::array<uint8_t, 5> streamEnd = {0x01, 0x00, 0x00, 0xff, 0xff};
            std::vector<uint8_t> piece(packed.begin() + starts[i], packed.begin() + starts[i + 1]);
            piece.insert(piece.end(), streamEnd.begin(), streamEnd.end());
            const auto size = UnpackStream(piece, room.first(pieceSize));
            failed = failed || !size || size->written != pieceSize;
        }
    });
    if (failed) {
        return std::nullopt;
    }
    return UnpackedSize{starts[lastPiece] + lastSize.used,
                        lastPiece * pieceSize + lastSize.written};
}

CompressedBlock Compress(std::span<const uint8_t> bytes, PackEffort effort) {
    CompressedBlock block;
    block.size = bytes.size();
    AppendPacked(block.data, bytes, effort);
    return block;
}

} // namespace

void AppendPacked(std::vector<uint8_t>& target, std::span<const uint8_t> bytes, PackEffort effort) {
    if (effort == PackEffort::Fast) {
        AppendQuickly(target, bytes);
    } else {
        AppendSmall(target, bytes);
    }
    const uint32_t checksum = libdeflate_adler32(1, bytes.data(), bytes.size());
    for (int shift = 24; shift >= 0; shift -= 8) {
        target.push_back(static_cast<uint8_t>(checksum >> shift));
    }
}

std::optional<size_t> Unpack(std::span<const uint8_t> packed, std::span<uint8_t> target) {
    if (packed.size() < checksumSize) {
        return std::nullopt;
    }
    std::optional<UnpackedSize> size = UnpackPieces(packed, target);
    if (!size) {
        size = UnpackStream(packed, target);
    }
    if (!size || packed.size() - size->used < checksumSize ||
        ReadChecksum(packed.subspan(size->used)) !=
            libdeflate_adler32(1, target.data(), size->written)) {
        return std::nullopt;
    }
    return size->written;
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
    if (Unpack(block.data, bytes) != block.size) {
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
