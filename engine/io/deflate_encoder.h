#pragma once

// Packs bytes into the deflate format with few, carefully chosen matches, for DeflateDecode.

#include <cstdint>
#include <span>
#include <vector>

struct DeflateOptions {
    int maxImprovements = 12; // the search for the longest match ends after so many finds
    int window = 8192;        // a match starts less than this far back; a power of two
    bool fixedCodes = false;  // no block gets codes of its own: for short data
};

std::vector<uint8_t> DeflateEncode(std::span<const uint8_t> bytes, const DeflateOptions& options);
