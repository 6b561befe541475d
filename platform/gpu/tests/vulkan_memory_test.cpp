#include "platform/gpu/vulkan_memory.h"

#include <gtest/gtest.h>

#include <random>

// Parts never overlap and keep their alignment, and in the end all is one piece again.
TEST(FreeRanges, ManyPartsComeAndGo) {
    struct Part {
        uint64_t offset;
        uint64_t size;
    };
    constexpr uint64_t total = 10000;
    FreeRanges free(total);
    std::vector<Part> parts;
    std::mt19937 random(1);
    int refused = 0;
    for (int i = 0; i < 5000; i++) {
        if (random() % 5 < 2 && !parts.empty()) {
            const size_t chosen = random() % parts.size();
            free.Give(parts[chosen].offset, parts[chosen].size);
            parts.erase(parts.begin() + static_cast<ptrdiff_t>(chosen));
            continue;
        }
        const uint64_t size = 1 + random() % 500;
        const uint64_t alignment = uint64_t{1} << random() % 8;
        const std::optional<uint64_t> offset = free.Take(size, alignment);
        if (!offset) {
            refused++;
            continue;
        }
        EXPECT_EQ(*offset % alignment, 0);
        EXPECT_LE(*offset + size, total);
        for (const Part& part : parts) {
            EXPECT_TRUE(*offset + size <= part.offset || part.offset + part.size <= *offset);
        }
        parts.push_back({*offset, size});
    }
    EXPECT_GT(refused, 0);
    for (const Part& part : parts) {
        EXPECT_FALSE(free.AllFree());
        free.Give(part.offset, part.size);
    }
    EXPECT_TRUE(free.AllFree());
    EXPECT_EQ(free.Take(total, 1), 0);
}
