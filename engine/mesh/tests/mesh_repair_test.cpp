#include "engine/mesh/mesh_repair.h"

#include <cmath>

#include "engine/mesh/object_bounds.h"
#include "engine/mesh/tests/mesh_fixtures.h"
#include "engine/mesh/weld.h"

namespace {

// Two faces with a common edge but vertices of their own, and a key that doubles the positions.
Object3D MakeSplitQuad() {
    Object3D quad = MakeMesh({{0, 0, 0}, {1, 0, 0}, {0, 1, 0}, {0, 1, 0}, {1, 0, 0}, {1, 1, 0}},
                             {{0, 1, 2}, {3, 4, 5}});
    quad.keys.resize(1);
    for (ObjectVertex& vertex : quad.vertices) {
        vertex.u = vertex.v = 0;
        quad.keys[0].vertices.push_back({Position(vertex) * 2, {}});
    }
    return quad;
}

void ExpectKeyFollows(const Object3D& mesh) {
    ASSERT_EQ(mesh.keys.at(0).vertices.size(), mesh.vertices.size());
    for (int i = 0; i < VertexCount(mesh); i++) {
        EXPECT_EQ(mesh.keys[0].vertices[i].position, Position(mesh.vertices[i]) * 2);
    }
}

} // namespace

TEST(MergeCloseVertices, FollowsDistancesMapsAndTheSelection) {
    struct Case {
        const char* name;
        void (*change)(Object3D&);
        float distance, uvDistance;
        int vertices, faces;
    };
    const auto shiftMap = [](Object3D& mesh) { mesh.vertices[3].u = 0.0004f; };
    const Case cases[] = {
        {"near on the map", shiftMap, 1e-5f, 0.001f, 4, 2},
        {"apart on the map", shiftMap, 1e-5f, 0.0001f, 5, 2},
        {"any map", shiftMap, 1e-5f, -1, 4, 2},
        {"just at the distance", [](Object3D&) {}, 1, -1, 4, 2},
        {"later face selected", [](Object3D& mesh) { mesh.faces[1].mark = 1; }, 1e-5f, -1, 4, 2},
        {"earlier face selected", [](Object3D& mesh) { mesh.faces[0].mark = 1; }, 1e-5f, -1, 6, 2},
        {"map is no number", [](Object3D& mesh) { mesh.vertices[3].u = NAN; }, 1e-5f, 1, 4, 2},
        {"place is no number", [](Object3D& mesh) { mesh.vertices[0].x = NAN; }, 1e-5f, 1, 3, 1},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        Object3D quad = MakeSplitQuad();
        quad.name = "quad";
        c.change(quad);
        const auto welded = MergeCloseVerticesWith(quad, c.distance, c.uvDistance);
        ASSERT_NE(welded, nullptr);
        EXPECT_EQ(VertexCount(*welded), c.vertices);
        EXPECT_EQ(FaceCount(*welded), c.faces);
        EXPECT_EQ(welded->name, "quad");
        ExpectKeyFollows(*welded);
    }
    EXPECT_EQ(MergeCloseVerticesWith(MakeSplitQuad(), 5, -1), nullptr);
    EXPECT_EQ(MergeCloseVertices(MakeSplitQuad(), 1e-5f, -1, false)->faces[1].index, 1);
}

TEST(MeshRepair, KeysFollowAndCloudsStay) {
    Object3D quad = MakeSplitQuad();
    quad.faces[0].n1 = -1;
    RemoveFacesWithMissingVertices(quad);
    EXPECT_EQ(VertexCount(quad), 3);
    EXPECT_EQ(FaceCorners(quad, quad.faces.at(0))[2], (Vec3{1, 1, 0}));
    ExpectKeyFollows(quad);
    quad.faces.clear();
    RemoveUnusedVertices(quad);
    EXPECT_EQ(VertexCount(quad), 3);
}

TEST(MeshRepair, MapCoordinatesWrapButASquareStays) {
    const float cases[][2] = {{1.25f, 0.25f}, {-0.25f, 0.75f}, {2, 0},  {-1, 1},
                              {0, 0},         {1, 1},          {NAN, 0}};
    for (const auto& [before, after] : cases) {
        Object3D point = MakeMesh({{}}, {});
        point.vertices[0].v = before;
        ClampMappingCoordinates(point);
        EXPECT_EQ(point.vertices[0].v, after) << before;
    }
}

TEST(ObjectBounds, AreInTheirOwnSpaceOrInTheWorld) {
    Object3D quad = MakeSplitQuad();
    quad.x = 10;
    EXPECT_EQ(ComputeObjectLocalBounds(quad).max, (Vec3{1, 1, 0}));
    EXPECT_EQ(ComputeObjectWorldBounds(quad).min, (Vec3{10, 0, 0}));
}
