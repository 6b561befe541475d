#pragma once

// Which faces of two surfaces may meet.

#include <array>
#include <vector>

#include "engine/geometry/surface.h"

// Whether an edge of the first face goes through the second one. Edges count as longer by a
// thousandth.
bool FaceEdgesPierceFace(const std::array<Vec3, 3>& face, const std::array<Vec3, 3>& pierced);

constexpr int touchedTag = 0;
constexpr int untouchedTag = -1;

// Tags for the faces of both surfaces.
struct TouchTags {
    std::vector<int> first, second;
    bool anyTouch = false;
};

// Faces touch when an edge of one goes through the other or, if the answer needn't be exact, when
// their boxes of twice the size overlap.
TouchTags FindTouchingFaces(const Surface& first, const Surface& second, bool exact);
