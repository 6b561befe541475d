#include "engine/mesh/subdivision.h"

#include <gtest/gtest.h>

#include <cmath>
#include <functional>

#include "engine/mesh/measures.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/tests/mesh_fixtures.h"
#include "engine/shapes/primitives.h"

namespace {

using Operation = std::function<std::unique_ptr<Object3D>(const Object3D&)>;

Operation LongerThan(float length) {
    return [length](const Object3D& object) { return TesselateLongEdges(object, length); };
}

// A triangle with these lengths of its edges 0, 1 and 2, whose corners are mapped by their places.
Object3D MakeTriangle(float e0, float e1, float e2) {
    const float x = (e0 * e0 + e2 * e2 - e1 * e1) / (2 * e0);
    Object3D object =
        MakeMesh({{0, 0, 0}, {e0, 0, 0}, {x, std::sqrt(e2 * e2 - x * x), 0}}, {{0, 1, 2}});
    for (int corner = 0; corner < 3; corner++) {
        object.faces[0].map[corner] = {object.vertices[corner].x, object.vertices[corner].y};
    }
    return object;
}

// The area of the faces on the map; those that are turned round count against it.
float MapArea(const Object3D& object) {
    float area = 0;
    for (const ObjectFace& face : object.faces) {
        const Vec2 a = face.map[1] - face.map[0], b = face.map[2] - face.map[0];
        area += (a.x * b.y - a.y * b.x) / 2;
    }
    return area;
}

} // namespace

// With shared corners and with seams along all edges.
TEST(Subdivision, BoxStaysClosed) {
    struct Case {
        const char* name;
        Operation operation;
        bool grows;
    };
    const Case cases[] = {
        {"all", Tesselate, false},
        {"round", [](const Object3D& box) { return TesselateRound(box, -0.1f); }, true},
        {"patch", [](const Object3D& box) { return RtPatchObjectDefault(box, -1); }, true},
        {"long edges", LongerThan(5.9f), false},
    };
    for (const auto create : {CreateBoxMesh, CreateBoxMeshShared}) {
        for (const Case& c : cases) {
            SCOPED_TRACE(c.name);
            Object3D box;
            create(box, 6, 6, 6);
            box.faces[3].tag = 1; // left behind by something else
            const auto result = c.operation(box);
            EXPECT_EQ(FaceCount(*result), 48);
            EXPECT_TRUE(IsClosed(*result));
            if (c.grows) {
                EXPECT_GT(EnclosedVolume(*result), 240);
            } else {
                EXPECT_NEAR(EnclosedVolume(*result), 216, 1e-3);
            }
        }
    }
}

// Midpoints on the outline of the selected faces stay on the edges of the others.
TEST(Subdivision, SelectedFacesDontTear) {
    struct Case {
        const char* name;
        Operation operation;
        int tagged; // faces of the result
    };
    const Case cases[] = {
        {"flat", [](const Object3D& box) { return TesselateSelected(box, 3); }, 16},
        {"round", [](const Object3D& box) { return TesselateRoundSelected(box, -0.2f); }, 0},
        {"patch", [](const Object3D& box) { return RtPatchObject(box, 3, -1); }, 0},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        Object3D box;
        CreateBoxMeshShared(box, 6, 6, 6);
        for (ObjectFace& face : box.faces) {
            face.tag = face.normal.y > 0.9f || face.normal.x > 0.9f ? 3 : 0;
        }
        const auto result = c.operation(box);
        EXPECT_EQ(FaceCount(*result), 8 + 4 * 4);
        const auto isTagged = [](const ObjectFace& face) { return face.tag == 3; };
        EXPECT_EQ(std::count_if(result->faces.begin(), result->faces.end(), isTagged), c.tagged);

        Vec3 sum; // of the faces' areas along their normals: zero for a surface without gaps
        for (const ObjectFace& face : result->faces) {
            const auto [p0, p1, p2] = FaceCorners(*result, face);
            sum += Cross(p2 - p0, p1 - p0);
        }
        ExpectNear(sum, {0, 0, 0}, 1e-4f);
        EXPECT_EQ(EnclosedVolume(*result) > 217, c.tagged == 0);
    }
}

TEST(Subdivision, MidpointsComeInTheOrderOfFaces) {
    Object3D grid = MakeGrid(1); // faces 0 1 2 and 1 3 2
    grid.vertices[1].keyFlag = grid.vertices[2].keyFlag = 1;
    const auto result = Tesselate(grid);
    const std::vector<Vec3> midpoints = {
        {0.5f, 0, 0}, {0.5f, 0, 0.5f}, {0, 0, 0.5f}, {1, 0, 0.5f}, {0.5f, 0, 1}};
    ASSERT_EQ(VertexCount(*result), 4 + 5);
    for (int i = 0; i < 5; i++) {
        EXPECT_EQ(Position(result->vertices[4 + i]), midpoints[i]);
        EXPECT_EQ(result->vertices[4 + i].keyFlag, i == 1 ? 1 : 0);
    }
}

// Large enough for several threads.
TEST(Subdivision, LargeGrid) {
    constexpr int n = 200;
    const auto result = Tesselate(MakeGrid(n));
    EXPECT_EQ(VertexCount(*result), (2 * n + 1) * (2 * n + 1));
    ASSERT_EQ(FaceCount(*result), 8 * n * n);
    for (const ObjectFace& face : result->faces) {
        const auto [p0, p1, p2] = FaceCorners(*result, face);
        ASSERT_EQ(std::fabs(Cross(p2 - p0, p1 - p0).y), 0.25f);
    }
}

// Midpoints of a key lie between its own vertices, and move out like those of the object.
TEST(Subdivision, VertexKeys) {
    Object3D box;
    CreateBoxMeshShared(box, 6, 6, 6);
    VertexKey& key = box.keys.emplace_back();
    key.name = "moved";
    for (const ObjectVertex& vertex : box.vertices) {
        key.vertices.push_back({Position(vertex) + Vec3{10, 0, 0}, vertex.normal});
    }
    const Operation operations[] = {
        Tesselate, LongerThan(1),
        [](const Object3D& object) { return TesselateRound(object, -0.1f); },
        [](const Object3D& object) { return RtPatchObjectDefault(object, -1); }};
    for (const Operation& operation : operations) {
        const auto result = operation(box);
        ASSERT_EQ(KeyCount(*result), 1);
        EXPECT_EQ(result->keys[0].name, "moved");
        ASSERT_EQ(result->keys[0].vertices.size(), result->vertices.size());
        for (int i = 0; i < VertexCount(*result); i++) {
            ExpectNear(result->keys[0].vertices[i].position,
                       Position(result->vertices[i]) + Vec3{10, 0, 0});
        }
    }
}

// With seams at its edges, where each side has vertices of its own, and without.
TEST(Subdivision, RoundBulgesAllSidesOfACubeAlike) {
    for (const auto create : {CreateBoxMesh, CreateBoxMeshShared}) {
        Object3D cube;
        create(cube, 2, 2, 2);
        for (ObjectFace& face : cube.faces) {
            face.tag = 1;
        }
        for (const auto& rounded : {BulgeEvenly(cube, -0.1f, false), BulgeEvenly(cube, -0.1f, true),
                                    PatchAlongCurve(cube, -1)}) {
            const ObjectBounds bounds = VertexBounds(*rounded);
            EXPECT_GT(bounds.max.x, 1.1f);
            ExpectNear(bounds.max, Vec3{1, 1, 1} * bounds.max.x, 1e-5f);
            ExpectNear(bounds.min, Vec3{-1, -1, -1} * bounds.max.x, 1e-5f);
        }
    }
}

TEST(Subdivision, LongEdges) {
    struct Case {
        float edges[3];
        int faces, midpoints;
        int wholeEdge; // -1: none
    };
    for (const Case& c : {Case{{1, 1, 1}, 1, 0, -1},
                          {{2, 2, 2}, 4, 3, -1},
                          {{1, 1.5f, 1.5f}, 4, 3, -1},
                          {{0.9f, 1.5f, 1.5f}, 3, 2, 0},
                          {{1.5f, 0.9f, 1.5f}, 3, 2, 1},
                          {{1.5f, 1.5f, 0.9f}, 3, 2, 2},
                          {{0.9f, 0.9f, 1.5f}, 3, 3, 1}}) {
        const Object3D object = MakeTriangle(c.edges[0], c.edges[1], c.edges[2]);
        const auto result = TesselateLongEdges(object, 1);
        EXPECT_EQ(FaceCount(*result), c.faces);
        EXPECT_EQ(VertexCount(*result), 3 + c.midpoints);
        EXPECT_NEAR(MapArea(*result), MapArea(object), 1e-5f);
        int wholeEdge = -1;
        for (const ObjectFace& face : result->faces) {
            for (int corner = 0; corner < 3; corner++) {
                const ObjectVertex& vertex = result->vertices[Corner(face, corner)];
                EXPECT_EQ(face.map[corner], (Vec2{vertex.x, vertex.y}));
                const int from = Corner(face, corner), to = Corner(face, (corner + 1) % 3);
                wholeEdge = c.faces > 1 && from < 3 && to < 3 ? from : wholeEdge;
            }
        }
        EXPECT_EQ(wholeEdge, c.wholeEdge);
        EXPECT_EQ(FaceCount(*TesselateLongEdgesTagged(object, 7, 1)), 1);
    }
}

TEST(Subdivision, TaggedVertices) {
    for (const auto& [tagged, faces] : {std::pair(0, 1), {1, 1}, {2, 2}, {3, 4}}) {
        for (int first = 0; first < 3; first++) {
            Object3D object = MakeTriangle(2, 2, 2);
            for (int i = 0; i < tagged; i++) {
                object.vertices[(first + i) % 3].tag = 5;
            }
            object.faces[0].mark = 1;
            const auto result = TesselateTaggedVertices(object);
            EXPECT_EQ(FaceCount(*result), faces);
            EXPECT_NEAR(MapArea(*result), MapArea(object), 1e-5f);
            EXPECT_EQ(result->faces.back().mark, 1);
        }
    }
}

// Weights may be a colour. They and the bones must not mix.
TEST(Subdivision, WeightsBetweenTwoVertices) {
    Object3D object = MakeTriangle(2, 2, 2);
    SetVertexColour(object.vertices[0], {1, 0, 0, 1});
    SetVertexColour(object.vertices[1], {0, 0, 1, 1});
    EXPECT_EQ(VertexColour(TesselateLongEdges(object, 1)->vertices[3]), (Vec4{0.5f, 0, 0.5f, 1}));

    // Seams stay closed when bones move them: it doesn't matter which end comes first.
    object.vertices[0].bones = {4, 9, 0, 0};
    object.vertices[0].weights = {0.75f, 0.25f, 0, 0};
    object.vertices[1].bones = {6, 4, 0, 0};
    object.vertices[1].weights = {0.75f, 0.25f, 0, 0};
    for (int turn = 0; turn < 2; turn++) {
        for (const auto& divided : {Tesselate(object), TesselateLongEdges(object, 1)}) {
            const ObjectVertex midpoint = divided->vertices[3];
            EXPECT_EQ(midpoint.bones, (std::array<uint16_t, 4>{4, 6, 9, 0}));
            EXPECT_EQ(midpoint.weights, (std::array<float, 4>{0.5f, 0.375f, 0.125f, 0}));
        }
        std::swap(object.vertices[0], object.vertices[1]);
    }
}

TEST(Subdivision, PatchesMakeACubeABall) {
    Object3D cube;
    CreateBoxMesh(cube, 2, 2, 2);
    const float radius = ObjectRadius(cube);
    for (int i = 0; i < 3; i++) {
        cube = std::move(*PatchAlongCurve(cube, -1));
    }
    for (const ObjectVertex& vertex : cube.vertices) {
        EXPECT_NEAR(Vec3Length(Position(vertex)), radius, 0.1f * radius);
        EXPECT_GT(Vec3Dot(vertex.normal, Position(vertex)), 0.9f * radius) << "a seam shows";
    }
}

TEST(Subdivision, SmallPatchesDontBurst) {
    constexpr float size = 0.02f;
    Object3D box;
    CreateBoxMeshShared(box, size, size, size);
    const auto patched = RtPatchObjectDefault(box, -1);
    EXPECT_GT(EnclosedVolume(*patched), EnclosedVolume(box));
    EXPECT_LT(ObjectRadius(*patched), 2 * ObjectRadius(box));
}

TEST(Subdivision, WithoutFacesOrSize) {
    const Operation operations[] = {
        Tesselate, LongerThan(1),
        [](const Object3D& object) { return TesselateRound(object, -0.1f); },
        [](const Object3D& object) { return RtPatchObjectDefault(object, -1); }};
    for (const Operation& operation : operations) {
        EXPECT_EQ(VertexCount(*operation(MakeMesh({{1, 2, 3}}, {}))), 1);
        const auto point = operation(MakeMesh({{0, 0, 0}, {0, 0, 0}, {0, 0, 0}}, {{0, 1, 2}}));
        EXPECT_EQ(Position(point->vertices.back()), Vec3());
    }
}
