#include "engine/mesh/face_tags.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <functional>

#include "engine/mesh/normals.h"
#include "engine/mesh/tests/mesh_fixtures.h"

namespace {

// Faces that a flood with the value 1 reached.
int CountReached(const Object3D& object) {
    return static_cast<int>(
        std::count_if(object.faces.begin(), object.faces.end(),
                      [](const ObjectFace& face) { return face.tag == 1 || face.mark == 1; }));
}

// A round band around the y axis whose faces turn by an equal angle each.
Object3D MakeTube(int sides) {
    Object3D object;
    AllocateVerticesAndFaces(object, 2 * sides, 2 * sides);
    for (int i = 0; i < sides; i++) {
        const float angle = 6.2831853f * static_cast<float>(i) / static_cast<float>(sides);
        SetPosition(object.vertices[2 * i], {std::cos(angle), 0, std::sin(angle)});
        SetPosition(object.vertices[2 * i + 1], {std::cos(angle), 1, std::sin(angle)});
        const int a = 2 * i, b = 2 * ((i + 1) % sides);
        SetFaceIndices(object.faces[2 * i], a, b, a + 1);
        SetFaceIndices(object.faces[2 * i + 1], b, b + 1, a + 1);
    }
    ComputeVertexNormals(object);
    BuildFaceNeighboursAndNormalLengths(object);
    return object;
}

} // namespace

TEST(FaceFloods, ReachTheirRegion) {
    struct Case {
        const char* name;
        std::function<void(Object3D&)> flood;
        int inCube, inTube; // faces reached from face 2
    };
    const std::vector<Case> cases = {
        {"connected", [](Object3D& o) { TagFacesRecursive(o, 2, 2, 1); }, 12, 40},
        {"coplanar by slots", [](Object3D& o) { TagCoplanarFaces(o, 2, 2, 1); }, 2, 2},
        {"smooth", [](Object3D& o) { FloodTagSmooth(o, 2, 2, 1); }, 2, 40},
        {"map", [](Object3D& o) { FloodTagMapConnected(o, 2, 2, 1); }, 12, 40},
        {"coplanar", [](Object3D& o) { FloodTagCoplanar(o, 2, 2, 1); }, 2, 2},
        {"strict", [](Object3D& o) { FloodTagCoplanarStrict(o, 2, 2, 1); }, 2, 2},
        {"material", [](Object3D& o) { FloodTagCoplanarSameMaterial(o, 2, 2, 1); }, 2, 2},
        {"flat map", [](Object3D& o) { FloodTagPlanarMapContinuous(o, 2, 2, 1); }, 2, 2},
        {"plane", [](Object3D& o) { TagFacesInPlane(o, 2, 1); }, 2, 2},
        {"marks", [](Object3D& o) { FloodMarkCoplanar(o, 2, 2, 1); }, 2, 2},
        {"nothing to write", [](Object3D& o) { TagFacesRecursive(o, 2, 2, 0); }, 0, 0},
    };
    for (const Case& c : cases) {
        Object3D cube = MakeSplitCube();
        ComputeVertexNormals(cube);
        BuildFaceNeighboursWelded(cube);
        Object3D tube = MakeTube(20);
        c.flood(cube);
        c.flood(tube);
        EXPECT_EQ(CountReached(cube), c.inCube) << c.name;
        EXPECT_EQ(CountReached(tube), c.inTube) << c.name;
    }
}

TEST(FaceFloods, MarkCoplanarRegionOfTag) {
    Object3D grid = MakeGrid(4);
    for (int i = 0; i < 16; i++) {
        grid.faces[i].tag = 3;
    }
    ComputeVertexNormals(grid);
    BuildFaceNeighboursAndNormalLengths(grid);
    FaceRange reached = {5, 5};
    FloodMarkCoplanarRegion(grid, 5, 5, 1, 3, reached);
    EXPECT_EQ(CountReached(grid), 16);
    EXPECT_EQ(reached.low, 0);
    EXPECT_EQ(reached.high, 15);
}

// Two floors of a step that meet in a face without area.
TEST(FaceFloods, DegenerateFacesJoin) {
    struct Case {
        void (*flood)(Object3D&, int, int, int, const FoundNeighbours*);
        int reached;
    };
    for (const Case& c : {Case{FloodTagCoplanar, 3}, {FloodTagCoplanarSameMaterial, 1}}) {
        Object3D object = MakeMesh({{0, 0, 0}, {2, 0, 0}, {1, 0, 0}, {1, 0, 1}, {1, 0, -1}},
                                   {{0, 1, 3}, {1, 0, 2}, {0, 4, 2}});
        ComputeVertexNormals(object);
        c.flood(object, 0, 0, 1, nullptr);
        EXPECT_EQ(CountReached(object), c.reached);
    }
}

// What a smooth flood reaches depends on the way that it takes.
TEST(FaceFloods, TakeEdgesInOrder) {
    const std::array<Vec3, 4> normals = {Vec3{1, 0, 0}, {0.8f, 0.6f, 0}, {0.28f, 0.96f, 0}, {}};
    for (unsigned seed = 1; seed < 20; seed++) {
        Object3D object = MakeRandomMesh(20, 40, 3, seed);
        for (int i = 0; i < FaceCount(object); i++) {
            object.faces[i].normal = normals[i * 7 % 11 % 4];
        }
        BuildFaceNeighbours(object);
        std::vector<int> expected(object.faces.size());
        const std::function<void(int, int)> visit = [&](int face, int from) {
            const Vec3& normal = object.faces[face].normal;
            if (expected[face] == 0 && (Vec3Dot(normal, object.faces[from].normal) > 0.75f ||
                                        Vec3LengthSquared(normal) < 0.01f)) {
                expected[face] = 1;
                for (const int neighbour : object.faces[face].neighbour) {
                    if (neighbour >= 0) {
                        visit(neighbour, face);
                    }
                }
            }
        };
        visit(0, 0);
        FloodTagSmooth(object, 0, 0, 1);
        for (int i = 0; i < FaceCount(object); i++) {
            EXPECT_EQ(object.faces[i].tag, expected[i]);
        }
    }
}

// Faces with other tags stay and let nothing through.
TEST(TagRings, AreNumberedFromTheSeeds) {
    Object3D strip;
    AllocateVerticesAndFaces(strip, 9, 7);
    for (int i = 0; i < 7; i++) {
        SetFaceIndices(strip.faces[i], i, i + 1, i + 2);
    }
    BuildFaceNeighbours(strip);
    strip.faces[1].tag = 1;
    strip.faces[5].tag = -3;
    EXPECT_EQ(PropagateTagRings(strip), 5);
    const std::array<int, 7> expected = {2, 1, 2, 3, 4, -3, 0};
    for (int i = 0; i < 7; i++) {
        EXPECT_EQ(strip.faces[i].tag, expected[i]) << i;
    }
    EXPECT_EQ(PropagateTagRings(strip), 2);
}

TEST(ConnectedParts, AreNumbered) {
    Object3D cube = MakeSplitCube();
    EXPECT_EQ(TagConnectedParts(cube), 7);
    EXPECT_EQ(cube.faces[11].tag, 6);
    EXPECT_EQ(TagConnectedPartsWelded(cube), 2);

    cube.faces[3].mark = cube.faces[4].mark = 1; // on two sides
    EXPECT_EQ(TagConnectedParts(cube), 3);
    EXPECT_EQ(cube.faces[2].tag, 0);
    EXPECT_EQ(cube.faces[3].tag, 1);
    EXPECT_EQ(cube.faces[4].tag, 2);

    Object3D large = MakeGrid(300); // deeper than any call stack
    EXPECT_EQ(TagConnectedParts(large), 2);
}

TEST(PlanarMapRegions, SplitWhereTheMapBreaks) {
    struct Case {
        float stretch; // of the map on the right half
        int regions, vertices;
    };
    for (const Case& c : {Case{1, 1, 25}, {2, 2, 30}}) {
        Object3D grid = MakeGrid(4);
        for (ObjectVertex& vertex : grid.vertices) {
            vertex.u = vertex.u <= 0.5f ? vertex.u : 0.5f + (vertex.u - 0.5f) * c.stretch;
        }
        VertexKey& key = grid.keys.emplace_back();
        key.vertices.resize(grid.vertices.size());
        ComputeVertexNormals(grid);
        const auto regions = SplitPlanarMapRegions(grid);
        EXPECT_EQ(regions->faces.back().tag, c.regions);
        EXPECT_EQ(FaceCount(*regions), 32);
        EXPECT_EQ(VertexCount(*regions), c.vertices);
        EXPECT_EQ(regions->keys[0].vertices.size(), regions->vertices.size());
        EXPECT_EQ(TagConnectedParts(*regions), c.regions + 1);
    }
}

TEST(ResetFaceMarks, KeepsReferenceValues) {
    Object3D object = MakeMesh({{}}, std::vector<std::array<int, 3>>(4));
    for (int i = 0; i < 4; i++) {
        object.faces[i].ref = static_cast<uint8_t>(i);
        object.faces[i].tag = object.faces[i].mark = 5;
    }
    ResetFaceMarks(object);
    for (int i = 0; i < 4; i++) {
        EXPECT_EQ(object.faces[i].ref, i < 3 ? i : 0);
        EXPECT_EQ(object.faces[i].tag + object.faces[i].mark, 0);
    }
}

TEST(FaceNumbers, CountRegionsAndPlanes) {
    struct Case {
        const char* name;
        Object3D object;
        int nextRegion, nextPlane;
    };
    std::array<Case, 3> cases = {
        Case{"nothing", {}, 1, 1},
        Case{"cube", MakeSplitCube(), 7, 7},
        Case{"islands in one plane",
             MakeMesh({{0, 0, 0}, {1, 0, 0}, {0, 0, 1}, {5, 0, 0}, {6, 0, 0}, {5, 0, 1}},
                      {{0, 1, 2}, {3, 4, 5}}),
             3, 2},
    };
    for (Case& c : cases) {
        ComputeVertexNormals(c.object);
        EXPECT_EQ(TagObjectFaces(c.object, tagFacesCoplanar), c.nextRegion) << c.name;
        EXPECT_EQ(TagObjectFaces(c.object, tagFacesByPlane), c.nextPlane) << c.name;
    }
}

// The quick numbering of planes gives what single searches give, degenerate faces included.
TEST(FaceNumbers, PlanesAreThoseOfSingleSearches) {
    Object3D object = MakeRandomMesh(60, 400, 4, 7);
    ComputeVertexNormals(object);
    Object3D expected;
    DuplicateObjectInto(object, expected);
    int next = 1;
    for (int i = 0; i < FaceCount(expected); i++) {
        if (expected.faces[i].tag == 0) {
            TagFacesInPlane(expected, i, next++);
        }
    }
    EXPECT_EQ(TagObjectFaces(object, tagFacesByPlane), next);
    for (int i = 0; i < FaceCount(expected); i++) {
        EXPECT_EQ(object.faces[i].tag, expected.faces[i].tag) << i;
    }
}

TEST(FaceNumbers, ValuesGoWhereTheModeSays) {
    Object3D grid = MakeGrid(1);
    const int value = 0x812345;
    EXPECT_EQ(TagObjectFaces(grid, tagFaces | tagFaceRefs | value), 0);
    EXPECT_EQ(grid.faces[1].tag, value);
    EXPECT_EQ(grid.faces[1].ref, 0x45);
    EXPECT_EQ(grid.faces[1].mark, 0);
    TagObjectFaces(grid, tagFaceMarks | tagVertices | value);
    EXPECT_EQ(grid.faces[1].mark, 0x2345);
    EXPECT_EQ(grid.vertices[3].tag, value);
}
