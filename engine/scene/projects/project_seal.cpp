#include "engine/scene/projects/project_seal.h"

#include <libdeflate.h>

#include <algorithm>
#include <array>

#include "engine/io/memory_stream.h"
#include "platform/jobs/jobs.h"

namespace {

constexpr size_t sealOffset = 240, sealSize = 20, sealEnd = sealOffset + sealSize;
// Its zero ends any text in front of it.
constexpr std::array<uint8_t, 8> marker = {0, 0x89, 'S', 'E', 'A', 'L', 0x1A, 0xFE};

std::vector<uint8_t> BytesOf(const ProjectSeal& seal) {
    MemoryWriteStream stream;
    WriteBytes(stream, marker);
    WriteInt64(stream, static_cast<int64_t>(seal.length));
    WriteInt32(stream, seal.checksum);
    return std::move(stream.bytes);
}

// A marker with a wrong byte counts too, or that damage would switch the check off.
bool IsSealed(std::span<const uint8_t> file) {
    if (file.size() < sealEnd) {
        return false;
    }
    int wrongBytes = 0;
    for (size_t i = 0; i < marker.size(); i++) {
        wrongBytes += file[sealOffset + i] != marker[i];
    }
    return wrongBytes <= 1;
}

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

// Large files are summed in pieces, on all processors.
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

} // namespace

void AddToProjectSeal(ProjectSeal& seal, std::span<const uint8_t> bytes) {
    const auto placeOf = [&](uint64_t offset) {
        return std::clamp<uint64_t>(offset, seal.length, seal.length + bytes.size()) - seal.length;
    };
    for (const auto part : {bytes.first(placeOf(sealOffset)), bytes.subspan(placeOf(sealEnd))}) {
        seal.checksum = ContinueChecksum(seal.checksum, part);
    }
    seal.length += bytes.size();
}

void WriteProjectSeal(FileWriter& target, const ProjectSeal& seal) {
    target.Seek(sealOffset);
    target.Write(BytesOf(seal).data(), sealSize);
}

bool CheckProjectSeal(std::span<const uint8_t> file, std::string& error) {
    if (!IsSealed(file)) {
        return true;
    }
    ProjectSeal found;
    AddToProjectSeal(found, file);
    if (std::ranges::equal(file.subspan(sealOffset, sealSize), BytesOf(found))) {
        return true;
    }
    uint64_t length = 0;
    for (size_t i = 0; i < sizeof length; i++) {
        length |= uint64_t{file[sealOffset + marker.size() + i]} << (8 * i);
    }
    error = length == found.length
                ? "The project is damaged: it has changed since it was saved."
                : "The project is damaged: it has " + std::to_string(found.length) +
                      " bytes, and was saved with " + std::to_string(length) + ".";
    error += " \"projects convert --ignore-seal\" may rescue it.";
    return false;
}

void RemoveProjectSeal(std::span<uint8_t> file) {
    if (IsSealed(file)) {
        std::ranges::fill(file.subspan(sealOffset, sealSize), 0);
    }
}
