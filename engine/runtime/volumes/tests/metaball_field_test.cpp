#include "engine/runtime/volumes/metaball_field.h"

#include <gtest/gtest.h>

#include <cmath>
#include <map>
#include <numbers>

#include "engine/mesh/tests/mesh_fixtures.h"

namespace {

// Each edge is walked once in each direction, and so belongs to two faces.
bool IsManifold(const Object3D& object) {
    std::map<std::pair<int, int>, int> walks;
    for (const ObjectFace& face : object.faces) {
        for (int i = 0; i < 3; i++) {
            const int from = Corner(face, i), to = Corner(face, (i + 1) % 3);
            walks[std::minmax(from, to)] += from < to ? 1 : 100;
        }
    }
    return std::ranges::all_of(walks, [](const auto& edge) { return edge.second == 101; });
}

} // namespace

// Its radius is six cells, and some nodes lie exactly on the surface and on its centre.
TEST(MetaballField, BallIsARoundClosedSurface) {
    for (const Vec3 centre : {Vec3{}, Vec3{-7.3f, 0.2f, 100.1f}}) {
        MetaballField field = {.potential = 1, .cellSize = 0.5f};
        MetaballAdd(field, centre, 9);
        EXPECT_GT(CalculateMetaballs(field), 40 * 40 * 40);
        const Object3D& ball = field.object;
        EXPECT_TRUE(IsManifold(ball));
        EXPECT_NEAR(EnclosedVolume(ball), 36 * std::numbers::pi, 3);
        EXPECT_NEAR(Vec3Length(Vec3{ball.x, ball.y, ball.z} - centre), 0, 0.1);
        for (const ObjectVertex& vertex : ball.vertices) {
            ASSERT_NEAR(Vec3Length(Position(vertex)), 3, 0.1);
            ASSERT_GT(Vec3Dot(vertex.normal, Position(vertex)), 2.8f);
        }
    }
}

TEST(MetaballField, LongTubeIsOnePieceThatBallsBiteInto) {
    MetaballField field = {.potential = 1, .cellSize = 0.4f, .centreOnMean = false};
    MetaballAddTube(field, {-100, 0, 0}, {100, 0, 0}, 1, 1);
    CalculateMetaballs(field);
    EXPECT_TRUE(IsManifold(field.object));
    EXPECT_EQ(VertexCount(field.object) - FaceCount(field.object) / 2, 2); // as of a sphere
    EXPECT_NEAR(EnclosedVolume(field.object), 201 * std::numbers::pi, 25);
    MetaballSub(field, {0, 0, 0.1f}, 50);
    EXPECT_LT(EvaluateMetaballField(field, {3, 0.5f, 0}), 1);
    CalculateMetaballs(field);
    EXPECT_TRUE(IsManifold(field.object));
    EXPECT_LT(EnclosedVolume(field.object), 190 * std::numbers::pi);
}

TEST(MetaballField, AStoppedSurfaceLeavesNoObject) {
    MetaballField field = {.potential = 1, .cellSize = 0.5f};
    MetaballAdd(field, {}, 9);
    for (const int rounds : {0, 1, 3}) {
        CalculateMetaballs(field, [left = rounds]() mutable { return left-- > 0; });
        EXPECT_TRUE(field.object.faces.empty()) << rounds;
    }
}

TEST(MetaballField, OddFieldsHaveNoSurface) {
    struct Case {
        const char* name;
        float potential, cellSize, x, strength;
    };
    for (const Case& c : {Case{"subtracts", 1, 1, 0, -4}, Case{"no potential", 0, 1, 0, 4},
                          Case{"no cells", 1, 0, 0, 4}, Case{"far away", 1, 1, 1e30f, 4},
                          Case{"no number", 1, 1, NAN, 4}, Case{"no strength", 1, 1, 0, NAN}}) {
        MetaballField field = {.potential = c.potential, .cellSize = c.cellSize};
        EXPECT_EQ(CalculateMetaballs(field), -1);
        MetaballAdd(field, {c.x, 0, 0}, c.strength);
        EXPECT_GE(CalculateMetaballs(field), 0) << c.name;
        EXPECT_TRUE(field.object.faces.empty()) << c.name;
    }
}
