#include "engine/mesh/measures.h"
#include "engine/mesh/mesh_reduction.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/tests/mesh_fixtures.h"
#include "engine/mesh/transforms.h"
#include "engine/mesh/vertex_helpers.h"
#include "engine/mesh/vertex_keys.h"
#include "engine/runtime/sculpting/border_push.h"
#include "engine/runtime/sculpting/plane_cuts.h"
#include "engine/runtime/sculpting/sculpt_brush.h"
#include "engine/shapes/primitives.h"
#include "engine/shapes/spheres.h"

TEST(PlaneCuts, PiecesAreClosedAndAddUp) {
    Object3D box, torus, sphere;
    CreateBoxMesh(box, 4, 1, 1);
    CreateTorusMesh(torus, 2, 0.5f, 8);
    CreateSphereTriangleMesh(sphere, 2, 12);
    InvertFaceOrientationAndNormals(torus);
    InvertFaceOrientationAndNormals(sphere);
    for (Object3D* whole : {&box, &torus, &sphere}) {
        whole->x = 5;
        whole->rz = 90;
        for (const Vec3& normal : {Vec3{0, 1, 0}, Vec3{0, -1, 0}, Vec3{1, 2, 3}}) {
            SCOPED_TRACE(FormatVec3Plain(normal) + std::to_string(FaceCount(*whole)));
            for (const CutPieces& pieces : {SplitObjectInTwo(*whole, normal),
                                            SplitPlacedObject(*whole, {5, 0.2f, 0}, normal, 1)}) {
                ASSERT_TRUE(pieces[0] && pieces[1]);
                EXPECT_TRUE(IsClosed(*pieces[0]) && IsClosed(*pieces[1]));
                EXPECT_NEAR(EnclosedVolume(*pieces[0]) + EnclosedVolume(*pieces[1]),
                            EnclosedVolume(*whole), 0.01);
            }
        }
    }
}

// The sides of the cylinder share no vertices, and each is cut for itself.
TEST(PlaneCuts, PiecesOfLargeObjectsAreClosed) {
    Object3D cylinder;
    CreateCylinderMesh(cylinder, 30000, 10000, 24);
    InvertFaceOrientationAndNormals(cylinder);
    ASSERT_TRUE(IsClosed(cylinder));
    for (int i = 1; i <= 5; i++) {
        SCOPED_TRACE(i);
        const Vec3 normal = {1, 0.1f * static_cast<float>(i), 0.3f};
        const CutPieces pieces = SplitPlacedObject(cylinder, {700, 500, 300}, normal, 1);
        ASSERT_TRUE(pieces[0] && pieces[1]);
        EXPECT_TRUE(IsClosed(*pieces[0]) && IsClosed(*pieces[1]));
    }
}

// Also where the plane nearly grazes an edge.
TEST(PlaneCuts, PiecesOfSmallAndFineObjectsAreClosed) {
    const struct {
        float size;
        Vec3 normal;
    } cases[] = {{0.01f, {1, 0.05f, 0}}, {1, {1, 0.55f, 0}}};
    for (const auto& [size, normal] : cases) {
        SCOPED_TRACE(size);
        Object3D sphere;
        CreateSphereTriangleMesh(sphere, size, 24);
        InvertFaceOrientationAndNormals(sphere);
        const CutPieces pieces = SplitPlacedObject(sphere, Vec3{0.1f, 0.2f, 0} * size, normal, 1);
        for (const std::unique_ptr<Object3D>& piece : pieces) {
            ASSERT_TRUE(piece);
            ScaleVertexPositions(*piece, 5 / size);
            EXPECT_TRUE(IsClosed(*piece));
        }
    }
}

TEST(PlaneCuts, CutLiesInThePlaneOfTheWorld) {
    Object3D box;
    CreateBoxMesh(box, 4, 1, 1);
    box.x = 5;
    const CutPieces pieces = SplitPlacedObject(box, {5, 0, 0}, {1, 1, 0}, -1);
    EXPECT_NEAR(EnclosedVolume(*pieces[0]), 2, 1e-4);
    EXPECT_NEAR(pieces[0]->x + VertexBounds(*pieces[0]).min.x, 4.5, 1e-4);
    EXPECT_EQ(FaceCount(*pieces[0]), 12);
    EXPECT_EQ(SplitPlacedObject(box, {7.5f, 0, 0}, {1, 0, 0}, 1)[1], nullptr);

    box.rz = 90; // the halves stay where they were
    const CutPieces halves = SplitObjectInTwo(box, {1, 0, 0});
    ExpectNear({halves[0]->x, std::abs(halves[0]->y), halves[0]->z}, {5, 1, 0}, 1e-4f);
}

// The lid of each piece bends and leans with the walls around it.
TEST(PlaneCuts, CutsFollowBonesAndKeys) {
    Object3D box;
    CreateBoxMesh(box, 1, 4, 1);
    VertexKey& leaning = box.keys.emplace_back();
    for (ObjectVertex& vertex : box.vertices) {
        vertex.bones = {1, static_cast<uint16_t>(vertex.y < 0 ? 2 : 3), 0, 0};
        vertex.weights = {0.25f, 0.75f, 0, 0};
        leaning.vertices.push_back({Position(vertex) + Vec3{vertex.y, 0, 0}, vertex.normal});
    }
    for (const auto& piece : SplitPlacedObject(box, {0, 0.5f, 0}, {0.2f, 1, 0}, 1)) {
        ASSERT_TRUE(piece != nullptr && KeyCount(*piece) == 1);
        for (const ObjectVertex& vertex : piece->vertices) {
            float weight = 0;
            for (int i = 0; i < 4; i++) {
                weight += vertex.bones[i] == 1 ? vertex.weights[i] : 0;
            }
            EXPECT_NEAR(weight, 0.25f, 1e-4f);
        }
        EXPECT_TRUE(IsClosed(*piece));
        const double volume = EnclosedVolume(*piece);
        ApplyAnimationKey(*piece, 0);
        EXPECT_TRUE(IsClosed(*piece));
        EXPECT_NEAR(EnclosedVolume(*piece), volume, 1e-3);
    }
}

// They have no inside that a cut could close.
TEST(PlaneCuts, SheetsStayOpen) {
    Object3D hills = MakeGrid(8);
    for (ObjectVertex& vertex : hills.vertices) {
        vertex.y = std::sin(vertex.x);
    }
    ComputeVertexNormals(hills);
    Object3D plate = MakeGrid(8);
    ComputeVertexNormals(plate);
    for (const Object3D* sheet : {&plate, &hills}) {
        const auto [low, high] = VertexBounds(*sheet);
        const CutPieces pieces = SplitPlacedObject(*sheet, (low + high) * 0.5f, {1, 0.3f, 0.2f}, 1);
        ASSERT_TRUE(pieces[0] && pieces[1]);
        for (const std::unique_ptr<Object3D>& piece : pieces) {
            BakeObjectTransform(*piece);
            const auto [pieceLow, pieceHigh] = VertexBounds(*piece);
            EXPECT_GT(std::min({pieceLow.x - low.x, pieceLow.y - low.y, pieceLow.z - low.z}),
                      -0.01f);
            EXPECT_LT(std::max({pieceHigh.x - high.x, pieceHigh.y - high.y, pieceHigh.z - high.z}),
                      0.01f);
        }
    }
}

TEST(MeshReduction, WeldsOnlyWithinGroups) {
    Object3D cube = MakeSplitCube();
    EXPECT_EQ(VertexCount(*WeldVerticesWithinGroups(cube, 1e-5f, 0.001f)), 8);
    cube.faces[0].tag = cube.faces[1].tag = 1;
    EXPECT_EQ(VertexCount(*WeldVerticesWithinGroups(cube, 1e-5f, 0.001f)), 12);
}

TEST(SculptBrush, PushesAndDivides) {
    Object3D grid = MakeGrid(4);
    ComputeVertexNormals(grid);
    const float up = grid.faces[0].normal.y;
    EXPECT_FALSE(ApplySculptBrush(grid, {0, {2, 9, 2}, 2, 0.2f}).hasMoved);
    EXPECT_EQ(ApplySculptBrush(grid, {0, {2, 0, 2}, 2, 0.2f}).divided, nullptr);
    EXPECT_NEAR(grid.vertices[12].y * up, 0.2, 1e-6);
    EXPECT_NEAR(grid.vertices[13].y * up, 0.1, 1e-6);
    const StrokeResult hard = ApplySculptBrush(grid, {0, {2, 0, 2}, 0.5f, 9});
    ASSERT_NE(hard.divided, nullptr);
    EXPECT_GT(FaceCount(*hard.divided), FaceCount(grid));
}

// The sides of a box share no vertices.
TEST(SculptBrush, LeavesSeamsClosed) {
    Object3D box;
    CreateBoxMesh(box, 2, 2, 2);
    std::unique_ptr<Object3D> divided;
    for (int stroke = 0; stroke < 3; stroke++) {
        Object3D& whole = divided != nullptr ? *divided : box;
        StrokeResult result = ApplySculptBrush(whole, {0, Position(whole.vertices[0]), 1.5f, 4});
        EXPECT_TRUE(IsClosed(result.divided != nullptr ? *result.divided : whole));
        divided = result.divided != nullptr ? std::move(result.divided) : std::move(divided);
    }
    EXPECT_NE(divided, nullptr);
}

TEST(BorderPush, MovesCornersAcrossOpenEdges) {
    Object3D grid = MakeGrid(4);
    ComputeVertexNormals(grid);
    PushBorderVertices(grid, 2);
    EXPECT_EQ(grid.vertices[7].y, -2 * grid.faces[0].normal.y);
    EXPECT_EQ(grid.vertices[12].y, 0);
}
