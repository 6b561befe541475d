#include "engine/modeller/modelling/mesh_cleaning.h"

#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/tests/mesh_fixtures.h"
#include "engine/modeller/modelling/part_copies.h"
#include "engine/modeller/modelling/reducing.h"

namespace {

Object3D Mesh(const std::vector<Vec3>& positions, const std::vector<std::array<int, 3>>& faces) {
    Object3D object = MakeMesh(positions, faces);
    ComputeVertexNormals(object);
    return object;
}

int CountFaces(const std::unique_ptr<Object3D>& object) {
    return object != nullptr ? FaceCount(*object) : 0;
}

bool Rebuild(Object3D& object) {
    RebuildAddedObjectMesh(object);
    return true;
}

const std::vector<Vec3> corners = {{0, 0, 0},     {1, 0, 0}, {0, 0, 1},
                                   {1, -1, 0.5f}, {2, 1, 1}, {0.3f, 0, 0.4f}};

} // namespace

TEST(MeshCleaning, FacesThatRepeatAnEdgeGo) {
    struct Case {
        const char* name;
        std::vector<std::array<int, 3>> faces;
        int kept;
    };
    for (const Case& c :
         {Case{"turned", {{0, 1, 2}, {1, 2, 0}}, 1}, Case{"two sides", {{0, 1, 2}, {0, 2, 1}}, 2},
          Case{"same edge", {{0, 1, 2}, {0, 1, 5}}, 1},
          Case{"neighbours", {{0, 1, 2}, {1, 0, 3}}, 2},
          Case{"one that left takes none along", {{0, 1, 2}, {0, 1, 3}, {1, 3, 4}}, 2}}) {
        SCOPED_TRACE(c.name);
        EXPECT_EQ(CountFaces(CleanBuggyFaces(Mesh(corners, c.faces))), c.kept);
    }
}

TEST(MeshCleaning, FoldedFacesGoAndSharpOnesStay) {
    const Object3D pyramid = Mesh({{0, 0, 0}, {1, 0, 0}, {0, 0, 1}, {0.3f, 9, 0.3f}},
                                  {{0, 1, 2}, {0, 3, 1}, {1, 3, 2}, {2, 3, 0}});
    const Object3D folded =
        Mesh({{0, 0, 0}, {1, 0, 0}, {0, 0, 1}, {0.4f, 0, 0.9f}, {5, 0, 0}, {6, 0, 0}, {5, 1, 1}},
             {{0, 1, 2}, {1, 0, 3}, {4, 5, 6}});
    // The back of the leaf has its own part of the picture, and is divided along the other
    // diagonal.
    Object3D leaf = Mesh({{0, 0, 0},
                          {1, 0, 0},
                          {1, 0, 1},
                          {0, 0, 1},
                          {1, 0, 0},
                          {0, 0, 0},
                          {0, 0, 1},
                          {1, 0, 1},
                          {5, 0, 0},
                          {6, 0, 0},
                          {5, 1, 1}},
                         {{0, 1, 2}, {0, 2, 3}, {4, 5, 6}, {4, 6, 7}, {8, 9, 10}});
    for (int i = 4; i < 8; i++) {
        leaf.vertices[i].u = 1;
    }
    for (const bool thorough : {false, true}) {
        EXPECT_EQ(CountFaces(RemoveBadFaces(pyramid, thorough)), 4);
        EXPECT_EQ(CountFaces(RemoveBadFaces(leaf, thorough)), 5);
        EXPECT_EQ(CountFaces(RemoveBadFaces(folded, thorough)), 1);
        EXPECT_EQ(RemoveBadFaces(Mesh({{0, 0, 0}, {0, 0, 0}, {0, 0, 0}}, {{0, 1, 2}}), thorough),
                  nullptr);
    }
}

TEST(MeshCleaning, ADoubledSideOfABoxIsDropped) {
    Object3D box = MakeSplitCube();
    ObjectFace double0 = box.faces[0];
    std::swap(double0.n1, double0.n2);
    box.faces.push_back(double0);
    ComputeVertexNormals(box);
    EXPECT_TRUE(RemoveDoubleFaceArtefacts(box));
    EXPECT_EQ(FaceCount(box), 12);
    EXPECT_TRUE(IsClosed(box));
    EXPECT_FALSE(RemoveDoubleFaceArtefacts(box));
}

TEST(MeshCleaning, AFinThatPiercesABoxIsDropped) {
    int dropped = 0;
    for (const bool isTurned : {false, true}) {
        Object3D box = MakeSplitCube();
        for (const Vec3& corner : {Vec3{1, 1, 1}, Vec3{0.5f, 0, 0.3f}, Vec3{1.5f, 0, 0.1f}}) {
            SetPosition(box.vertices.emplace_back(), corner);
        }
        const int first = VertexCount(box) - 3;
        SetFaceIndices(box.faces.emplace_back(), first, first + (isTurned ? 2 : 1),
                       first + (isTurned ? 1 : 2));
        ComputeVertexNormals(box);
        dropped += RemoveDoubleFaceArtefacts(box) ? 1 : 0;
        EXPECT_GE(FaceCount(box), 12);
    }
    EXPECT_EQ(dropped, 1); // the one that looks against the side which it pierces
}

// A box with a side twice and a loose face. Scripts build neighbours only where there are none.
TEST(MeshCleaning, NeighboursGoWithTheFacesThatTheyName) {
    Object3D box = MakeSplitCube();
    box.faces.push_back(box.faces[0]);
    std::swap(box.faces.back().n1, box.faces.back().n2);
    for (const float x : {5.0f, 6.0f, 7.0f}) {
        SetPosition(box.vertices.emplace_back(), {x, x * x, 0});
    }
    const int count = VertexCount(box);
    SetFaceIndices(box.faces.emplace_back(), count - 3, count - 2, count - 1);
    ComputeVertexNormals(box);
    BuildFaceNeighbours(box);
    box.faces[0].mark = 1;
    struct Case {
        const char* name;
        bool (*edit)(Object3D&);
    };
    for (const Case& c : {Case{"dangling faces", RemoveDanglingFaces},
                          Case{"double faces", RemoveDoubleFaceArtefacts},
                          Case{"copied faces", DuplicateSelectedFaces}, Case{"rebuilt", Rebuild}}) {
        SCOPED_TRACE(c.name);
        const std::unique_ptr<Object3D> edited = CopyWholeObject(box);
        ASSERT_TRUE(edited->hasNeighbours);
        EXPECT_TRUE(c.edit(*edited));
        EXPECT_FALSE(edited->hasNeighbours);
    }
}
