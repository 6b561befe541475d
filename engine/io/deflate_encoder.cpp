#include "engine/io/deflate_encoder.h"

#include <algorithm>
#include <array>
#include <limits>
#include <numeric>

#include "engine/io/byte_words.h"
#include "engine/io/deflate_writer.h"

namespace {

constexpr size_t tokensInBlock = 1024;
constexpr size_t shortestMatch = 3;
constexpr size_t longestMatch = 257;

// A byte, or a match when the distance is not 0.
struct Token {
    uint16_t value; // the byte, or the match's length
    uint16_t distance;
};

// ---- Finding matches

uint32_t Prefix(const uint8_t* bytes) {
    return static_cast<uint32_t>(bytes[0] | bytes[1] << 8 | bytes[2] << 16);
}

// The earlier positions that share their next bytes, the nearest first.
class PositionChains {
public:
    PositionChains(size_t sharedBytes, int window)
        : sharedBytes(sharedBytes), window(window), previous(window), newest(1 << hashBits, -1) {}

    size_t SharedBytes() const { return sharedBytes; }
    void Add(int position, uint64_t nextBytes) {
        int& head = newest[Hash(nextBytes)];
        previous[position & (window - 1)] = head;
        head = position;
    }
    int Newest(uint64_t nextBytes) const { return newest[Hash(nextBytes)]; }
    int Before(int position) const { return previous[position & (window - 1)]; }

private:
    static constexpr int hashBits = 15;
    size_t Hash(uint64_t nextBytes) const {
        return (nextBytes << (64 - 8 * sharedBytes)) * 0x9e3779b97f4a7c15u >> (64 - hashBits);
    }

    size_t sharedBytes;
    int window;
    std::vector<int> previous; // by the low bits of the position
    std::vector<int> newest;
};

// The longest match, the nearest of those; it ends the search if there were enough before it.
Token FindMatch(const uint8_t* bytes, int position, size_t limit,
                std::span<const PositionChains> chains, const DeflateOptions& options) {
    const uint8_t* here = bytes + position;
    const uint64_t nextBytes = LoadWord(here);
    const int oldest = std::max(position - options.window, 0) + 1;
    Token best = {0, 0};
    int improvements = 0;
    int candidate = chains[0].Newest(nextBytes);
    while (candidate >= oldest && improvements < options.maxImprovements && best.value < limit) {
        const uint8_t* there = bytes + candidate;
        const size_t length =
            there[best.value] == here[best.value] ? EqualBytes(there, here, 0, limit) : 0;
        if (length < shortestMatch || length <= best.value) {
            candidate = chains[0].Before(candidate);
            continue;
        }
        best = {static_cast<uint16_t>(length), static_cast<uint16_t>(position - candidate)};
        improvements++;
        // A longer one stands in the shorter chains of more bytes, too.
        if (chains.size() > 1 && chains[1].SharedBytes() <= length + 1) {
            while (chains.size() > 1 && chains[1].SharedBytes() <= length + 1) {
                chains = chains.subspan(1);
            }
            candidate = chains[0].Newest(nextBytes);
        } else {
            candidate = chains[0].Before(candidate);
        }
    }
    return best;
}

// ---- Choosing codes

// Cost of a partial assignment that can't be completed.
constexpr uint32_t impossible = std::numeric_limits<uint32_t>::max() / 2;

// Chooses the code lengths of symbols sorted by falling count. Up to depth 6 all numbers of leaves
// are tried, from there on every depth takes half of its free nodes.
class CodeLengthSearch {
public:
    CodeLengthSearch(std::span<const uint32_t> sortedCounts, int longest)
        : symbolCount(static_cast<int>(sortedCounts.size())), longest(longest) {
        std::partial_sum(sortedCounts.begin(), sortedCounts.end(), sums.begin() + 1);
    }

    std::vector<uint8_t> Choose() {
        for (int depth = lastTriedDepth + 1; depth >= firstDepth; depth--) {
            // Each symbol placed so far has taken two nodes of this depth or more.
            for (int free = 4; free <= 1 << depth; free += 2) {
                const int mostPlaced = std::min(((1 << depth) - free) / 2, symbolCount - 1);
                for (int placed = 0; placed <= mostPlaced; placed++) {
                    choices[depth][placed][free / 2] = depth > lastTriedDepth
                                                           ? TakeHalves(depth, placed, free)
                                                           : TryLeafCounts(depth, placed, free);
                }
            }
        }
        std::vector<uint8_t> lengths;
        int free = 1 << firstDepth;
        for (int depth = firstDepth; static_cast<int>(lengths.size()) < symbolCount; depth++) {
            const int placed = static_cast<int>(lengths.size());
            int leaves = free / 2;
            if (free >= symbolCount - placed) {
                leaves = symbolCount - placed;
            } else if (depth <= lastTriedDepth) {
                leaves = choices[depth][placed][free / 2].leaves;
            }
            lengths.insert(lengths.end(), leaves, static_cast<uint8_t>(depth));
            free = 2 * (free - leaves);
        }
        return lengths;
    }

private:
    static constexpr int firstDepth = 2;
    static constexpr int lastTriedDepth = 6;
    static constexpr int halfNodes = 1 << lastTriedDepth; // of the depth behind it
    struct Choice {
        uint32_t cost; // of all symbols from this one on
        int leaves;
    };

    uint32_t Bits(int depth, int placed, int leaves) const {
        return static_cast<uint32_t>(depth) * (sums[placed + leaves] - sums[placed]);
    }
    Choice TakeHalves(int depth, int placed, int free) const {
        uint32_t cost = 0;
        for (; free < symbolCount - placed; depth++) {
            if (depth == longest) {
                return {impossible, 0};
            }
            const int leaves = free / 2;
            cost += Bits(depth, placed, leaves);
            placed += leaves;
            free = 2 * (free - leaves);
        }
        return {cost + Bits(depth, placed, symbolCount - placed), 0};
    }
    Choice TryLeafCounts(int depth, int placed, int free) const {
        Choice best = {impossible, 0};
        for (int leaves = 0; leaves <= free - 2 && placed + leaves < symbolCount; leaves++) {
            const int left = symbolCount - placed - leaves;
            const int nextFree = 2 * (free - leaves);
            const uint32_t rest = nextFree >= left
                                      ? Bits(depth + 1, placed + leaves, left)
                                      : choices[depth + 1][placed + leaves][nextFree / 2].cost;
            const uint32_t cost = Bits(depth, placed, leaves) + rest;
            if (cost < best.cost) {
                best = {cost, leaves};
            }
        }
        return best;
    }

    int symbolCount;
    int longest;
    std::array<uint32_t, deflateLiteralCount + 1> sums = {}; // of the counts before each symbol
    // By depth, symbols placed and half the free nodes.
    Choice choices[lastTriedDepth + 2][halfNodes][halfNodes + 1];
};

void SearchCodes(std::span<DeflateCode> codes, std::span<const uint32_t> counts, int longest) {
    std::vector<int> used;
    for (size_t symbol = 0; symbol < counts.size(); symbol++) {
        if (counts[symbol] > 0) {
            used.push_back(static_cast<int>(symbol));
        }
    }
    std::stable_sort(used.begin(), used.end(), [&](int a, int b) { return counts[a] > counts[b]; });
    std::vector<uint8_t> lengths(used.size(), 1);
    if (used.size() > 2) {
        std::vector<uint32_t> sortedCounts;
        sortedCounts.reserve(used.size());
        for (const int symbol : used) {
            sortedCounts.push_back(counts[symbol]);
        }
        lengths = CodeLengthSearch(sortedCounts, longest).Choose();
    }
    for (size_t i = 0; i < used.size(); i++) {
        codes[used[i]].length = lengths[i];
    }
    AssignCodeBits(codes);
}

// ---- Writing

void DeflateWriteBlock(BitWriter& writer, std::span<const Token> tokens, bool fixedCodes) {
    std::array<uint32_t, deflateLiteralCount> literalCounts = {};
    std::array<uint32_t, deflateDistanceCount> distanceCounts = {};
    literalCounts[deflateEndOfBlock] = 1;
    bool hasMatches = false;
    for (const Token token : tokens) {
        if (token.distance == 0) {
            literalCounts[token.value]++;
        } else {
            literalCounts[deflateFirstLength + DeflateLengthNumber(token.value)]++;
            distanceCounts[DeflateDistanceNumber(token.distance)]++;
            hasMatches = true;
        }
    }

    writer.Put(0, 1); // not the last block: the output's size ends the stream
    DeflateCodes codes;
    if (fixedCodes || !hasMatches) {
        writer.Put(1, 2);
        codes = DeflateFixedCodes();
    } else {
        writer.Put(2, 2);
        SearchCodes(std::span(codes.literals).first(deflateLiteralCount), literalCounts,
                    deflateLongestCode);
        SearchCodes(codes.distances, distanceCounts, deflateLongestCode);
        WriteCodes(writer, codes, SearchCodes);
    }

    for (const Token token : tokens) {
        if (token.distance == 0) {
            writer.Put(codes.literals[token.value]);
        } else {
            const int length = DeflateLengthNumber(token.value);
            writer.Put(codes.literals[deflateFirstLength + length]);
            writer.Put(token.value - deflateLengths[length].base, deflateLengths[length].extraBits);
            const int distance = DeflateDistanceNumber(token.distance);
            writer.Put(codes.distances[distance]);
            writer.Put(token.distance - deflateDistances[distance].base,
                       deflateDistances[distance].extraBits);
        }
        writer.Flush();
    }
    writer.Put(codes.literals[deflateEndOfBlock]);
    writer.Flush();
}

} // namespace

std::vector<uint8_t> DeflateEncode(std::span<const uint8_t> bytes, const DeflateOptions& options) {
    // At most two bytes for each one: 15 bits for a literal, 48 for a match of three or more.
    std::vector<uint8_t> packed(2 * bytes.size() +
                                (bytes.size() / tokensInBlock + 1) * largestCodesHeader);
    BitWriter writer{packed.data()};
    std::vector<Token> tokens;
    std::vector<PositionChains> chains;
    for (const size_t sharedBytes : {3, 4, 6, 8}) {
        chains.emplace_back(sharedBytes, options.window);
    }
    // Only what was met at the start of a token before is searched for.
    std::vector<bool> met(1 << 24);

    // Words are loaded up to the last byte.
    std::vector<uint8_t> padded(bytes.begin(), bytes.end());
    padded.resize(bytes.size() + sizeof(uint64_t));
    const int size = static_cast<int>(bytes.size());
    int position = 0;
    while (position < size) {
        Token token = {padded[position], 0};
        const uint32_t prefix = Prefix(&padded[position]);
        if (position > 4 && position + 3 < size && met[prefix]) {
            // The last byte stays outside every match.
            const size_t limit = std::min<size_t>(longestMatch, size - 1 - position);
            const Token match = FindMatch(padded.data(), position, limit, chains, options);
            token = match.distance != 0 ? match : token;
        }
        met[prefix] = true;
        const int end = position + (token.distance != 0 ? token.value : 1);
        if (token.distance != 0) {
            met[Prefix(&padded[end - 2])] = true;
            met[Prefix(&padded[end - 3])] = true;
        }
        for (; position < end; position++) {
            const uint64_t nextBytes = LoadWord(&padded[position]);
            for (PositionChains& chain : chains) {
                chain.Add(position, nextBytes);
            }
        }
        tokens.push_back(token);
        if (tokens.size() == tokensInBlock) {
            DeflateWriteBlock(writer, tokens, options.fixedCodes);
            tokens.clear();
        }
    }
    if (!tokens.empty()) {
        DeflateWriteBlock(writer, tokens, options.fixedCodes);
    }
    // One byte more than the full ones, even if no bit has gone into it.
    packed.resize(static_cast<size_t>(writer.next - packed.data()) + 1);
    return packed;
}
