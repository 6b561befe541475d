#pragma once

// What all encoders of the deflate format (RFC 1951) need to write its blocks.

#include <array>
#include <cstdint>
#include <span>

#include "engine/io/byte_words.h"
#include "engine/io/deflate_tables.h"

// One symbol's code, with its first bit lowest. Length 0: the symbol does not occur.
struct DeflateCode {
    uint16_t bits = 0;
    uint8_t length = 0;
};

// Writes bits, the lowest first, to memory that the caller has made large enough: each flush may
// touch eight bytes behind the last one.
struct BitWriter {
    uint8_t* next;
    uint64_t buffer = 0;
    int count = 0; // bits in the buffer

    // Up to 56 bits may be put before they are flushed.
    void Put(uint64_t value, int bits) {
        buffer |= value << count;
        count += bits;
    }
    void Put(DeflateCode code) { Put(code.bits, code.length); }
    void Flush() {
        StoreWord(next, buffer);
        next += count / 8;
        buffer >>= count & ~7;
        count &= 7;
    }
    // Fills the last byte with zeros.
    void EndByte() {
        count = (count + 7) & ~7;
        Flush();
    }
};

struct DeflateCodes {
    std::array<DeflateCode, deflateLiteralCount + 2> literals; // two have a fixed code but no use
    std::array<DeflateCode, deflateDistanceCount> distances;
};

// The codes of blocks that bring none of their own.
const DeflateCodes& DeflateFixedCodes();

// Gives every length its bits: codes of one length follow each other in the order of their symbols.
void AssignCodeBits(std::span<DeflateCode> codes);

// Chooses codes no longer than `longest` for symbols that occur so often.
using ChooseCodes = void (*)(std::span<DeflateCode> codes, std::span<const uint32_t> counts,
                             int longest);

// Writes the codes into a block's header. There must be a code for at least one distance.
void WriteCodes(BitWriter& writer, const DeflateCodes& codes, ChooseCodes chooseHeaderCodes);
constexpr size_t largestCodesHeader = 1024; // bytes that WriteCodes takes at most
