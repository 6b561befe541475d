#include "engine/io/deflate_writer.h"

#include <algorithm>
#include <vector>

namespace {

// One step of the run-length coding that the code lengths are written in.
struct HeaderItem {
    uint8_t symbol; // a length; 16: repeats the one before; 17, 18: zeros
    uint8_t repeat;
};

constexpr uint8_t repeatLength = 16;
constexpr uint8_t someZeros = 17;
constexpr uint8_t manyZeros = 18;

std::vector<HeaderItem> RunLengthCode(std::span<const uint8_t> lengths) {
    std::vector<HeaderItem> items;
    for (size_t i = 0; i < lengths.size(); i += items.back().repeat) {
        const auto end = std::find_if(lengths.begin() + i, lengths.end(),
                                      [&](uint8_t length) { return length != lengths[i]; });
        const auto run = static_cast<int>(end - lengths.begin() - i);
        if (lengths[i] == 0 && run >= 3) {
            items.push_back(
                {run > 10 ? manyZeros : someZeros, static_cast<uint8_t>(std::min(run, 138))});
        } else if (i > 0 && lengths[i] == lengths[i - 1] && run >= 3) {
            items.push_back({repeatLength, static_cast<uint8_t>(std::min(run, 6))});
        } else {
            items.push_back({lengths[i], 1});
        }
    }
    return items;
}

} // namespace

const DeflateCodes& DeflateFixedCodes() {
    static const DeflateCodes fixedCodes = [] {
        DeflateCodes codes;
        for (size_t symbol = 0; symbol < codes.literals.size(); symbol++) {
            codes.literals[symbol].length = DeflateFixedLength(static_cast<int>(symbol));
        }
        for (DeflateCode& code : codes.distances) {
            code.length = deflateFixedDistanceLength;
        }
        AssignCodeBits(codes.literals);
        AssignCodeBits(codes.distances);
        return codes;
    }();
    return fixedCodes;
}

void AssignCodeBits(std::span<DeflateCode> codes) {
    std::array<uint32_t, deflateLongestCode + 1> counts = {};
    for (const DeflateCode code : codes) {
        counts[code.length]++;
    }
    counts[0] = 0;
    std::array<uint32_t, deflateLongestCode + 1> next = {};
    for (int length = 1; length <= deflateLongestCode; length++) {
        next[length] = (next[length - 1] + counts[length - 1]) << 1;
    }
    for (DeflateCode& code : codes) {
        const uint32_t value = next[code.length]++;
        code.bits = 0;
        for (int i = 0; i < code.length; i++) {
            code.bits |= static_cast<uint16_t>(((value >> i) & 1) << (code.length - 1 - i));
        }
    }
}

void WriteCodes(BitWriter& writer, const DeflateCodes& codes, ChooseCodes chooseHeaderCodes) {
    std::array<uint8_t, deflateLiteralCount + deflateDistanceCount> lengths;
    for (int symbol = 0; symbol < deflateLiteralCount; symbol++) {
        lengths[symbol] = codes.literals[symbol].length;
    }
    for (int symbol = 0; symbol < deflateDistanceCount; symbol++) {
        lengths[deflateLiteralCount + symbol] = codes.distances[symbol].length;
    }
    std::vector<HeaderItem> items = RunLengthCode(lengths);
    int distanceCount = deflateDistanceCount;
    if (items.back().symbol > repeatLength) {
        distanceCount -= items.back().repeat;
        items.pop_back();
    }

    std::array<uint32_t, deflateHeaderOrder.size()> counts = {};
    for (const HeaderItem item : items) {
        counts[item.symbol]++;
    }
    std::array<DeflateCode, deflateHeaderOrder.size()> headerCodes;
    chooseHeaderCodes(headerCodes, counts, 7);
    int orderCount = deflateHeaderOrder.size();
    while (headerCodes[deflateHeaderOrder[orderCount - 1]].length == 0) {
        orderCount--;
    }

    writer.Put(deflateLiteralCount - 257, 5);
    writer.Put(distanceCount - 1, 5);
    writer.Put(orderCount - 4, 4);
    writer.Flush();
    for (int i = 0; i < orderCount; i++) {
        writer.Put(headerCodes[deflateHeaderOrder[i]].length, 3);
        writer.Flush();
    }
    for (const HeaderItem item : items) {
        writer.Put(headerCodes[item.symbol]);
        if (item.symbol == repeatLength) {
            writer.Put(item.repeat - 3, 2);
        } else if (item.symbol == someZeros) {
            writer.Put(item.repeat - 3, 3);
        } else if (item.symbol == manyZeros) {
            writer.Put(item.repeat - 11, 7);
        }
        writer.Flush();
    }
}
