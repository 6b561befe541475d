#pragma once

// How a plane parts a triangle.

#include <array>

// Two edges meet at the corner that is alone on its side; the plane crosses both.
struct PlaneSplit {
    int lone = -1;            // -1: the whole triangle lies on one side
    bool loneInFront = false; // that corner; or the whole triangle
    // Where the plane crosses the edges to the corner after the lone one and to the one before it:
    // 0 is the lone corner. Near corners it may lie a little outside 0 to 1.
    float alongNext = 0, alongPrevious = 0;
};

// Corners with a distance above the threshold lie in front.
inline PlaneSplit FindPlaneSplit(const std::array<float, 3>& distances, float threshold) {
    const std::array<bool, 3> inFront = {distances[0] > threshold, distances[1] > threshold,
                                         distances[2] > threshold};
    const int count = inFront[0] + inFront[1] + inFront[2];
    PlaneSplit split = {.loneInFront = count == 1 || count == 3};
    if (count == 0 || count == 3) {
        return split;
    }
    while (inFront[++split.lone] != split.loneInFront) {
    }
    const float distance = distances[split.lone];
    split.alongNext = distance / (distance - distances[(split.lone + 1) % 3]);
    split.alongPrevious = distance / (distance - distances[(split.lone + 2) % 3]);
    return split;
}
