#include "engine/edit/objects/evening_out.h"

#include <map>

#include "engine/edit/core/instances.h"
#include "engine/edit/core/tests/edit_fixture.h"
#include "engine/shapes/primitives.h"

using EveningOut = EditTest;

// As textured meshes have at their seams.
static void GiveFacesOwnVertices(Object3D& mesh) {
    std::vector<ObjectVertex> vertices;
    for (ObjectFace& face : mesh.faces) {
        const int first = static_cast<int>(vertices.size());
        for (const int corner : {face.n0, face.n1, face.n2}) {
            vertices.push_back(mesh.vertices[corner]);
        }
        SetFaceIndices(face, first, first + 1, first + 2);
    }
    mesh.vertices = std::move(vertices);
}

TEST_F(EveningOut, BordersOfASlopeComeTogether) {
    MakeCurrent(scene, Sample::ground);
    Object3D& ground = Mesh(Sample::ground);
    CreateGridMesh(ground, 16, 16, 4);
    ground.status = exteriorStatus;
    for (ObjectVertex& vertex : ground.vertices) {
        vertex.y = vertex.x;
    }
    ASSERT_TRUE(IsDone(MakeBordersFitAverage(edit)));
    for (const ObjectVertex& vertex : ground.vertices) {
        if (std::abs(vertex.z) < 7) {
            const bool isBorder = std::abs(vertex.x) > 7;
            EXPECT_NEAR(vertex.y, isBorder ? 0 : vertex.x, isBorder ? 2 : 0) << vertex.x;
        }
    }
}

TEST_F(EveningOut, SelectedFacesStayJoinedToTheOthers) {
    MakeCurrent(scene, Sample::ground);
    for (const auto& evenOut : {MakeBordersFitAverage, SmoothVerticalMesh}) {
        Object3D& ground = Mesh(Sample::ground);
        CreateGridMesh(ground, 16, 16, 8);
        ground.status = exteriorStatus;
        GiveFacesOwnVertices(ground);
        for (ObjectVertex& vertex : ground.vertices) {
            vertex.y = vertex.x * vertex.x / 8;
        }
        for (int i = 0; i < FaceCount(ground); i++) {
            ground.faces[i].mark = i % 3 == 0 ? 1 : 0;
        }
        ASSERT_TRUE(IsDone(evenOut(edit)));
        std::map<std::pair<float, float>, float> heights;
        for (const ObjectVertex& vertex : ground.vertices) {
            const auto [other, isNew] = heights.insert({{vertex.x, vertex.z}, vertex.y});
            EXPECT_EQ(vertex.y, other->second) << vertex.x << " " << vertex.z;
        }
    }
}

TEST_F(EveningOut, SmallFacesCollapseAwayFromTheBorder) {
    MakeCurrent(scene, Sample::ground);
    CreateGridMesh(Mesh(Sample::ground), 1, 1, 2);
    EXPECT_FALSE(IsDone(CollapseSmallFaces(edit)));
    CreateGridMesh(Mesh(Sample::ground), 4, 4, 12);
    ASSERT_TRUE(IsDone(CollapseSmallFaces(edit)));
    EXPECT_LT(FaceCount(Mesh(Sample::ground)), 12 * 12 * 2 - 20);
}

TEST_F(EveningOut, ABumpSinksIntoItsTerrain) {
    MakeCurrent(scene, Sample::ground);
    Object3D& ground = Mesh(Sample::ground);
    CreateGridMesh(ground, 16, 16, 16);
    ground.status = exteriorStatus;
    for (ObjectVertex& vertex : ground.vertices) {
        vertex.y = std::hypot(vertex.x, vertex.z) < 0.1f ? -3.0f : 0.0f;
    }
    ASSERT_TRUE(IsDone(SmoothVerticalMesh(edit)));
    for (const ObjectVertex& vertex : ground.vertices) {
        const bool isTop = std::hypot(vertex.x, vertex.z) < 0.1f;
        EXPECT_NEAR(vertex.y, isTop ? -1.4 : -0.1, isTop ? 0.4 : 0.15) << vertex.x << vertex.z;
    }
}

// Of any size, and without faces that fold up.
TEST_F(EveningOut, CloseVerticesMeet) {
    MakeCurrent(scene, Sample::ground);
    Object3D& mesh = Mesh(Sample::ground);
    for (const float size : {1000.0f, 1.0f, 0.001f}) {
        AllocateVerticesAndFaces(mesh, 6, 2);
        const Vec3 corners[] = {{0, 0, 0},           {1, 0, 0}, {0, 0, 1},
                                {1.001f, 0, 0.001f}, {1, 0, 1}, {0, 0.001f, 1}};
        for (int i = 0; i < 6; i++) {
            SetPosition(mesh.vertices[i], corners[i] * size);
        }
        SetFaceIndices(mesh.faces[0], 0, 1, 2);
        SetFaceIndices(mesh.faces[1], 3, 4, 5);
        ASSERT_TRUE(IsDone(MakeFitToCloseVertices(edit)));
        EXPECT_EQ(VertexCount(mesh), 6);
        EXPECT_EQ(Position(mesh.vertices[3]), Position(mesh.vertices[1])) << size;
        EXPECT_EQ(Position(mesh.vertices[5]), Position(mesh.vertices[2])) << size;
        EXPECT_NE(Position(mesh.vertices[4]), Position(mesh.vertices[1])) << size;
    }
}

// They hold a small box that nobody sees.
TEST_F(EveningOut, InstancesAreRefusedAsSuch) {
    MakeCurrent(scene, Sample::instance);
    for (const auto& evenOut :
         {MakeBordersFitAverage, SmoothVerticalMesh, MakeFitToCloseVertices}) {
        EXPECT_EQ(evenOut(edit).message, instanceMessage);
    }
}
