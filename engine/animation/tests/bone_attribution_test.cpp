#include "engine/animation/bone_attribution.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <limits>

#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/object_merge.h"
#include "engine/shapes/primitives.h"

// Two large boxes with a bone each, and three small ones without: at either end and far outside.
TEST(PropagateBoneAttribution, TakesTheNearestBone) {
    struct Box {
        float from, to;
        uint16_t given, expected;
    };
    const std::vector<Box> boxes = {{0, 4, 3, 3},
                                    {5, 8, 200, 200},
                                    {8.1f, 8.2f, unattributedBone, 200},
                                    {-0.2f, -0.1f, unattributedBone, 3},
                                    {30, 31, unattributedBone, 200}};
    Object3D object;
    std::vector<uint16_t> given, expected;
    for (const Box& box : boxes) {
        Object3D part;
        CreateBoxMeshFromCorners(part, box.from, 0, 0, box.to, 1, 1);
        given.insert(given.end(), part.vertices.size(), box.given);
        expected.insert(expected.end(), part.vertices.size(), box.expected);
        MergeObjectInto(object, &part);
    }
    BuildFaceNeighboursWelded(object);
    PropagateBoneAttribution(object, given);
    EXPECT_EQ(given, expected);

    std::vector<uint16_t> none(given.size(), unattributedBone);
    PropagateBoneAttribution(object, none);
    EXPECT_EQ(std::ranges::count(none, unattributedBone), none.size());
}

// As damaged files have them.
TEST(PropagateBoneAttribution, PlacesThatAreNoNumbers) {
    for (const float x :
         {std::numeric_limits<float>::quiet_NaN(), std::numeric_limits<float>::infinity(), 3e38f}) {
        Object3D object;
        CreateBoxMeshShared(object, 1, 1, 1);
        BuildFaceNeighbours(object);
        object.vertices[0].x = x;
        object.vertices[1].x = -x;
        std::vector<uint16_t> bones(object.vertices.size(), 2);
        bones.back() = unattributedBone;
        PropagateBoneAttribution(object, bones);
        EXPECT_EQ(bones.back(), 2);
    }
}
