#include "engine/io/byte_source.h"

#include <algorithm>

std::optional<ByteSource> OpenFileSource(std::string_view path) {
    ByteSource source;
    source.file = std::make_unique<FileReader>(path);
    if (!source.file->IsOpen()) {
        return std::nullopt;
    }
    return source;
}

ByteSource MakeMemorySource(std::span<const uint8_t> memory) {
    return {nullptr, memory};
}

uint64_t BytesLeft(const ByteSource& source) {
    return source.file ? static_cast<uint64_t>(source.file->Size() - source.file->Position())
                       : source.memory.size();
}

bool ReadFromSource(ByteSource& source, std::span<uint8_t> target) {
    if (target.size() > BytesLeft(source)) {
        return false;
    }
    if (source.file) {
        return source.file->Read(target.data(), target.size());
    }
    std::copy_n(source.memory.begin(), target.size(), target.begin());
    source.memory = source.memory.subspan(target.size());
    return true;
}
