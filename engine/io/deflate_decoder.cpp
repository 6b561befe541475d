#include "engine/io/deflate_decoder.h"

#include <algorithm>
#include <array>
#include <cstring>

#include "engine/io/byte_words.h"
#include "engine/io/deflate_tables.h"

namespace {

// Takes bits off the packed bytes, the lowest first. Behind the end come zeros.
struct BitReader {
    std::span<const uint8_t> bytes;
    size_t next = 0;     // first byte that is not in the buffer
    uint64_t buffer = 0; // the next bits; behind them may stand those that follow
    int count = 0;       // bits in the buffer, at most 63

    // At least 56 bits stand in the buffer afterwards.
    void Refill() {
        if (next + 8 <= bytes.size()) {
            buffer |= LoadWord(&bytes[next]) << count;
            next += (63 - count) / 8;
            count |= 56;
            return;
        }
        while (count < 56) {
            const uint64_t byte = next < bytes.size() ? bytes[next] : 0;
            buffer |= byte << count;
            next++;
            count += 8;
        }
    }
    void Drop(int bits) {
        buffer >>= bits;
        count -= bits;
    }
    uint32_t Take(int bits) {
        const auto value = static_cast<uint32_t>(buffer & ((uint64_t{1} << bits) - 1));
        Drop(bits);
        return value;
    }
    // Bytes of which at least one bit was taken.
    size_t BytesUsed() const { return next - static_cast<size_t>(count / 8); }
    bool PastEnd() const { return BytesUsed() > bytes.size(); }
};

constexpr int directBits = 9; // shorter codes are looked up in one step

struct PrefixCode {
    std::array<uint16_t, 1 << directBits> direct;        // symbol * 16 + length; 0: none so short
    std::array<uint16_t, deflateLongestCode + 1> counts; // symbols by code length
    std::array<uint16_t, 288> symbols;                   // in the order of their codes
};

uint32_t ReverseBits(uint32_t code, int length) {
    uint32_t reversed = 0;
    for (int i = 0; i < length; i++) {
        reversed = (reversed << 1) | ((code >> i) & 1);
    }
    return reversed;
}

// False: more codes than their lengths leave room for. Fewer are allowed.
bool BuildPrefixCode(PrefixCode& code, std::span<const uint8_t> lengths) {
    code.counts.fill(0);
    for (const uint8_t length : lengths) {
        code.counts[length]++;
    }
    code.counts[0] = 0;
    std::array<uint32_t, deflateLongestCode + 2> nextCode = {};
    std::array<uint16_t, deflateLongestCode + 2> nextSymbol = {};
    for (int length = 1; length <= deflateLongestCode; length++) {
        const uint32_t end = nextCode[length] + code.counts[length];
        if (end > (1u << length)) {
            return false;
        }
        nextCode[length + 1] = end << 1;
        nextSymbol[length + 1] = nextSymbol[length] + code.counts[length];
    }

    code.direct.fill(0);
    for (size_t symbol = 0; symbol < lengths.size(); symbol++) {
        const int length = lengths[symbol];
        if (length == 0) {
            continue;
        }
        code.symbols[nextSymbol[length]++] = static_cast<uint16_t>(symbol);
        const uint32_t bits = ReverseBits(nextCode[length]++, length);
        for (size_t i = bits; length <= directBits && i < code.direct.size(); i += 1u << length) {
            code.direct[i] = static_cast<uint16_t>(symbol * 16 + length);
        }
    }
    return true;
}

// The next symbol; -1: the bits are no code.
int TakeSymbol(BitReader& reader, const PrefixCode& code) {
    const uint16_t entry = code.direct[reader.buffer & (code.direct.size() - 1)];
    if (entry != 0) {
        reader.Drop(entry & 15);
        return entry >> 4;
    }
    int value = 0;
    int first = 0;
    int index = 0;
    for (int length = 1; length <= deflateLongestCode; length++) {
        value |= static_cast<int>((reader.buffer >> (length - 1)) & 1);
        const int count = code.counts[length];
        if (value - first < count) {
            reader.Drop(length);
            return code.symbols[index + value - first];
        }
        index += count;
        first = (first + count) << 1;
        value <<= 1;
    }
    return -1;
}

struct BlockCodes {
    PrefixCode literals, distances;
};

BlockCodes MakeFixedCodes() {
    BlockCodes codes;
    std::array<uint8_t, 288> lengths;
    for (size_t symbol = 0; symbol < lengths.size(); symbol++) {
        lengths[symbol] = DeflateFixedLength(static_cast<int>(symbol));
    }
    BuildPrefixCode(codes.literals, lengths);
    lengths.fill(deflateFixedDistanceLength);
    BuildPrefixCode(codes.distances, std::span(lengths).first(deflateDistanceCount));
    return codes;
}

bool ReadBlockCodes(BitReader& reader, BlockCodes& codes) {
    const size_t literalCount = reader.Take(5) + 257;
    const size_t distanceCount = reader.Take(5) + 1;
    const size_t orderCount = reader.Take(4) + 4;
    std::array<uint8_t, 19> codeLengths = {};
    for (size_t i = 0; i < orderCount; i++) {
        reader.Refill();
        codeLengths[deflateHeaderOrder[i]] = static_cast<uint8_t>(reader.Take(3));
    }
    if (literalCount > deflateLiteralCount || !BuildPrefixCode(codes.literals, codeLengths)) {
        return false;
    }

    std::array<uint8_t, deflateLiteralCount + 32> lengths;
    const size_t total = literalCount + distanceCount;
    size_t done = 0;
    while (done < total) {
        reader.Refill();
        const int symbol = TakeSymbol(reader, codes.literals);
        size_t repeat = 1;
        auto length = static_cast<uint8_t>(symbol);
        if (symbol < 0 || (symbol == 16 && done == 0)) {
            return false;
        }
        if (symbol == 16) {
            length = lengths[done - 1];
            repeat = 3 + reader.Take(2);
        } else if (symbol > 16) {
            length = 0;
            repeat = symbol == 17 ? 3 + reader.Take(3) : 11 + reader.Take(7);
        }
        if (repeat > total - done) {
            return false;
        }
        std::fill_n(lengths.begin() + done, repeat, length);
        done += repeat;
    }
    const std::span<const uint8_t> all(lengths);
    return BuildPrefixCode(codes.literals, all.first(literalCount)) &&
           BuildPrefixCode(codes.distances, all.subspan(literalCount, distanceCount));
}

// Copies bytes that may run into themselves.
void CopyMatch(uint8_t* target, size_t distance, size_t length) {
    const uint8_t* source = target - distance;
    if (distance >= length) {
        std::memcpy(target, source, length);
    } else if (distance == 1) {
        std::memset(target, *source, length);
    } else {
        for (size_t i = 0; i < length; i++) {
            target[i] = source[i];
        }
    }
}

// Decodes until the block ends or the output is full.
bool DecodeSymbols(BitReader& reader, const BlockCodes& codes, std::span<uint8_t> output,
                   size_t& written) {
    while (written < output.size()) {
        reader.Refill();
        const int symbol = TakeSymbol(reader, codes.literals);
        if (symbol < 0) {
            return false;
        }
        if (symbol < deflateEndOfBlock) {
            output[written++] = static_cast<uint8_t>(symbol);
            continue;
        }
        if (symbol == deflateEndOfBlock) {
            return true;
        }
        const size_t lengthNumber = symbol - deflateEndOfBlock - 1;
        if (lengthNumber >= deflateLengths.size()) {
            return false;
        }
        const DeflateRange lengths = deflateLengths[lengthNumber];
        const size_t length = lengths.base + reader.Take(lengths.extraBits);
        const int distanceNumber = TakeSymbol(reader, codes.distances);
        if (distanceNumber < 0 || distanceNumber >= static_cast<int>(deflateDistances.size())) {
            return false;
        }
        const DeflateRange distances = deflateDistances[distanceNumber];
        const size_t distance = distances.base + reader.Take(distances.extraBits);
        if (distance > written) {
            return false;
        }
        const size_t copied = std::min(length, output.size() - written);
        CopyMatch(output.data() + written, distance, copied);
        written += copied;
    }
    return true;
}

bool CopyStoredBlock(BitReader& reader, std::span<uint8_t> output, size_t& written) {
    reader.Drop(reader.count % 8);
    const size_t length = reader.Take(16);
    const size_t check = reader.Take(16);
    const size_t start = reader.BytesUsed();
    if (length + check != 0xffff || start + length > reader.bytes.size()) {
        return false;
    }
    const size_t copied = std::min(length, output.size() - written);
    std::copy_n(reader.bytes.begin() + start, copied, output.begin() + written);
    written += copied;
    reader = {reader.bytes, start + length};
    return true;
}

} // namespace

std::optional<DeflateEnd> DeflateDecode(std::span<const uint8_t> packed,
                                        std::span<uint8_t> output) {
    static const BlockCodes fixedCodes = MakeFixedCodes();
    BlockCodes codes;
    BitReader reader{packed};
    size_t written = 0;
    bool last = false;
    while (written < output.size()) {
        reader.Refill();
        if (last || reader.PastEnd()) {
            return std::nullopt;
        }
        last = reader.Take(1) != 0;
        const uint32_t type = reader.Take(2);
        bool sound = false;
        if (type == 1) {
            sound = DecodeSymbols(reader, fixedCodes, output, written);
        } else if (type == 2) {
            sound = ReadBlockCodes(reader, codes) && DecodeSymbols(reader, codes, output, written);
        } else {
            sound = CopyStoredBlock(reader, output, written);
        }
        if (!sound) {
            return std::nullopt;
        }
    }
    if (reader.PastEnd()) {
        return std::nullopt;
    }
    return DeflateEnd{reader.BytesUsed(), last};
}
