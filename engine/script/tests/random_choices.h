#pragma once

// For those who write random programs.

#include <string>

#include "platform/basics/random.h"

struct RandomChoices {
    int Random(int count) { return NextRandom(random) % count; }

    template <size_t count>
    std::string Pick(const char* const (&choices)[count]) {
        return choices[Random(count)];
    }

    RandomGenerator random;
};
