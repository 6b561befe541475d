#pragma once

// Finding, reading and saving files. Every path that the program opens, saves or asks about goes
// through here, so that names written on other systems are found: backslashes count as slashes,
// and a name that does not exist as written is looked up without regard to letter case.

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// The path of the file or folder as it is spelt on disk. What does not exist yet keeps the given
// spelling behind the last folder that does. A relative path starts at the base folder.
std::string ResolvePath(std::string_view path, std::string_view baseFolder = {});

// True when the file can be opened for reading; a folder can't.
bool FileExists(std::string_view path);

// The whole file, or nothing when it can't be read.
[[nodiscard]] std::optional<std::vector<uint8_t>> ReadWholeFile(std::string_view path);

// Replaces the file in one step: the bytes are complete on disk before the old file goes. False:
// nothing was changed.
[[nodiscard]] bool SaveWholeFile(std::string_view path, std::span<const uint8_t> bytes);

[[nodiscard]] bool DeleteFileAt(std::string_view path);
