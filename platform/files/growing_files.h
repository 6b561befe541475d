#pragma once

// For caches: files that only get longer, and whether what they hold is still true.

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

// Adds the bytes at the file's end, and makes it if there is none. Gives the place where they
// begin, also when other processes add to it at the same time. Nothing: it failed.
std::optional<int64_t> AppendToFile(std::string_view path, std::span<const uint8_t> bytes);

// When the file's contents were last changed, in nanoseconds. Nothing: there is no such file.
std::optional<int64_t> FileChangeTime(std::string_view path);

// Another number whenever the file was written or replaced, also by one with the same date. No
// value: there is no such file.
std::optional<uint64_t> FileStamp(std::string_view path);
