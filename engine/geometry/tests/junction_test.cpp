#include "engine/geometry/junction.h"

#include <gtest/gtest.h>

#include <random>

#include "engine/geometry/tests/junction_fixtures.h"

namespace {

constexpr double pi = std::numbers::pi;

// A large square across the y axis, as part of the object.
void AddWall(Object3D& object, float y) {
    Object3D wall;
    CreateQuadMesh(wall, {-50, y, -50}, {50, y, -50}, {50, y, 50}, {-50, y, 50});
    TransformObjectVertices(wall);
    TransformObjectVertices(object);
    const int status = object.status;
    object = JoinInWorld(&object, &wall);
    object.status = status;
    ComputeVertexNormals(object);
}

} // namespace

TEST(Junction, ClosesTheGapBetweenTwoObjects) {
    struct Case {
        const char* name;
        Cup first, second;
        double volume, tolerance;
    };
    for (const Case& c : {
             Case{"equal", {{0, 0, 0}, {0, 2, 0}, 64}, {{0, 5, 0}, {0, 3, 0}, 64}, 5 * pi, 0.1},
             Case{"more points",
                  {{0, 0, 0}, {0, 2, 0}, 80},
                  {{0, 5, 0}, {0, 3, 0}, 50},
                  5 * pi,
                  0.1},
             Case{"few on many", {{0, 0, 0}, {0, 2, 0}, 4}, {{0, 5, 0}, {0, 3, 0}, 60}, 12.9, 0.3},
             Case{"wide to narrow",
                  {{0, 0, 0}, {0, 2, 0}, 60, 2},
                  {{0, 5, 0}, {0, 3, 0}, 60, 1},
                  (8 + 7 / 3. + 2) * pi,
                  0.3},
             Case{"elbow", {{0, 0, 0}, {0, 2, 0}, 20}, {{5, 4, 0}, {2, 4, 0}, 17}, 22, 3},
             Case{"askew", {{0, 0, 0}, {0, 2, 0}, 16}, {{1.5f, 8, 0}, {1.5f, 4, 0}, 16}, 24, 3},
             Case{"far apart",
                  {{0, 0, 0}, {0, 2, 0}, 16},
                  {{0, 5002, 0}, {0, 5000, 0}, 16},
                  15310,
                  1500},
         }) {
        Object3D first = MakeCup(c.first), second = MakeCup(c.second);
        first.faces[0].nt = 7;
        const auto junction = BuildJunction(first, second);
        ASSERT_NE(junction, nullptr) << c.name;
        EXPECT_EQ(FaceCount(*junction), c.first.segments + c.second.segments) << c.name;
        EXPECT_EQ(VertexCount(*junction), 3 * FaceCount(*junction));
        EXPECT_EQ(junction->name, "JUNCTION");
        EXPECT_EQ(junction->faces.back().nt, 7);
        const SolidMeasure joined = MeasureJoined(first, second, *junction);
        EXPECT_TRUE(joined.IsClosed()) << c.name;
        EXPECT_NEAR(joined.volume, c.volume, c.tolerance) << c.name;
    }
}

// Loops of any size that don't quite face each other.
TEST(Junction, ClosesWhateverTheLoopsHave) {
    std::mt19937 random(3);
    const auto between = [&](float low, float high) {
        return std::uniform_real_distribution<float>(low, high)(random);
    };
    for (int i = 0; i < 60; i++) {
        const Vec3 rim = {between(-1, 1), between(3, 5), between(-1, 1)};
        const Vec3 bottom = rim + Vec3{between(-0.5f, 0.5f), 2, between(-0.5f, 0.5f)};
        Object3D first = MakeCup({{0, 0, 0}, {0, 2, 0}, 20 + i, between(0.5f, 2)});
        Object3D second = MakeCup({bottom, rim, 70 - i, between(0.5f, 2)});
        const auto junction = BuildJunction(first, second);
        ASSERT_NE(junction, nullptr) << i;
        EXPECT_TRUE(MeasureJoined(first, second, *junction).IsClosed()) << i;
    }
}

// The objects' places count, and the junction stands in the world.
TEST(Junction, JoinsObjectsWhereTheyStand) {
    Object3D first = MakeCup({{0, 0, 0}, {0, 2, 0}}), second = MakeCup({{0, 0, 0}, {0, 2, 0}});
    first.x = 100;
    second.x = 100;
    second.y = 5;
    second.rz = 180;
    const auto junction = BuildJunction(first, second);
    ASSERT_NE(junction, nullptr);
    EXPECT_TRUE(MeasureJoined(first, second, *junction).IsClosed());
    EXPECT_GT(junction->vertices[0].x, 98);
}

TEST(Junction, JoinsTwoPairsOfLoops) {
    const Cup left{{-3, 0, 0}, {-3, 2, 0}}, right{{3, 0, 0}, {3, 2, 0}, 9};
    const Cup upperLeft{{-3, 6, 0}, {-3, 4, 0}, 15}, upperRight{{3, 6, 0}, {3, 4, 0}, 10};
    Object3D first = MakeCups(left, right);
    for (const bool exchanged : {false, true}) {
        Object3D second =
            exchanged ? MakeCups(upperRight, upperLeft) : MakeCups(upperLeft, upperRight);
        const auto junction = BuildJunction(first, second);
        ASSERT_NE(junction, nullptr);
        EXPECT_EQ(FaceCount(*junction), 12 + 9 + 15 + 10);
        EXPECT_TRUE(MeasureJoined(first, second, *junction).IsClosed());
    }
}

TEST(Junction, SaysWhenNothingFits) {
    const Cup lower{{0, 0, 0}, {0, 2, 0}}, upper{{0, 6, 0}, {0, 4, 0}};
    Object3D first = MakeCup(lower), second = MakeCup(upper);
    Object3D closed = MakeBoxBetween({-1, 4, -1}, {1, 6, 1});
    EXPECT_EQ(BuildJunction(first, closed), nullptr);

    // Two loops fit one only as a fork, whose single loop comes first.
    Object3D two = MakeCups({{-3, 6, 0}, {-3, 4, 0}}, {{3, 6, 0}, {3, 4, 0}});
    EXPECT_EQ(BuildJunction(two, first), nullptr);

    // One loop around the other.
    Object3D rings = MakeCups({{0, 9, 0}, {0, 4, 0}, 12, 3}, upper);
    EXPECT_EQ(BuildJunction(two, rings), nullptr);

    JobControl control;
    control.cancelled = true;
    EXPECT_EQ(BuildJunction(first, second, &control), nullptr);

    // Every triangle would cross the wall.
    AddWall(first, 3);
    EXPECT_EQ(BuildJunction(first, second), nullptr);
}
