#pragma once

// A scene as flat triangles of one colour each, frame by frame, for TRI and SWF files. The objects
// and the camera follow the keyframe track without being moved.

#include <array>
#include <functional>
#include <vector>

#include "engine/math/vectors.h"

struct SceneRecord;

struct ProjectedTriangle {
    std::array<Vec2, 3> corners; // in pixels
    float depth = 0;             // of the farthest corner
    Vec3 colour;                 // from 0 to 1
    std::array<Vec2, 3> maps;
    int texture = 0;
};

struct VectorView {
    int width = 320, height = 200;
    Vec3 eye, target;
    float focalLength = 1;        // the screen's distance from the eye, in halves of its height
    bool cameraAnimation = false; // the camera's keys stand in for the eye and the target
    // Runs a game before each frame of an animation, for so many 60ths of a second; may be empty.
    std::function<void(float frameStep)> runGameStep = {};
};

struct VectorCapture {
    float clockStep = 1; // in keys
    int framesPerKey = 1;
    Vec3 lightDirection = {0, 0, 1};
    bool movesAllObjects = true; // else neither those left alone, nor emitters and physics bodies
};

// 1 for a scene without keys.
int CountVectorFrames(const SceneRecord& scene, const VectorCapture& capture);

// Gives `take` the visible triangles of each frame, in the order of the objects.
void CaptureVectorFrames(SceneRecord& scene, const VectorView& view, const VectorCapture& capture,
                         const std::function<void(std::vector<ProjectedTriangle>&)>& take);

// The part of a convex polygon where the distance, which is linear, isn't negative.
template <typename Point, typename Distance>
std::vector<Point> ClipPolygon(const std::vector<Point>& polygon, Distance distance) {
    std::vector<Point> kept;
    for (size_t i = 0; i < polygon.size(); i++) {
        const Point &from = polygon[i], &to = polygon[(i + 1) % polygon.size()];
        const float a = distance(from), b = distance(to);
        if (a >= 0) {
            kept.push_back(from);
        }
        if ((a < 0) != (b < 0)) {
            kept.push_back(from + (to - from) * (a / (a - b)));
        }
    }
    return kept;
}

// ---- The files

//   "TRI\0" | "HDR\0" | i32 frames | i32 width | i32 height
//   of each frame: "FRM\0" | i32 count | the triangles, the nearest first
//   triangle: 3 x (i16 x, y) | u8 red, green, blue | 3 x (i32 u, v in 256ths) | u8 texture
std::vector<uint8_t> WriteTriFile(SceneRecord& scene, const VectorView& view);

// A movie of version 5 with one shape for each frame. Empty: it has more than 65,535 frames, or a
// side of more than 1,638 pixels.
std::vector<uint8_t> WriteSwfFile(SceneRecord& scene, const VectorView& view);
