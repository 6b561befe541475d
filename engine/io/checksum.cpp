#include "engine/io/checksum.h"

#include <libdeflate.h>

#include <algorithm>
#include <vector>

#include "platform/files/file_streams.h"
#include "platform/jobs/jobs.h"

namespace {

// Checksums are polynomials with x^0 in the highest bit. This is their product, modulo that of
// CRC-32.
uint32_t Product(uint32_t a, uint32_t b) {
    constexpr uint32_t polynomial = 0xEDB88320;
    uint32_t product = 0;
    for (; a != 0; a <<= 1) {
        product ^= a >> 31 != 0 ? b : 0;
        b = b >> 1 ^ ((b & 1) != 0 ? polynomial : 0);
    }
    return product;
}

// Of two pieces, one behind the other: each byte of the second multiplies the first sum by x^8.
uint32_t JoinChecksums(uint32_t first, uint32_t second, size_t secondSize) {
    for (uint32_t power = 1 << (31 - 8); secondSize != 0; secondSize >>= 1) {
        first = (secondSize & 1) != 0 ? Product(first, power) : first;
        power = Product(power, power);
    }
    return first ^ second;
}

} // namespace

uint32_t ChecksumOf(std::span<const uint8_t> bytes) {
    return ContinueChecksum(0, bytes);
}

uint32_t ContinueChecksum(uint32_t checksum, std::span<const uint8_t> bytes) {
    constexpr size_t pieceSize = 2 << 20;
    const auto sizeOf = [&](size_t i) { return std::min(pieceSize, bytes.size() - i * pieceSize); };
    std::vector<uint32_t> sums((bytes.size() + pieceSize - 1) / pieceSize);
    ParallelFor(static_cast<int>(sums.size()), 1, [&](int i, int) {
        sums[i] = libdeflate_crc32(i == 0 ? checksum : 0, &bytes[i * pieceSize], sizeOf(i));
    });
    for (size_t i = 0; i < sums.size(); i++) {
        checksum = i == 0 ? sums[0] : JoinChecksums(checksum, sums[i], sizeOf(i));
    }
    return checksum;
}

std::optional<uint32_t> ChecksumOfFile(std::string_view path) {
    constexpr int64_t pieceSize = 32 << 20;
    FileReader file(path);
    if (!file.IsOpen()) {
        return std::nullopt;
    }
    uint32_t checksum = 0;
    std::vector<uint8_t> piece(std::min(pieceSize, file.Size()));
    for (int64_t left = file.Size(); left > 0; left -= std::ssize(piece)) {
        piece.resize(std::min(pieceSize, left));
        if (!file.Read(piece.data(), piece.size())) {
            return std::nullopt;
        }
        checksum = ContinueChecksum(checksum, piece);
    }
    return checksum;
}
