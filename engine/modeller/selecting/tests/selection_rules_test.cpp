#include <gmock/gmock.h>

#include <numeric>

#include "engine/mesh/normals.h"
#include "engine/mesh/object_merge.h"
#include "engine/mesh/tests/mesh_fixtures.h"
#include "engine/mesh/transforms.h"
#include "engine/modeller/selecting/edge_loops.h"
#include "engine/modeller/selecting/face_groups.h"
#include "engine/modeller/selecting/face_rules.h"
#include "engine/modeller/selecting/vertex_rules.h"

using testing::ElementsAre;
using testing::FloatEq;
using testing::IsEmpty;
using Numbers = std::vector<int>;

namespace {

Numbers SelectedFaces(const Object3D& mesh) {
    Numbers selected;
    for (int i = 0; i < FaceCount(mesh); i++) {
        if (mesh.faces[i].mark != 0) {
            selected.push_back(i);
        }
    }
    return selected;
}

Numbers SelectedVertices(const Object3D& mesh) {
    Numbers selected;
    for (int i = 0; i < VertexCount(mesh); i++) {
        if (mesh.vertices[i].keyFlag != 0) {
            selected.push_back(i);
        }
    }
    return selected;
}

// Vertices 0, 2, 4 ... run along x at z = 0, and the others at z = 1.
Object3D MakeStrip(int faceCount) {
    std::vector<Vec3> places;
    std::vector<std::array<int, 3>> faces;
    for (int i = 0; i < faceCount + 2; i++) {
        places.push_back({static_cast<float>(i / 2), 0, static_cast<float>(i % 2)});
    }
    for (int i = 0; i < faceCount; i++) {
        faces.push_back(i % 2 == 0 ? std::array{i, i + 1, i + 2} : std::array{i + 1, i, i + 2});
    }
    Object3D strip = MakeMesh(places, faces);
    ComputeVertexNormals(strip);
    return strip;
}

} // namespace

TEST(FaceRules, DepthGrowsAwayFromTheBase) {
    Object3D strip = MakeStrip(5);
    strip.faces[0].mark = 1;
    const std::vector<float> depths = PrecalculateDepthSelection(strip);
    EXPECT_THAT(depths, ElementsAre(FloatEq(1 / 7.0f), FloatEq(2 / 7.0f), FloatEq(3 / 7.0f),
                                    FloatEq(4 / 7.0f), FloatEq(5 / 7.0f)));
    strip.faces[0].mark = 0;
    strip.faces[2].mark = 1;
    SetTagDepthSelection(strip, depths);
    EXPECT_EQ(SelectedFaces(strip), (Numbers{2, 3, 4}));
}

TEST(FaceRules, SameNormalsStopAtEdges) {
    Object3D cube = MakeSplitCube();
    ComputeVertexNormals(cube);
    cube.faces[0].mark = 1;
    TagSameNormalFaces(cube);
    EXPECT_EQ(SelectedFaces(cube).size(), 2u);
}

TEST(FaceRules, SmallPartsAreThoseOfTheSelection) {
    struct Case {
        Numbers selected, small;
    };
    for (const Case& c : {Case{{}, {12}}, Case{{0}, {0}}, Case{{12}, {12}}}) {
        Object3D cube = MakeSplitCube(), triangle = MakeStrip(1);
        for (ObjectVertex& vertex : triangle.vertices) {
            vertex.x += 50;
        }
        MergeObjectInto(cube, &triangle);
        for (const int face : c.selected) {
            cube.faces[face].mark = 1;
        }
        SelectSmallFaceParts(cube, 1);
        EXPECT_EQ(SelectedFaces(cube), c.small);
    }
}

TEST(FaceRules, MapsEndSelectionsAtSeams) {
    Object3D strip = MakeStrip(6);
    for (ObjectVertex& vertex : strip.vertices) {
        vertex.u = vertex.x;
        vertex.v = vertex.z;
    }
    // The second half gets vertices and a map of its own.
    const int first = VertexCount(strip);
    for (const int vertex : {4, 5}) {
        strip.vertices.push_back(strip.vertices[vertex]);
        strip.vertices.back().u += 7;
    }
    for (int i = 4; i < 6; i++) {
        for (int corner = 0; corner < 3; corner++) {
            int& vertex = Corner(strip.faces[i], corner);
            vertex = vertex == 4 || vertex == 5 ? first + vertex - 4 : vertex;
        }
    }
    strip.faces[0].mark = 1;
    strip.faces[0].tag = 9;
    CloseTagsByMapping(strip);
    EXPECT_EQ(SelectedFaces(strip), (Numbers{0, 1, 2, 3}));
    EXPECT_EQ(strip.faces[0].tag, 9);
}

// Stored lines hold nothing but the cursor: this is the shuffle that they were written for.
TEST(FaceRules, RandomChoiceFollowsTheWholeShuffle) {
    for (const int count : {0, 1, 4, 10, 63, 64, 65, 128, 300, 1000}) {
        SCOPED_TRACE(count);
        constexpr int divisor = 5;
        RandomCursor cursor = {65'000}, other = cursor;
        Numbers pool(count), order;
        std::iota(pool.begin(), pool.end(), 0);
        for (; !pool.empty(); pool.pop_back()) {
            int& drawn = pool[NextTableRandom(cursor) % pool.size()];
            order.push_back(drawn);
            drawn = pool.back();
        }
        for (int p = 0; p < count; p++) {
            for (int q = 0; q < count; q++) {
                if ((NextTableRandom(cursor) & 0xFF) > 128) {
                    std::swap(order[p], order[q]);
                }
            }
        }
        std::vector<char> expected(count);
        for (int i = 0; i < count / divisor; i++) {
            expected[order[i]] = 1;
        }
        EXPECT_EQ(ChooseAtRandom(count, divisor, other), expected);
        EXPECT_EQ(other.position, cursor.position);
    }
}

TEST(FaceRules, LengthsAndStretch) {
    Object3D strip = MakeStrip(4);
    SelectFacesUnderLength(strip, 1);
    EXPECT_THAT(SelectedFaces(strip), IsEmpty());
    SelectFacesUnderLength(strip, 1.5f); // the diagonals are 1.41 long
    EXPECT_EQ(SelectedFaces(strip).size(), 4u);
    for (ObjectVertex& vertex : strip.vertices) {
        vertex.u = vertex.x;
        vertex.v = vertex.z;
    }
    SelectFacesUnderLength(strip, 0);
    SelectStretchedFaces(strip);
    EXPECT_THAT(SelectedFaces(strip), IsEmpty());
    strip.vertices[5].u = 6;
    SelectStretchedFaces(strip);
    EXPECT_EQ(SelectedFaces(strip), (Numbers{3}));
}

// A strip that runs out of a cube, whose faces look outward or inward.
TEST(VolumeSelections, TellInsideFromOutside) {
    for (const float side : {1.0f, -1.0f}) {
        SCOPED_TRACE(side);
        Object3D cube = MakeSplitCube(); // from -1 to 1, or from 0 to 1
        ComputeVertexNormals(cube);
        const ObjectFace& face = cube.faces[0];
        Vec3 middle;
        for (const ObjectVertex& vertex : cube.vertices) {
            middle += Position(vertex) * (1.0f / static_cast<float>(VertexCount(cube)));
        }
        if (Vec3Dot(face.normal, Position(cube.vertices[face.n0]) - middle) * side < 0) {
            InvertFaceOrientationAndNormals(cube);
        }
        Object3D strip = MakeStrip(10);
        for (ObjectVertex& vertex : strip.vertices) {
            SetPosition(vertex, middle + Vec3{vertex.x * 0.3f, 0.01f, vertex.z * 0.1f});
        }
        const std::unique_ptr<Object3D> vertices = DuplicateObject3D(strip);
        TagFacesInsideVolume(strip, cube, side, false);
        const Numbers inside = SelectedFaces(strip);
        SelectVerticesInsideVolume(*vertices, cube, side, false);
        const Numbers insideVertices = SelectedVertices(*vertices);
        ASSERT_FALSE(inside.empty());
        EXPECT_EQ(inside.front(), 0);
        EXPECT_EQ(inside.size() + 2, insideVertices.size());
        TagFacesInsideVolume(strip, cube, side, true);
        const Numbers both = SelectedFaces(strip);
        EXPECT_EQ(both.back(), 9);
        EXPECT_EQ(both.size(), 8u); // the two that cross the cube's side are neither
    }
}

TEST(VertexRules, FindMirrorImages) {
    constexpr int side = 20; // more than the sorts of meshes leave alone, and longest along x
    Object3D grid = MakeGrid(side);
    for (ObjectVertex& vertex : grid.vertices) {
        vertex.x = 3 * (vertex.x - grid.vertices.back().x / 2);
    }
    const float edge = std::abs(grid.vertices.back().x);
    for (ObjectVertex& vertex : grid.vertices) {
        vertex.x = vertex.x / edge;
    }
    size_t left = 0;
    for (ObjectVertex& vertex : grid.vertices) {
        vertex.keyFlag = vertex.x < -0.001f ? 1 : 0;
        left += vertex.keyFlag;
    }
    SelectSymmetricVertices(grid, 0);
    const Numbers images = SelectedVertices(grid);
    EXPECT_EQ(images.size(), left);
    for (const int image : images) {
        EXPECT_GT(grid.vertices[image].x, 0.001f);
    }
}

TEST(VertexRules, FollowFacesAndBorders) {
    struct Case {
        const char* name;
        void (*select)(Object3D&);
        Numbers selected;
    };
    // Vertex 0 is the strip's first corner; the next ones are 1 and 2.
    for (const Case& c : {
             Case{"just close", SelectJustCloseVertices, {0, 1, 2}},
             Case{"only close", SelectOnlyCloseVertices, {1, 2}},
             Case{"unclosed", [](Object3D& mesh) { SelectUnclosed(mesh); }, {0, 1, 2, 3, 4, 5}},
             Case{"of faces", [](Object3D& mesh) { SelectUnclosed(mesh, {true}); }, {0, 1, 2}},
             Case{"ends of borders", KeepOnlyBorderEdgeVertices, {}},
             Case{"map", [](Object3D& mesh) { SelectVerticesByMapV(mesh, true, false); }, {0, 5}},
         }) {
        SCOPED_TRACE(c.name);
        Object3D strip = MakeStrip(4);
        strip.vertices[0].keyFlag = 1;
        strip.vertices[5].v = 0.96f;
        strip.faces[0].mark = 1;
        c.select(strip);
        EXPECT_EQ(SelectedVertices(strip), c.selected);
    }
    Object3D cube = MakeSplitCube();
    SelectUnclosed(cube);
    EXPECT_THAT(SelectedVertices(cube), IsEmpty());
}

TEST(VertexRules, BordersHaveNoGapsWhereSeamsMeetThem) {
    // Half a disc. The face in its middle has a vertex of its own at the centre.
    Object3D disc = MakeMesh({{0, 0, 0}, {-2, 0, 0}, {-1, 0, 2}, {1, 0, 2}, {2, 0, 0}, {0, 0, 0}},
                             {{0, 1, 2}, {5, 2, 3}, {0, 3, 4}});
    SelectUnclosed(disc);
    EXPECT_EQ(SelectedVertices(disc), (Numbers{0, 1, 2, 3, 4, 5}));
    KeepOnlyBorderEdgeVertices(disc);
    EXPECT_EQ(SelectedVertices(disc), (Numbers{0, 1, 2, 3, 4, 5}));
}

// Two layers of a sheet, 0.01 apart.
TEST(VertexRules, FindOppositeSkins) {
    Object3D sheet = MakeStrip(4);
    for (const ObjectVertex& vertex : std::vector(sheet.vertices)) {
        ObjectVertex& other = sheet.vertices.emplace_back(vertex);
        other.y += 0.01f;
        other.normal = -vertex.normal;
    }
    SelectSameFromSelected(sheet, 0.005f, false);
    EXPECT_THAT(SelectedVertices(sheet), IsEmpty());
    SelectSameFromSelected(sheet, 0.02f, false);
    EXPECT_EQ(std::ssize(SelectedVertices(sheet)), VertexCount(sheet));
    SelectSameFromSelected(sheet, 0.02f, true);
    EXPECT_THAT(SelectedVertices(sheet), IsEmpty());
}

// A tube of 12 sides and 4 rings, whose seam has vertices of its own.
TEST(EdgeLoops, RunAroundATubeAndNotAlongIt) {
    constexpr int sides = 12, rings = 4;
    std::vector<Vec3> places;
    std::vector<std::array<int, 3>> faces;
    for (int ring = 0; ring < rings; ring++) {
        for (int side = 0; side <= sides; side++) {
            const float angle = static_cast<float>(side % sides) * 360 / sides * degreesToRadians;
            places.push_back({std::cos(angle), static_cast<float>(ring), std::sin(angle)});
        }
    }
    for (int ring = 0; ring + 1 < rings; ring++) {
        for (int side = 0; side < sides; side++) {
            const int a = ring * (sides + 1) + side, b = a + sides + 1;
            faces.push_back({a, a + 1, b});
            faces.push_back({b, a + 1, b + 1});
        }
    }
    Object3D tube = MakeMesh(places, faces);
    ComputeSmoothVertexNormals(tube);
    TransformObjectVertices(tube);
    const int vertex = sides + 1 + 3;
    EXPECT_FALSE(SelectEdgeLoop(tube, vertex, LoopPlane::Upright));
    EXPECT_THAT(SelectedVertices(tube), IsEmpty());
    ASSERT_TRUE(SelectEdgeLoop(tube, vertex, LoopPlane::Level));
    const Numbers loop = SelectedVertices(tube);
    EXPECT_EQ(loop.size(), sides + 1u);
    EXPECT_EQ(loop.front(), sides + 1);

    // A flat end, whose edges start at the rim, too.
    const int middle = static_cast<int>(places.size());
    places.push_back({0, 0, 0});
    for (int side = 0; side < sides; side++) {
        faces.insert(faces.begin(), {middle, side + 1, side});
    }
    for (const float lean : {0.0f, 0.1f, 0.6f}) { // of the whole cup, towards its side
        SCOPED_TRACE(lean);
        std::vector<Vec3> leaning = places;
        for (Vec3& place : leaning) {
            place = {place.x * std::cos(lean) - place.y * std::sin(lean),
                     place.x * std::sin(lean) + place.y * std::cos(lean), place.z};
        }
        Object3D cup = MakeMesh(leaning, faces);
        ComputeSmoothVertexNormals(cup);
        TransformObjectVertices(cup);
        ASSERT_TRUE(SelectEdgeLoop(cup, 3, LoopPlane::Level));
        EXPECT_EQ(SelectedVertices(cup).size(), sides + 1u);
        EXPECT_EQ(cup.vertices[middle].keyFlag, 0);
    }
}
