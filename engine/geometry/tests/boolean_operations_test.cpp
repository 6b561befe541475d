#include "engine/geometry/boolean_operations.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>
#include <vector>

#include "engine/geometry/tests/solid_fixtures.h"
#include "engine/mesh/spheres.h"
#include "engine/mesh/transforms.h"

namespace {

// Both pieces, as the editor asks for them: the second object keeps the faces that both share when
// they are joined, the first one when only the common part is kept.
enum class Operation { Join, Common };

struct Combination {
    BooleanPiece first, second;
    SolidMeasure measure;
};

// For outward faces the front is outside.
Combination Combine(const Object3D& a, const Object3D& b, Operation operation, float scale = 1) {
    FacePartitionTree tree;
    const int mode = operation == Operation::Join ? 2 : 1;
    // In front, the first object loses what both share with a scale above 0.
    const float firstScale = operation == Operation::Join ? scale : scale;
    Combination result;
    result.first = BooleanMergeObjects(tree, a, b, mode, 1, firstScale, false);
    result.second = BooleanMergeObjects(tree, b, a, mode, 1, -firstScale, false);
    result.measure = MeasureSolid(JoinInWorld(result.first.object.get(), result.second.object.get()));
    return result;
}

} // namespace

TEST(Booleans, Boxes) {
    const Object3D cube = MakeBoxBetween({0, 0, 0}, {2, 2, 2});
    struct Case {
        const char* name;
        Vec3 from, to;
        double joinedVolume, joinedArea, commonVolume, commonArea;
    };
    for (const Case& c : {
             Case{"at a corner", {1, 1, 1}, {3, 3, 3}, 15, 42, 1, 6},
             Case{"flush sides", {1, 0, 0}, {3, 2, 2}, 12, 32, 4, 16},
             Case{"face to face", {2, 0, 0}, {4, 2, 2}, 16, 40, 0, 0},
             Case{"small face on large", {2, 0.5, 0.5}, {4, 1.5, 1.5}, 10, 32, 0, 0},
             Case{"only an edge", {2, 2, 0}, {4, 4, 2}, 16, 48, 0, 0},
             Case{"same", {0, 0, 0}, {2, 2, 2}, 8, 24, 8, 24},
             Case{"inside", {0.5, 0.5, 0.5}, {1.5, 1.5, 1.5}, 8, 24, 1, 6},
             Case{"inside at a wall", {0, 0.5, 0.5}, {1, 1.5, 1.5}, 8, 24, 1, 6},
             Case{"apart", {5, 0, 0}, {6, 1, 1}, 9, 30, 0, 0},
         }) {
        const Object3D other = MakeBoxBetween(c.from, c.to);
        for (const float scale : {1.0f, -1.0f}) {
            const SolidMeasure joined = Combine(cube, other, Operation::Join, scale).measure;
            EXPECT_TRUE(joined.IsClosed()) << c.name;
            EXPECT_NEAR(joined.volume, c.joinedVolume, 1e-5) << c.name;
            EXPECT_NEAR(joined.area, c.joinedArea, 1e-5) << c.name;
            const SolidMeasure common = Combine(cube, other, Operation::Common, scale).measure;
            EXPECT_TRUE(common.IsClosed()) << c.name;
            EXPECT_NEAR(common.volume, c.commonVolume, 1e-5) << c.name;
            EXPECT_NEAR(common.area, c.commonArea, 1e-5) << c.name;
        }
    }
}
