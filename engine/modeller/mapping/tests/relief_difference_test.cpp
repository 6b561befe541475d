#include "engine/modeller/mapping/relief_difference.h"

#include <gtest/gtest.h>

#include <algorithm>

#include "engine/mesh/object3d.h"

namespace {

// Two triangles over the whole map, turned up (up is -y).
Object3D Plate(float y, float lowSide) {
    Object3D plate;
    AllocateVerticesAndFaces(plate, 4, 2);
    constexpr Vec2 corners[] = {{0, 0}, {1, 0}, {1, 1}, {0, 1}};
    for (int i = 0; i < 4; i++) {
        plate.vertices[i].u = corners[i].x;
        plate.vertices[i].v = corners[i].y;
        SetPosition(plate.vertices[i],
                    {corners[i].x * 10, corners[i].x > 0 ? y : y + lowSide, corners[i].y * 10});
    }
    SetFaceIndices(plate.faces[0], 0, 1, 2);
    SetFaceIndices(plate.faces[1], 0, 2, 3);
    return plate;
}

} // namespace

TEST(ReliefDifference, RisesWithTheDetailedObject) {
    const Object3D base = Plate(0, 0), slope = Plate(-2, 1);
    const auto [a, b, c] = FaceCorners(base, base.faces[0]);
    const float up = Cross(c - a, b - a).y < 0 ? 1.0f : -1.0f;
    const ImageBuffer picture = RenderReliefDifference(slope, base, up);
    ASSERT_EQ(picture.width, 1024);
    for (const int row : {1, 500, 1022}) {
        EXPECT_LE(picture.pixels[row * 1024], 1);
        EXPECT_NEAR(picture.pixels[row * 1024 + 512], 127, 2);
        EXPECT_GE(picture.pixels[row * 1024 + 1023], 253);
    }
    // Everything lies on the other side.
    const ImageBuffer missed = RenderReliefDifference(slope, base, -up);
    EXPECT_EQ(std::ranges::count(missed.pixels, 0), 1024 * 1024);
}
