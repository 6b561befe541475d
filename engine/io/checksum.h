#pragma once

// CRC-32, which notices accidents, not forgeries. Large pieces are summed on all processors.

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

uint32_t ChecksumOf(std::span<const uint8_t> bytes);
// The checksum of the bytes so far, and these behind them.
uint32_t ContinueChecksum(uint32_t checksum, std::span<const uint8_t> bytes);
// Of any size: it is read in pieces. No value: it can't be read.
std::optional<uint32_t> ChecksumOfFile(std::string_view path);
