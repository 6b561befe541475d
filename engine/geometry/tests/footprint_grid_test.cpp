#include "engine/geometry/footprint_grid.h"

#include <gtest/gtest.h>

#include <limits>

#include "engine/geometry/box_tree.h"
#include "engine/geometry/tests/random_places.h"

TEST(FootprintGrid, FindsEachBoxOfAnySizeOnce) {
    constexpr float endless = std::numeric_limits<float>::infinity();
    constexpr float noNumber = std::numeric_limits<float>::quiet_NaN();
    RandomPlaces random;
    std::vector<PositionBox> boxes = {{{1, 0, 1}, {0, 0, 0}}, {{noNumber, 0, 0}, {1, 1, 1}}};
    std::vector<Vec3> points = {{noNumber, 0, 0}, {endless, 0, -endless}};
    for (const float reach : {20.0f, 1e4f, 1e12f}) {
        for (const float size : {0.0f, 0.3f, 2.0f, 8.0f, 50.0f, 1e5f, 1e20f, endless}) {
            for (int i = 0; i < 8; i++) {
                const Vec3 place = random.Place(reach);
                boxes.push_back(WidenedBox({place, place}, size));
                points.insert(points.end(), {place, boxes.back().min, boxes.back().max});
            }
        }
    }
    const FootprintGrid grid = BuildFootprintGrid(boxes);
    for (const Vec3& p : points) {
        std::vector<int> calls(boxes.size());
        ForEachItemOver(grid, p, [&](int item) { calls[item]++; });
        for (size_t i = 0; i < boxes.size(); i++) {
            const auto& [min, max] = boxes[i];
            const bool isOver = p.x >= min.x && p.x <= max.x && p.z >= min.z && p.z <= max.z;
            ASSERT_TRUE(calls[i] == 1 || (calls[i] == 0 && !isOver)) << i;
        }
    }
}

// A row either way and a square, under a sky and with a box far off.
TEST(FootprintGrid, OffersFewOfMany) {
    for (const int rowLength : {1, 64, 4096}) {
        std::vector<PositionBox> boxes = {WidenedBox({}, 1e5f), {{1e7f, 0, 0}, {1e7f + 8, 1, 8}}};
        for (int i = 0; i < 4096; i++) {
            const Vec3 corner = {8.0f * (i % rowLength), 0, 8.0f * (i / rowLength)};
            boxes.push_back({corner, corner + Vec3{8, 1, 8}});
        }
        const FootprintGrid grid = BuildFootprintGrid(boxes);
        size_t calls = 0;
        for (const PositionBox& box : boxes) {
            ForEachItemOver(grid, box.min, [&](int) { calls++; });
        }
        EXPECT_LT(calls, 12 * boxes.size()) << rowLength;
        EXPECT_FALSE(grid.hasCrowds) << rowLength;
    }
}

TEST(FootprintGrid, TellsOfTowers) {
    const std::vector<PositionBox> floors(500, {{0, 0, 0}, {4, 1, 4}});
    const FootprintGrid grid = BuildFootprintGrid(floors);
    EXPECT_TRUE(IsCrowdedAt(grid, {1, 0, 1}));
    EXPECT_FALSE(IsCrowdedAt(grid, {21, 0, 1}));
}
