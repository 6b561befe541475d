#pragma once

// Compiled shaders on disk, one file each, found by a text that holds all that they depend on.

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// Nothing: there is none, or the file is damaged.
std::optional<std::vector<uint32_t>> LoadCachedSpirv(const std::string& folder,
                                                     std::string_view key);

void SaveCachedSpirv(const std::string& folder, std::string_view key,
                     std::span<const uint32_t> spirv);
