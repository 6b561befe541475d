#pragma once

// Where stored data is read from, in order: an open file or a block of memory.

#include <cstdint>
#include <cstdio>
#include <memory>
#include <optional>
#include <span>
#include <string_view>

struct CloseFile {
    void operator()(std::FILE* file) const { std::fclose(file); }
};

struct ByteSource {
    std::unique_ptr<std::FILE, CloseFile> file; // null: the bytes come from memory
    std::span<const uint8_t> memory;            // must outlive the source
    uint64_t size = 0;
    uint64_t position = 0;
};

// No value: the file can't be opened.
std::optional<ByteSource> OpenFileSource(std::string_view path);
ByteSource MakeMemorySource(std::span<const uint8_t> memory);

inline uint64_t BytesLeft(const ByteSource& source) {
    return source.size - source.position;
}

// Fills the target with the next bytes. False: there are too few, and the source stays where it is.
[[nodiscard]] bool ReadFromSource(ByteSource& source, std::span<uint8_t> target);
[[nodiscard]] bool SkipInSource(ByteSource& source, uint64_t count);
