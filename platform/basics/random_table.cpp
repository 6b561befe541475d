#include "platform/basics/random_table.h"

#include <vector>

#include "platform/basics/random.h"

std::span<const int32_t, randomTableSize> RandomTable() {
    static const std::vector<int32_t> table = [] {
        std::vector<int32_t> numbers(randomTableSize);
        RandomGenerator generator;
        for (int32_t& number : numbers) {
            number = NextRandom(generator);
        }
        return numbers;
    }();
    return std::span<const int32_t, randomTableSize>(table);
}
