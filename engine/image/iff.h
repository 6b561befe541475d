#pragma once

// IFF pictures with a colour map, as ".lbm" files hold them.

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "engine/image/image_buffer.h"

// Where the data of the first chunk with this name of four letters begins.
std::optional<size_t> FindIffChunk(std::span<const uint8_t> bytes, std::string_view name);

// Fills opaque RGBA pixels with hasAlpha. False: damaged or without a colour map, and the picture
// stays as it was.
[[nodiscard]] bool DecodeIff(std::span<const uint8_t> bytes, ImageBuffer& picture);
