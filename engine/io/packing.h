#pragma once

// Packing into the deflate format, as zlib and every other reader of it understand.

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

#include "engine/io/compressed_block.h"

enum class PackEffort { Fast, Small };

// Appends the packed bytes and their Adler-32 checksum: a zlib stream without its two header bytes.
void AppendPacked(std::vector<uint8_t>& target, std::span<const uint8_t> bytes, PackEffort effort);

// Unpacks what AppendPacked or zlib wrote, without the two header bytes, and returns its size. No
// value: it is damaged or larger than the target.
std::optional<size_t> Unpack(std::span<const uint8_t> packed, std::span<uint8_t> target);

// Blocks of kind None: quickly packed, or smaller.
CompressedBlock CompressBlock(std::span<const uint8_t> bytes);
CompressedBlock CompressBlockDefault(std::span<const uint8_t> bytes);

// Unpacks what the two above made, and blocks of the system's own coder. No value: damaged.
std::optional<std::vector<uint8_t>> InflateStoredBlock(const CompressedBlock& block);
