#include "engine/scene/baking/shadow_samples.h"

#include <gtest/gtest.h>

#include <random>

namespace {

// The shadow of a triangle in the light of a lamp.
std::vector<ElementGroup> MakeShadow(const std::array<Vec3, 3>& triangle, const Vec3& lamp) {
    std::vector<ElementGroup> groups;
    const Vec3 middle = (triangle[0] + triangle[1] + triangle[2]) * (1 / 3.0f);
    for (int i = 0; i < 3; i++) {
        const Vec3 &a = triangle[i], &b = triangle[(i + 1) % 3];
        const Vec3 behindA = a + (a - lamp), behindB = b + (b - lamp);
        Vec3 normal = Cross(a - lamp, b - lamp);
        normal *= Vec3Dot(normal, middle - a) > 0 ? 1.0f : -1.0f;
        groups.push_back({{{a, behindA, behindB}, {a, behindB, b}}, normal, a});
    }
    Vec3 normal = Cross(triangle[1] - triangle[0], triangle[2] - triangle[0]);
    normal *= Vec3Dot(normal, triangle[0] - lamp) > 0 ? 1.0f : -1.0f;
    groups.push_back({{triangle}, normal, triangle[0]});
    return groups;
}

} // namespace

// The blocks give what each point alone gives, for grids of any size and place.
TEST(ShadowSamples, SameAsPointByPoint) {
    std::mt19937 random(5);
    const auto number = [&] { return static_cast<float>(random() % 2001) / 100 - 10; };
    const auto point = [&] { return Vec3{number(), number(), number()}; };
    int lit = 0, shaded = 0;
    for (int round = 0; round < 40; round++) {
        const Vec3 lamp = point();
        BspSolid solid;
        for (int i = 0; i < 60; i++) {
            const Vec3 corner = point();
            BuildBspVolume(
                solid,
                MakeShadow({corner, corner + point() * 0.5f, corner + point() * 0.5f}, lamp));
        }
        const int columns = 1 + static_cast<int>(random() % 33);
        const int rows = 1 + static_cast<int>(random() % 33);
        const SampleGrid grid = {point(), point() * 0.05f, point() * 0.05f, columns, rows};
        std::vector<uint8_t> samples;
        FindLitSamples(solid, grid, samples);
        ASSERT_EQ(samples.size(), size_t{1} * columns * rows);
        for (int row = 0; row < rows; row++) {
            for (int column = 0; column < columns; column++) {
                const bool isLit = IsPointOutsideBspVolumes(solid, grid.PointAt(column, row));
                ASSERT_EQ(samples[row * columns + column], isLit ? 1 : 0)
                    << round << ": " << column << ", " << row;
                (isLit ? lit : shaded)++;
            }
        }
    }
    EXPECT_GT(lit, 1000);
    EXPECT_GT(shaded, 1000);
}
