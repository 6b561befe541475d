#include <algorithm>
#include <cstring>

#include "engine/edit/files/vector_frames.h"
#include "engine/io/memory_stream.h"
#include "engine/scene/scene_record.h"
#include "platform/basics/convert.h"

namespace {

constexpr int twipsOfPixel = 20;
constexpr int longestSide = INT16_MAX / twipsOfPixel; // an edge has 16 bits each way
constexpr int framesPerSecond = 50;
constexpr int shapeDepth = 1;
constexpr int longLength = 63; // in a tag's header: four bytes of length follow

enum class SwfTag {
    End = 0,
    ShowFrame = 1,
    Background = 9,
    DefineShape2 = 22,
    PlaceObject2 = 26,
    RemoveObject2 = 28
};

// Bit fields fill a byte from its top. Whole bytes go straight to the stream, after SwfFlushBits.
struct SwfWriter {
    MemoryWriteStream file;
    int freeBits = 0;          // of the last byte
    int width = 0, height = 0; // in twips
};

void SwfWriteBits(SwfWriter& swf, int value, int count) {
    for (int bit = count - 1; bit >= 0; bit--) {
        if (swf.freeBits == 0) {
            WriteU8(swf.file, 0);
            swf.freeBits = 8;
        }
        swf.file.bytes.back() |= static_cast<uint8_t>((value >> bit & 1) << --swf.freeBits);
    }
}

void SwfFlushBits(SwfWriter& swf) {
    swf.freeBits = 0;
}

void SwfWriteTag(SwfWriter& swf, SwfTag tag, int length) {
    WriteInt16(swf.file, static_cast<int>(tag) << 6 | length);
}

void SwfStoreLength(SwfWriter& swf, size_t position, size_t length) {
    const auto stored = static_cast<uint32_t>(length);
    std::memcpy(&swf.file.bytes[position], &stored, sizeof(stored));
}

void SwfWriteRect(SwfWriter& swf) {
    const int bits = std::max(swf.width, swf.height) < 1 << 14 ? 15 : 16;
    SwfWriteBits(swf, bits, 5);
    for (const int side : {0, swf.width, 0, swf.height}) {
        SwfWriteBits(swf, side, bits);
    }
    SwfFlushBits(swf);
}

void SwfWriteHeader(SwfWriter& swf, int frameCount) {
    swf.file.bytes = {'F', 'W', 'S', 5, 0, 0, 0, 0};
    SwfWriteRect(swf);
    WriteInt16(swf.file, framesPerSecond << 8);
    WriteInt16(swf.file, frameCount);
    SwfWriteTag(swf, SwfTag::Background, 3);
    WriteUInt24(swf.file, 0);
}

// One solid fill and no lines; numbers of styles have six bits.
void SwfWriteStyles(SwfWriter& swf, const Vec3& colour) {
    const auto byte = [](float channel) { return TruncateToRange(channel * 255, 0, 255); };
    for (const int value : {1, 0, byte(colour.x), byte(colour.y), byte(colour.z), 0, 0x66}) {
        WriteU8(swf.file, value);
    }
}

// Of one that reaches too far for the fields, the part in the picture.
std::vector<Vec2> OutlineInTwips(const SwfWriter& swf, const ProjectedTriangle& triangle) {
    std::vector<Vec2> outline;
    bool fits = true;
    for (const Vec2& corner : triangle.corners) {
        outline.push_back(corner * twipsOfPixel);
        fits = fits && std::max(std::abs(corner.x), std::abs(corner.y)) < longestSide / 2.0f;
    }
    if (!fits) {
        outline = ClipPolygon(outline, [](Vec2 p) { return p.x; });
        outline = ClipPolygon(outline, [](Vec2 p) { return p.y; });
        outline = ClipPolygon(outline, [&](Vec2 p) { return static_cast<float>(swf.width) - p.x; });
        outline =
            ClipPolygon(outline, [&](Vec2 p) { return static_cast<float>(swf.height) - p.y; });
    }
    return outline;
}

void SwfWriteTriangle(SwfWriter& swf, const ProjectedTriangle& triangle) {
    constexpr int newStyles = 0b010000, moveAndFill = 0b000011;
    constexpr int generalEdgeOf16Bits = 0b11'1110'1;
    const std::vector<Vec2> outline = OutlineInTwips(swf, triangle);
    if (outline.empty()) {
        return;
    }
    const auto twips = [](float value) { return TruncateToRange(value, INT16_MIN, INT16_MAX); };
    SwfWriteBits(swf, newStyles, 6);
    SwfFlushBits(swf);
    SwfWriteStyles(swf, triangle.colour);
    SwfWriteBits(swf, moveAndFill, 6);
    SwfWriteBits(swf, 16, 5);
    SwfWriteBits(swf, twips(outline[0].x), 16);
    SwfWriteBits(swf, twips(outline[0].y), 16);
    SwfWriteBits(swf, 1, 6);
    for (size_t i = 0; i < outline.size(); i++) {
        const Vec2 from = outline[i], to = outline[(i + 1) % outline.size()];
        SwfWriteBits(swf, generalEdgeOf16Bits, 7);
        SwfWriteBits(swf, twips(to.x) - twips(from.x), 16);
        SwfWriteBits(swf, twips(to.y) - twips(from.y), 16);
    }
}

// Returns where its length is to be stored.
size_t SwfBeginShape(SwfWriter& swf, int shape) {
    SwfWriteTag(swf, SwfTag::DefineShape2, longLength);
    const size_t lengthPosition = swf.file.bytes.size();
    WriteInt32(swf.file, 0);
    WriteInt16(swf.file, shape);
    SwfWriteRect(swf);
    SwfWriteStyles(swf, {1, 1, 1});
    return lengthPosition;
}

// Also shows it in the place of the last one.
void SwfEndShape(SwfWriter& swf, int shape, size_t lengthPosition) {
    constexpr int hasCharacter = 2;
    SwfWriteBits(swf, 0, 6);
    SwfFlushBits(swf);
    SwfStoreLength(swf, lengthPosition, swf.file.bytes.size() - lengthPosition - sizeof(uint32_t));
    SwfWriteTag(swf, SwfTag::RemoveObject2, 2);
    WriteInt16(swf.file, shapeDepth);
    SwfWriteTag(swf, SwfTag::PlaceObject2, 5);
    WriteU8(swf.file, hasCharacter);
    WriteInt16(swf.file, shapeDepth);
    WriteInt16(swf.file, shape);
    SwfWriteTag(swf, SwfTag::ShowFrame, 0);
}

} // namespace

std::vector<uint8_t> WriteSwfFile(SceneRecord& scene, const VectorView& view) {
    const auto speed = static_cast<float>(scene.keyframeTrack.animationSpeed);
    const int framesPerKey =
        std::max(static_cast<int>(1 / (2 * std::max(0.001f * speed, 0.1f))), 1);
    VectorCapture capture = {1 / static_cast<float>(framesPerKey), framesPerKey,
                             view.eye - view.target, false};
    Vec3Normalize(capture.lightDirection);
    const int frameCount = CountVectorFrames(scene, capture);
    if (frameCount > UINT16_MAX || std::max(view.width, view.height) > longestSide) {
        return {};
    }

    SwfWriter swf = {.width = view.width * twipsOfPixel, .height = view.height * twipsOfPixel};
    SwfWriteHeader(swf, frameCount);
    int shape = 0;
    CaptureVectorFrames(scene, view, capture, [&](std::vector<ProjectedTriangle>& triangles) {
        std::ranges::stable_sort(triangles, std::greater(), &ProjectedTriangle::depth);
        const size_t lengthPosition = SwfBeginShape(swf, ++shape);
        for (const ProjectedTriangle& triangle : triangles) {
            SwfWriteTriangle(swf, triangle);
        }
        SwfEndShape(swf, shape, lengthPosition);
    });
    SwfWriteTag(swf, SwfTag::End, 0);
    SwfStoreLength(swf, 4, swf.file.bytes.size());
    return std::move(swf.file.bytes);
}
