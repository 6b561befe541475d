#pragma once

// Pictures and scripts packed with the system's own coder after a prefilter.

#include <optional>
#include <span>
#include <vector>

#include "engine/io/compressed_block.h"

// For pictures of four, three and one bytes a pixel.
CompressedBlock CompressDelta4Block(std::span<const uint8_t> bytes);
CompressedBlock CompressDelta3Block(std::span<const uint8_t> bytes);
CompressedBlock CompressDelta1Block(std::span<const uint8_t> bytes);

// Unpacks a block of any kind. No value: it is damaged.
std::optional<std::vector<uint8_t>> InflateDeltaBlock(const CompressedBlock& block);

// Turns unpacked bytes into what they were before the prefilter. False: there is no such kind.
[[nodiscard]] bool UndoPrefilter(Prefilter kind, std::vector<uint8_t>& bytes);
