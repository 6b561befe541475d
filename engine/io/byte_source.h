#pragma once

// Where stored data is read from, in order: an open file or a block of memory.

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string_view>

#include "platform/files/file_streams.h"

struct ByteSource {
    std::unique_ptr<FileReader> file; // null: the bytes come from memory
    std::span<const uint8_t> memory;  // what is not read yet; borrowed
};

// No value: the file can't be opened.
std::optional<ByteSource> OpenFileSource(std::string_view path);
ByteSource MakeMemorySource(std::span<const uint8_t> memory);

uint64_t BytesLeft(const ByteSource& source);
// Fills the target with the next bytes. False: there are too few, and the source stays where it is.
[[nodiscard]] bool ReadFromSource(ByteSource& source, std::span<uint8_t> target);
