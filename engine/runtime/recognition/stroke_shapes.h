#pragma once

// Measures shapes that were drawn as short lines, to compare them: two drawings of one sign have
// nearly the same measures. Only x and y count; y grows downwards. Lines drawn without lifting the
// pen share their ends.

#include <array>
#include <cstdint>
#include <span>
#include <vector>

#include "engine/math/vectors.h"

struct StrokeLine {
    Vec3 start, end;
};

constexpr int maximumStrokeLines = 256;
constexpr int defaultPatternProbes = 2000;
constexpr int maximumPatternProbes = 2978; // more could overflow a counter

enum class StrokeScale {
    Stretched, // the drawing fills a square
    KeepAspect // its longer side is 1
};

// Moves the drawing to 0 and scales it; a side without length stays so. Returns its new size.
Vec2 NormaliseStrokes(std::span<StrokeLine> lines, StrokeScale scale);

// How many of many random probe lines cross the drawing 0, 1, ... 7 times, while it is turned a
// little. The probes are the same at every call.
using CrossingSignature = std::array<int16_t, 8>;
CrossingSignature StrokeCrossingSignature(std::span<const StrokeLine> lines, int probes,
                                          StrokeScale scale);

// 0 for equal drawings. The first one is the measured drawing.
float SignatureDistance(const CrossingSignature& measured, const CrossingSignature& key);

// Where the pen was lifted, where it turned back, and what the drawing crosses.
struct StrokeFeatures {
    int lifts = 0;         // + 16: it turned back near the ground, + 256: near the top
    int probesCrossed = 0; // near the ground, and + 32 for each left of the middle
    int corners = 0;       // bits: where strokes begin and the last one ends; 32: a narrow shape
    int selfCrossings = 0; // + 16 for each turn back
};
StrokeFeatures StrokeFeatureCodes(std::span<const StrokeLine> lines);

// The directions in which the ends of the lines spread, of unit length.
struct StrokeAxes {
    Vec3 first = {1, 0, 0}, second = {0, 1, 0};
};
StrokeAxes StrokePrincipalAxes(std::span<const StrokeLine> lines);

// How many pairs of lines cross. Those that only touch with an end don't.
int CountStrokeCrossings(std::span<const StrokeLine> lines);
