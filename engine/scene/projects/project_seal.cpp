#include "engine/scene/projects/project_seal.h"

#include <algorithm>
#include <array>

#include "engine/io/checksum.h"
#include "engine/io/memory_stream.h"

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
