#include "engine/io/fast_deflate.h"

#include <algorithm>
#include <array>
#include <memory>

#include "engine/io/deflate_writer.h"

namespace {

constexpr size_t shortestMatch = 4;
constexpr size_t longestMatch = 258;
constexpr size_t farthestMatch = 32768;
// A block gets its codes anew after so many bytes or matches.
constexpr size_t bytesInBlock = 1 << 17;
constexpr size_t matchesInBlock = 1 << 14;

// Bytes that are written one by one, then a match; length 0: none.
struct Sequence {
    uint32_t literalCount;
    uint16_t matchLength;
    uint16_t distance; // less one
};

struct Block {
    std::array<Sequence, matchesInBlock + 1> sequences;
    size_t sequenceCount;
    std::array<uint32_t, deflateLiteralCount> literalCounts;
    std::array<uint32_t, deflateDistanceCount> distanceCounts;
};

// ---- Finding matches

uint32_t FirstFour(const uint8_t* bytes) {
    return static_cast<uint32_t>(LoadWord(bytes));
}

// The last place at which each four bytes were met, as far as their hashes tell them apart.
class LastPlaces {
public:
    void Reset(const uint8_t* newStart) {
        start = newStart;
        places.fill(0);
    }

    // The last place with the hash of these bytes, which takes their own place from now on.
    const uint8_t* Exchange(const uint8_t* bytes) {
        uint32_t& entry = places[(FirstFour(bytes) * 2654435761u) >> (32 - hashBits)];
        const uint8_t* last = start + entry;
        entry = static_cast<uint32_t>(bytes - start);
        return last;
    }

private:
    static constexpr int hashBits = 14;
    const uint8_t* start;
    std::array<uint32_t, 1 << hashBits> places;
};

void AddSequence(Block& block, std::span<const uint8_t> literals, size_t matchLength,
                 size_t distance) {
    for (const uint8_t literal : literals) {
        block.literalCounts[literal]++;
    }
    if (matchLength > 0) {
        block.literalCounts[deflateFirstLength +
                            DeflateLengthNumber(static_cast<int>(matchLength))]++;
        block.distanceCounts[DeflateDistanceNumber(static_cast<int>(distance))]++;
    }
    block.sequences[block.sequenceCount++] = {static_cast<uint32_t>(literals.size()),
                                              static_cast<uint16_t>(matchLength),
                                              static_cast<uint16_t>(distance - 1)};
}

// Takes the next block off the bytes and returns where it ends.
const uint8_t* FindSequences(Block& block, LastPlaces& lastPlaces, const uint8_t* bytes,
                             const uint8_t* end) {
    block.sequenceCount = 0;
    block.literalCounts.fill(0);
    block.distanceCounts.fill(0);
    const uint8_t* blockEnd = bytes + std::min<size_t>(end - bytes, bytesInBlock);
    // Close to the end the loads would reach beyond it.
    const uint8_t* searchEnd = std::min(blockEnd, end - std::min<size_t>(end - bytes, 8));
    const uint8_t* literals = bytes;
    while (bytes < searchEnd && block.sequenceCount < matchesInBlock) {
        const uint8_t* earlier = lastPlaces.Exchange(bytes);
        const auto distance = static_cast<size_t>(bytes - earlier);
        if (distance == 0 || distance > farthestMatch || FirstFour(earlier) != FirstFour(bytes)) {
            // The longer nothing is found, the fewer places are tried.
            bytes += std::min(1 + (bytes - literals) / 128, searchEnd - bytes);
            continue;
        }
        const size_t length =
            EqualBytes(earlier, bytes, shortestMatch, std::min<size_t>(end - bytes, longestMatch));
        AddSequence(block, {literals, bytes}, length, distance);
        const uint8_t* matchEnd = bytes + length;
        if (matchEnd < searchEnd) {
            lastPlaces.Exchange(bytes + 1);
            lastPlaces.Exchange(bytes + 2);
            lastPlaces.Exchange(matchEnd - 2);
            lastPlaces.Exchange(matchEnd - 1);
        }
        bytes = matchEnd;
        literals = matchEnd;
    }
    if (bytes >= searchEnd) {
        bytes = std::max(bytes, blockEnd);
    }
    AddSequence(block, {literals, bytes}, 0, 0);
    return bytes;
}

// ---- Choosing codes

// Huffman's codes: the shortest total, cut to the longest length allowed.
void ChooseHuffmanCodes(std::span<DeflateCode> codes, std::span<const uint32_t> counts,
                        int longest) {
    struct Node {
        uint32_t count;
        uint16_t symbol, parent;
    };
    std::array<Node, 2 * deflateLiteralCount> nodes;
    size_t leafCount = 0;
    for (size_t symbol = 0; symbol < counts.size(); symbol++) {
        codes[symbol].length = 0;
        if (counts[symbol] > 0) {
            nodes[leafCount++] = {counts[symbol], static_cast<uint16_t>(symbol), 0};
        }
    }
    std::sort(nodes.begin(), nodes.begin() + leafCount, [](const Node& a, const Node& b) {
        return a.count != b.count ? a.count < b.count : a.symbol < b.symbol;
    });

    // Join the two rarest nodes until one is left. Joined ones come out in rising order, too.
    size_t nextLeaf = 0;
    size_t nextJoined = leafCount;
    size_t nodeCount = leafCount;
    while (nodeCount < 2 * leafCount - 1) {
        nodes[nodeCount].count = 0;
        for (int child = 0; child < 2; child++) {
            const bool takeLeaf =
                nextLeaf < leafCount &&
                (nextJoined == nodeCount || nodes[nextLeaf].count <= nodes[nextJoined].count);
            Node& node = nodes[takeLeaf ? nextLeaf++ : nextJoined++];
            node.parent = static_cast<uint16_t>(nodeCount);
            nodes[nodeCount].count += node.count;
        }
        nodeCount++;
    }

    // Count the leaves at each depth.
    std::array<int, deflateLongestCode + 1> lengthCounts = {};
    std::array<int, 2 * deflateLiteralCount> depths;
    depths[nodeCount - 1] = 0;
    for (size_t i = nodeCount - 1; i-- > 0;) {
        depths[i] = depths[nodes[i].parent] + 1;
        lengthCounts[std::min(depths[i], longest)] += i < leafCount;
    }
    // Codes that were cut need room: lengthen shorter ones.
    int room = 1 << longest;
    for (int length = 1; length <= longest; length++) {
        room -= lengthCounts[length] << (longest - length);
    }
    for (; room < 0; room++) {
        int length = longest - 1;
        while (lengthCounts[length] == 0) {
            length--;
        }
        lengthCounts[length]--;
        lengthCounts[length + 1] += 2;
        lengthCounts[longest]--;
    }

    size_t leaf = 0;
    for (int length = longest; length > 0; length--) {
        for (int i = 0; i < lengthCounts[length]; i++) {
            codes[nodes[leaf++].symbol].length = static_cast<uint8_t>(length);
        }
    }
    AssignCodeBits(codes);
}

size_t PackedBits(const Block& block, const DeflateCodes& codes) {
    size_t bits = 0;
    for (int symbol = 0; symbol < deflateLiteralCount; symbol++) {
        const int extraBits =
            symbol < deflateFirstLength ? 0 : deflateLengths[symbol - deflateFirstLength].extraBits;
        bits += size_t{block.literalCounts[symbol]} * (codes.literals[symbol].length + extraBits);
    }
    for (int symbol = 0; symbol < deflateDistanceCount; symbol++) {
        bits += size_t{block.distanceCounts[symbol]} *
                (codes.distances[symbol].length + deflateDistances[symbol].extraBits);
    }
    return bits;
}

// ---- Writing

void WriteStored(BitWriter& writer, std::span<const uint8_t> bytes, bool last) {
    constexpr size_t most = 0xffff;
    do {
        const std::span<const uint8_t> part = bytes.first(std::min(bytes.size(), most));
        bytes = bytes.subspan(part.size());
        writer.Put(last && bytes.empty(), 1);
        writer.Put(0, 2);
        writer.EndByte();
        writer.Put(part.size(), 16);
        writer.Put(part.size() ^ most, 16);
        writer.Flush();
        std::copy(part.begin(), part.end(), writer.next);
        writer.next += part.size();
    } while (!bytes.empty());
}

// Works on a copy of the writer, which stays in registers.
BitWriter WriteSequences(BitWriter writer, const Block& block, const DeflateCodes& codes,
                         const uint8_t* bytes) {
    // The code of each match length with its extra bits.
    struct LengthCode {
        uint32_t bits;
        int count;
    };
    std::array<LengthCode, longestMatch + 1> lengthCodes;
    for (int length = shortestMatch; length <= static_cast<int>(longestMatch); length++) {
        const int number = DeflateLengthNumber(length);
        const DeflateCode code = codes.literals[deflateFirstLength + number];
        const uint32_t extra = length - deflateLengths[number].base;
        lengthCodes[length] = {code.bits | extra << code.length,
                               code.length + deflateLengths[number].extraBits};
    }

    for (const Sequence& sequence : std::span(block.sequences).first(block.sequenceCount)) {
        const uint8_t* literalsEnd = bytes + sequence.literalCount;
        for (; literalsEnd - bytes >= 3; bytes += 3) {
            writer.Put(codes.literals[bytes[0]]);
            writer.Put(codes.literals[bytes[1]]);
            writer.Put(codes.literals[bytes[2]]);
            writer.Flush();
        }
        for (; bytes < literalsEnd; bytes++) {
            writer.Put(codes.literals[*bytes]);
        }
        writer.Flush();
        if (sequence.matchLength > 0) {
            const LengthCode length = lengthCodes[sequence.matchLength];
            writer.Put(length.bits, length.count);
            const int distance = sequence.distance + 1;
            const int number = DeflateDistanceNumber(distance);
            writer.Put(codes.distances[number]);
            writer.Put(distance - deflateDistances[number].base,
                       deflateDistances[number].extraBits);
            writer.Flush();
            bytes += sequence.matchLength;
        }
    }
    writer.Put(codes.literals[deflateEndOfBlock]);
    writer.Flush();
    return writer;
}

void WriteBlock(BitWriter& writer, Block& block, std::span<const uint8_t> bytes, bool last) {
    // Some readers want codes for the end and for two distances, whether used or not.
    block.literalCounts[deflateEndOfBlock] = 1;
    for (int distance = 0; distance < 2; distance++) {
        block.distanceCounts[distance] = std::max(block.distanceCounts[distance], 1u);
    }
    DeflateCodes codes;
    ChooseHuffmanCodes(std::span(codes.literals).first(deflateLiteralCount), block.literalCounts,
                       deflateLongestCode);
    ChooseHuffmanCodes(codes.distances, block.distanceCounts, deflateLongestCode);
    if (PackedBits(block, codes) / 8 >= bytes.size()) {
        WriteStored(writer, bytes, last);
        return;
    }
    writer.Put(last, 1);
    writer.Put(2, 2);
    WriteCodes(writer, codes, ChooseHuffmanCodes);
    writer = WriteSequences(writer, block, codes, bytes.data());
}

struct Workspace {
    LastPlaces lastPlaces;
    Block block;
};

} // namespace

std::vector<uint8_t> DeflatePiece(std::span<const uint8_t> bytes, bool last) {
    // Blocks that don't shrink are stored; all but the last hold 64 KiB or more.
    const size_t blockLimit = bytes.size() / (matchesInBlock * shortestMatch) + 1;
    std::vector<uint8_t> packed(bytes.size() + blockLimit * largestCodesHeader);
    BitWriter writer{packed.data()};
    // Kept for the thread's next piece: for small ones, fresh memory would cost more than the work.
    thread_local const auto workspace = std::make_unique<Workspace>();
    Block& block = workspace->block;
    workspace->lastPlaces.Reset(bytes.data());
    const uint8_t* next = bytes.data();
    const uint8_t* end = next + bytes.size();
    do {
        const uint8_t* start = next;
        next = FindSequences(block, workspace->lastPlaces, start, end);
        WriteBlock(writer, block, {start, next}, last && next == end);
    } while (next < end);
    if (last) {
        writer.EndByte();
    } else {
        WriteStored(writer, {}, false);
    }
    packed.resize(static_cast<size_t>(writer.next - packed.data()));
    return packed;
}
