#include "engine/io/byte_source.h"

#include <algorithm>
#include <string>

#include "platform/files/files.h"

std::optional<ByteSource> OpenFileSource(std::string_view path) {
    if (!FileExists(path)) {
        return std::nullopt;
    }
    ByteSource source;
    source.file.reset(std::fopen(ResolvePath(path).c_str(), "rbe"));
    if (!source.file || fseeko(source.file.get(), 0, SEEK_END) != 0) {
        return std::nullopt;
    }
    const off_t size = ftello(source.file.get());
    if (size < 0 || fseeko(source.file.get(), 0, SEEK_SET) != 0) {
        return std::nullopt;
    }
    source.size = static_cast<uint64_t>(size);
    return source;
}

ByteSource MakeMemorySource(std::span<const uint8_t> memory) {
    ByteSource source;
    source.memory = memory;
    source.size = memory.size();
    return source;
}

bool ReadFromSource(ByteSource& source, std::span<uint8_t> target) {
    if (target.size() > BytesLeft(source)) {
        return false;
    }
    if (!source.file) {
        std::copy_n(source.memory.begin() + source.position, target.size(), target.begin());
    } else if (std::fread(target.data(), 1, target.size(), source.file.get()) != target.size()) {
        fseeko(source.file.get(), static_cast<off_t>(source.position), SEEK_SET);
        return false;
    }
    source.position += target.size();
    return true;
}

bool SkipInSource(ByteSource& source, uint64_t count) {
    if (count > BytesLeft(source)) {
        return false;
    }
    const uint64_t position = source.position + count;
    if (source.file && fseeko(source.file.get(), static_cast<off_t>(position), SEEK_SET) != 0) {
        return false;
    }
    source.position = position;
    return true;
}
