#include "engine/io/delta_blocks.h"

#include "engine/io/deflate_decoder.h"
#include "engine/io/deflate_encoder.h"

namespace {

CompressedBlock PackDifferences(std::span<const uint8_t> bytes, Prefilter kind, size_t distance,
                                const DeflateOptions& options) {
    std::vector<uint8_t> differences(bytes.begin(), bytes.end());
    for (size_t i = distance; i < bytes.size(); i++) {
        differences[i] = static_cast<uint8_t>(bytes[i] - bytes[i - distance]);
    }
    return {kind, bytes.size(), DeflateEncode(differences, options)};
}

void AddDifferences(std::vector<uint8_t>& bytes, size_t distance) {
    for (size_t i = distance; i < bytes.size(); i++) {
        bytes[i] = static_cast<uint8_t>(bytes[i] + bytes[i - distance]);
    }
}

} // namespace

CompressedBlock CompressDelta4Block(std::span<const uint8_t> bytes) {
    return PackDifferences(bytes, Prefilter::Delta4, 4, {});
}

CompressedBlock CompressDelta3Block(std::span<const uint8_t> bytes) {
    return PackDifferences(bytes, Prefilter::Delta3, 3, {});
}

CompressedBlock CompressDelta1Block(std::span<const uint8_t> bytes) {
    return PackDifferences(bytes, Prefilter::Delta1, 1,
                           {.maxImprovements = 2, .window = 256, .fixedCodes = true});
}

std::optional<std::vector<uint8_t>> InflateDeltaBlock(const CompressedBlock& block) {
    if (!MayUnpackTo(block.data.size(), block.size)) {
        return std::nullopt;
    }
    std::vector<uint8_t> bytes(block.size);
    if (!DeflateDecode(block.data, bytes) || !UndoPrefilter(block.kind, bytes)) {
        return std::nullopt;
    }
    return bytes;
}

bool UndoPrefilter(Prefilter kind, std::vector<uint8_t>& bytes) {
    switch (kind) {
        case Prefilter::None:
            return true;
        case Prefilter::HalvesDelta2: {
            // An odd last byte stands behind both halves and stays there.
            const std::vector<uint8_t> halves = bytes;
            const size_t half = bytes.size() / 2;
            for (size_t i = 0; i < half; i++) {
                bytes[2 * i] = halves[i];
                bytes[2 * i + 1] = halves[half + i];
            }
            AddDifferences(bytes, 2);
            return true;
        }
        case Prefilter::Delta1:
            AddDifferences(bytes, 1);
            return true;
        case Prefilter::Delta4:
            AddDifferences(bytes, 4);
            return true;
        case Prefilter::Delta3:
            AddDifferences(bytes, 3);
            return true;
    }
    return false;
}
