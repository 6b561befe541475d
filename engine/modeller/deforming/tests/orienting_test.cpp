#include "engine/modeller/deforming/orienting.h"

#include <gtest/gtest.h>

#include <cmath>

#include "engine/mesh/face_tags.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/object_merge.h"
#include "engine/mesh/tests/mesh_fixtures.h"
#include "engine/mesh/transforms.h"
#include "engine/shapes/primitives.h"

namespace {

Mat4 Turn(float x, float y, float z) {
    Mat4 turn;
    Mat4RotateEulerDegrees(turn, x, y, z);
    return turn;
}

} // namespace

TEST(FittedPlane, LiesInFlatThingsHoweverTheyStand) {
    for (const Vec3 degrees : {Vec3{0, 0, 0}, Vec3{90, 0, 0}, Vec3{0, 0, 90}, Vec3{30, 50, 70}}) {
        Object3D plate;
        CreateGridMesh(plate, 8, 3, 5);
        const Mat4 turn = Turn(degrees.x, degrees.y, degrees.z);
        BakeMatricesIntoObject(plate, turn, turn);
        TagWorkingSet(plate);
        const std::optional<FittedPlane> plane = FitPlane(plate);
        ASSERT_TRUE(plane);
        EXPECT_NEAR(std::abs(Vec3Dot(plane->normal, Transformed({0, 1, 0}, turn))), 1, 1e-4f);
        const Vec3 up = Transformed(plane->normal, TurnTowardsY(plane->normal));
        EXPECT_NEAR(up.y, 1, 1e-4f);
    }
    Object3D line;
    line.vertices.resize(5);
    for (int i = 0; i < 5; i++) {
        line.vertices[i].x = static_cast<float>(i);
    }
    TagWorkingSet(line);
    EXPECT_FALSE(FitPlane(line));
}

TEST(InsideOrientation, LaysEachGroupLevel) {
    Object3D bars;
    for (int i = 0; i < 3; i++) {
        Object3D bar;
        CreateBoxMesh(bar, 1, 1, 6);
        const Mat4 turn = Turn(25.0f * static_cast<float>(i), 40, 0);
        BakeMatricesIntoObject(bar, turn, turn);
        for (ObjectVertex& vertex : bar.vertices) {
            vertex.x += 20 * static_cast<float>(i);
        }
        MergeObjectInto(bars, &bar);
    }
    InsideOrientationVertical(bars);
    EXPECT_TRUE(IsClosed(bars));
    TagConnectedPartsWelded(bars);
    for (int part = 1; part <= 3; part++) {
        const auto bar = ExtractTaggedFaces(bars, part);
        ASSERT_NE(bar, nullptr);
        EXPECT_LT(ObjectExtentAlongAxis(*bar, 1), 1.5f) << part;
    }
}

TEST(ViewOrientation, ShowsFacesSideBySide) {
    Object3D stack; // three plates behind each other along z
    for (int i = 0; i < 3; i++) {
        Object3D plate;
        CreateBoxMeshShared(plate, 4, 2, 0.1f);
        for (ObjectVertex& vertex : plate.vertices) {
            vertex.z += 3 * static_cast<float>(i - 1);
        }
        MergeObjectInto(stack, &plate);
    }
    const Mat4 turn = FindLeastOverlapTurn(stack);
    const Vec3 along = Transformed({0, 0, 1}, turn);
    EXPECT_LT(std::abs(along.z), 0.5f); // not one behind the other
    EXPECT_NEAR(Mat4Determinant3x3(turn), 1, 1e-3f);

    Object3D plate;
    CreateBoxMeshShared(plate, 4, 0.1f, 2);
    EXPECT_NEAR(std::abs(ThinnestDirection(plate, 1).y), 1, 1e-3f);
}
