#include "platform/shaders/spirv_cache.h"

#include <cstdio>
#include <cstring>

#include "platform/basics/hash.h"
#include "platform/files/files.h"

namespace {

// | checksum of the rest | length of the key | key | SPIR-V |
constexpr size_t lengthAt = sizeof(uint64_t);
constexpr size_t keyAt = lengthAt + sizeof(uint32_t);

std::span<const uint8_t> BytesOf(std::string_view text) {
    return {reinterpret_cast<const uint8_t*>(text.data()), text.size()};
}

std::string CacheFile(const std::string& folder, std::string_view key) {
    char name[32];
    std::snprintf(name, sizeof(name), "/%016llx.spv",
                  static_cast<unsigned long long>(HashBytes(BytesOf(key))));
    return folder + name;
}

} // namespace

std::optional<std::vector<uint32_t>> LoadCachedSpirv(const std::string& folder,
                                                     std::string_view key) {
    const std::optional<std::vector<uint8_t>> file = ReadWholeFile(CacheFile(folder, key));
    const size_t spirvAt = keyAt + key.size();
    if (!file || file->size() <= spirvAt || (file->size() - spirvAt) % sizeof(uint32_t) != 0) {
        return std::nullopt;
    }
    uint64_t checksum = 0;
    uint32_t keyLength = 0;
    std::memcpy(&checksum, file->data(), sizeof(checksum));
    std::memcpy(&keyLength, file->data() + lengthAt, sizeof(keyLength));
    if (checksum != HashBytes(std::span(*file).subspan(lengthAt)) || keyLength != key.size() ||
        std::memcmp(file->data() + keyAt, key.data(), key.size()) != 0) {
        return std::nullopt;
    }
    std::vector<uint32_t> spirv((file->size() - spirvAt) / sizeof(uint32_t));
    std::memcpy(spirv.data(), file->data() + spirvAt, file->size() - spirvAt);
    return spirv;
}

void SaveCachedSpirv(const std::string& folder, std::string_view key,
                     std::span<const uint32_t> spirv) {
    const uint32_t keyLength = static_cast<uint32_t>(key.size());
    std::vector<uint8_t> file(keyAt + key.size() + spirv.size_bytes());
    std::memcpy(file.data() + lengthAt, &keyLength, sizeof(keyLength));
    std::memcpy(file.data() + keyAt, key.data(), key.size());
    std::memcpy(file.data() + keyAt + key.size(), spirv.data(), spirv.size_bytes());
    const uint64_t checksum = HashBytes(std::span(file).subspan(lengthAt));
    std::memcpy(file.data(), &checksum, sizeof(checksum));
    // Without the file the next start only takes longer.
    static_cast<void>(SaveWholeFile(CacheFile(folder, key), file, Durability::Scratch));
}
