#include "engine/runtime/particles/point_sources.h"

#include <gtest/gtest.h>

TEST(PointSources, PotentialAndDirection) {
    const FieldSource sources[] = {{{0, 0, 0}, 2}, {{4, 0, 0}, 2}};
    struct Case {
        const char* name;
        Vec3 point;
        float potential;
        Vec3 direction;
    };
    for (const Case& c :
         {Case{"nearer to one", {1, 0, 0}, 2 + 2 / 3.0f, {1, 0, 0}},
          Case{"between them", {2, 0, 0}, 2, {}}, Case{"on one", {0, 0, 0}, 0.5f, {-1, 0, 0}},
          Case{"far away", {2, 4000, 0}, 0.001f, {0, 1, 0}}}) {
        EXPECT_NEAR(FieldPotential(sources, c.point), c.potential, 1e-6f) << c.name;
        EXPECT_EQ(FieldDirection(sources, c.point), c.direction) << c.name;
    }
}
