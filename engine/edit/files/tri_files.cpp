#include <algorithm>

#include "engine/edit/files/vector_frames.h"
#include "engine/io/memory_stream.h"
#include "engine/scene/scene_record.h"
#include "platform/basics/convert.h"

namespace {

void WriteTriangle(MemoryWriteStream& file, const ProjectedTriangle& triangle) {
    for (const Vec2& corner : triangle.corners) {
        WriteInt16(file, TruncateToRange(corner.x, INT16_MIN, INT16_MAX));
        WriteInt16(file, TruncateToRange(corner.y, INT16_MIN, INT16_MAX));
    }
    for (const float channel : {triangle.colour.x, triangle.colour.y, triangle.colour.z}) {
        WriteU8(file, TruncateToRange(channel * 255, 0, 255));
    }
    for (const Vec2& map : triangle.maps) {
        WriteInt32(file, TruncateToInt(map.x * 256));
        WriteInt32(file, TruncateToInt(map.y * 256));
    }
    WriteU8(file, triangle.texture);
}

} // namespace

std::vector<uint8_t> WriteTriFile(SceneRecord& scene, const VectorView& view) {
    const auto speed = static_cast<float>(scene.keyframeTrack.animationSpeed);
    const float step = std::min(3 * std::max(0.0005f * speed, 0.05f), 1.0f);
    const VectorCapture capture = {.clockStep = step, .framesPerKey = static_cast<int>(1 / step)};

    MemoryWriteStream file;
    WriteString(file, "TRI");
    WriteString(file, "HDR");
    WriteInt32(file, CountVectorFrames(scene, capture));
    WriteInt32(file, view.width);
    WriteInt32(file, view.height);
    CaptureVectorFrames(scene, view, capture, [&](std::vector<ProjectedTriangle>& triangles) {
        std::ranges::stable_sort(triangles, {}, &ProjectedTriangle::depth);
        WriteString(file, "FRM");
        WriteInt32(file, std::ssize(triangles));
        for (const ProjectedTriangle& triangle : triangles) {
            WriteTriangle(file, triangle);
        }
    });
    return std::move(file.bytes);
}
