#include "platform/basics/random.h"

int NextRandom(RandomGenerator& generator) {
    generator.state = generator.state * 214013u + 2531011u;
    return static_cast<int>((generator.state >> 16) & 0x7FFF);
}

float NextRandomFraction(RandomGenerator& generator) {
    return static_cast<float>(NextRandom(generator)) / static_cast<float>(randomMaximum);
}
