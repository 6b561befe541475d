#pragma once

// A thread share: the drawing that was measured last, as the comparison scaled it. patternDrawlines
// shows it.

#include <vector>

#include "engine/math/vectors.h"

struct StrokeBuffer {
    struct Line {
        Vec3 start, end;
    };
    std::vector<Line> strokeBuffer;
};
