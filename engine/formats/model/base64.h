#pragma once

// Bytes spelt as text, as model files embed pictures and buffers.

#include <cstdint>
#include <optional>
#include <string_view>
#include <vector>

// Blanks and line ends are passed over. No value: the text holds other characters.
std::optional<std::vector<uint8_t>> DecodeBase64(std::string_view text);
