#include "engine/modeller/deforming/draping.h"

#include <gtest/gtest.h>

#include "engine/mesh/measures.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/modeller/deforming/curve_warp.h"
#include "engine/shapes/primitives.h"

namespace {

// In the plane of x and z, from -half to half; y grows downwards.
void MakeGround(Object3D& ground, float half, float slope, int pieces = 8) {
    for (int z = 0; z <= pieces; z++) {
        for (int x = 0; x <= pieces; x++) {
            const float at = half * (2.0f * static_cast<float>(x) / static_cast<float>(pieces) - 1);
            SetPosition(ground.vertices.emplace_back(),
                        {at, at * slope,
                         half * (2.0f * static_cast<float>(z) / static_cast<float>(pieces) - 1)});
        }
    }
    for (int z = 0; z < pieces; z++) {
        for (int x = 0; x < pieces; x++) {
            const int a = x + (pieces + 1) * z, b = a + 1, c = a + pieces + 1, d = c + 1;
            SetFaceIndices(ground.faces.emplace_back(), a, b, c);
            SetFaceIndices(ground.faces.emplace_back(), b, d, c);
        }
    }
    ComputeVertexNormals(ground);
}

constexpr Vec3 up = {0, -1, 0};

} // namespace

TEST(Draping, AnObjectFollowsTheGroundAndLosesWhatHangsOver) {
    struct Case {
        const char* name;
        float x;
        int faces;
        bool lands;
    };
    for (const Case& c : {Case{"inside", 0, 12, true},
                          {"over the border", 4, 0, false},
                          {"beside", 40, 12, false}}) {
        SCOPED_TRACE(c.name);
        Object3D ground, box;
        MakeGround(ground, 4, 0.5f);
        const float side = ground.faces[0].normal.y < 0 ? 1 : -1;
        CreateBoxMesh(box, 2, 2, 2);
        Mat4 placement;
        Mat4Translate(placement, c.x, -1, 0);
        const bool isDraped = DrapeVerticesOnSurface(box, placement, up, {ground, side});
        EXPECT_EQ(isDraped, c.lands);
        if (c.lands) {
            EXPECT_EQ(FaceCount(box), c.faces);
            for (const ObjectVertex& vertex : box.vertices) {
                const Vec3 place = Transformed(Position(vertex), placement);
                const float above = place.x * 0.5f - place.y;
                EXPECT_TRUE(std::abs(above) < 1e-4f || std::abs(above - 2) < 1e-4f) << above;
            }
        } else {
            EXPECT_EQ(FaceCount(box), 12);
            EXPECT_FLOAT_EQ(VertexBounds(box).max.y, 1);
        }
    }
}

TEST(Draping, FromFarAwayNothingIsCut) {
    Object3D ground, box;
    MakeGround(ground, 4, 0);
    CreateBoxMeshShared(box, 1, 1, 1);
    const float side = ground.faces[0].normal.y < 0 ? 1 : -1;
    Mat4 placement;
    Mat4Translate(placement, 0, -60, 0);
    ASSERT_TRUE(DrapeVerticesOnSurface(box, placement, up, {ground, side, true}));
    EXPECT_EQ(FaceCount(box), 12);
}

TEST(Draping, ALargeClothIsCutAtTheBorder) {
    Object3D ground, cloth, group;
    MakeGround(ground, 4, 0);
    MakeGround(group, 1, 0);
    const float side = ground.faces[0].normal.y < 0 ? 1 : -1;
    MakeGround(cloth, 8, 0.1f, 64);
    const std::unique_ptr<Object3D> other = DuplicateObject3D(cloth);
    Mat4 placement;
    Mat4Translate(placement, 0, -5, 0);
    ASSERT_TRUE(DrapeVerticesOnSurface(cloth, placement, up, {ground, side, true}));
    EXPECT_EQ(FaceCount(cloth), 2 * 32 * 32);
    ASSERT_TRUE(DrapeIntoSingleGroup(*other, placement, up, {ground, side, true}, group));
    EXPECT_GT(FaceCount(*other), 0);
    EXPECT_LE(FaceCount(*other), FaceCount(cloth));
    for (const ObjectVertex& vertex : other->vertices) {
        EXPECT_TRUE(std::isfinite(vertex.x + vertex.y + vertex.z));
    }
}

// Whichever axis of it lies along the line, a bar bends the same way.
TEST(CurveWarp, BarsAlongEachAxisBendAlike) {
    const std::vector<Vec3> square = {{-1, 0, -1}, {1, 0, -1}, {1, 0, 1}, {-1, 0, 1}};
    Vec3 expected;
    for (const int axis : {0, 1, 2}) {
        SCOPED_TRACE(axis);
        Object3D bar;
        for (int i = 0; i <= 8; i++) {
            const float along = static_cast<float>(i);
            SetPosition(bar.vertices.emplace_back(), {axis == 0   ? along
                                                      : axis == 2 ? 0.5f
                                                                  : 0,
                                                      axis == 1   ? along
                                                      : axis == 0 ? 0.5f
                                                                  : 0,
                                                      axis == 2   ? along
                                                      : axis == 1 ? 0.5f
                                                                  : 0});
        }
        ASSERT_TRUE(WarpAlongCurve(bar, square, axis));
        const ObjectBounds bounds = VertexBounds(bar);
        EXPECT_NEAR(bounds.max.x - bounds.min.x, 2, 0.1f);
        EXPECT_NEAR(bounds.max.z - bounds.min.z, 2, 0.1f);
        EXPECT_NEAR(bounds.min.y, -0.5f, 1e-4f);
        const Vec3 fifth = Position(bar.vertices[5]);
        expected = axis == 0 ? fifth : expected;
        EXPECT_LT(Vec3Length(fifth - expected), 1e-4f);
    }
    Object3D still;
    CreateBoxMesh(still, 2, 2, 2);
    EXPECT_FALSE(WarpAlongCurve(still, std::vector<Vec3>{{1, 1, 1}}, 0));
    EXPECT_FALSE(WarpAlongCurve(still, {}, 0));
}
