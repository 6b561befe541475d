#include "platform/basics/random.h"

int NextRandom(RandomGenerator& generator) {
    generator.state = generator.state * 214013u + 2531011u;
    return static_cast<int>((generator.state >> 16) & 0x7FFF);
}

float NextRandomFraction(RandomGenerator& generator) {
    return static_cast<float>(NextRandom(generator)) / static_cast<float>(randomMaximum);
}

const std::array<int32_t, 1000>& OperationRandomTable() {
    static const std::array<int32_t, 1000> table = [] {
        std::array<int32_t, 1000> numbers;
        RandomGenerator generator = {1093368205};
        for (int32_t& number : numbers) {
            number = NextRandom(generator);
        }
        return numbers;
    }();
    return table;
}
