#include "engine/runtime/searching/navigation_mesh.h"

#include <gtest/gtest.h>

#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"

namespace {

// A row of squares with two faces each, 0 and 1 in the first: face 2n has the corner (n, 0, 0).
Object3D MakeStrip(int squares) {
    Object3D mesh;
    AllocateVerticesAndFaces(mesh, 2 * squares + 2, 2 * squares);
    for (int i = 0; i <= squares; i++) {
        SetPosition(mesh.vertices[2 * i], {static_cast<float>(i), 0, 0});
        SetPosition(mesh.vertices[2 * i + 1], {static_cast<float>(i), 0, 1});
    }
    for (int i = 0; i < squares; i++) {
        SetFaceIndices(mesh.faces[2 * i], 2 * i, 2 * i + 1, 2 * i + 2);
        SetFaceIndices(mesh.faces[2 * i + 1], 2 * i + 2, 2 * i + 1, 2 * i + 3);
    }
    ComputeVertexNormals(mesh);
    BuildFaceNeighbours(mesh);
    return mesh;
}

TEST(NavigationMesh, FaceOfPoint) {
    const Object3D mesh = MakeStrip(3);
    EXPECT_EQ(FindNavMeshFace(mesh, {1.2f, 5, 0.2f}), 2);
    EXPECT_EQ(FindNavMeshFace(mesh, {1.2f, 5, 4}), -1);
    EXPECT_EQ(FindNearestNavMeshFace(mesh, {1.5f, 5, 4}), 3);
    EXPECT_EQ(FindNavMeshFaceOnSegment(mesh, {2.2f, 0, 0.2f}, {2.2f, 2, 0.2f}), 4);
    EXPECT_EQ(FindNavMeshFaceOnSegment(mesh, {2.2f, 1, 0.2f}, {2.2f, 2, 0.2f}), -1);
    EXPECT_EQ(FindNavMeshFaceOnSegment(mesh, {2.2f, 0, 0.2f}, {2.2f, 0, 0.2f}), -1);
}

// Three faces around a middle one, two of which share a side, too: a search that goes into the
// depth first takes the detour over it.
TEST(NavigationMesh, ShortestWayCounts) {
    Object3D mesh;
    AllocateVerticesAndFaces(mesh, 3, 4);
    enum { start, a, b, target };
    mesh.faces[start].neighbour = {a, b, -1};
    mesh.faces[a].neighbour = {start, b, -1};
    mesh.faces[b].neighbour = {a, start, target};
    mesh.faces[target].neighbour = {-1, b, -1};
    EXPECT_EQ(NavMeshReachSearch(mesh, {start, target, 2, {}}), 1);
    EXPECT_EQ(NavMeshReachSearch(mesh, {start, target, 9, {}}), 1);
    EXPECT_EQ(NavMeshReachSearch(mesh, {start, target, 1, {}}), -1);
    const std::array<int32_t, 3> withoutB = {0, 0, 1};
    EXPECT_EQ(NavMeshReachSearch(mesh, {start, target, 9, withoutB}), -1);
}

// All the way along a long strip, with a short sight.
TEST(NavigationMesh, WalksToFarTarget) {
    constexpr int squares = 1000, sight = 5;
    const Object3D mesh = MakeStrip(squares);
    int face = 0, steps = 0;
    const int target = 2 * squares - 1;
    while (face != target && steps <= 2 * squares) {
        const NavMeshWay way = {face, target, sight, {}};
        int side = NavMeshReachSearch(mesh, way);
        side = side >= 0 ? side : NavMeshFirstStepSearch(mesh, way);
        ASSERT_GE(side, 0);
        face = mesh.faces[face].neighbour[side];
        steps++;
    }
    EXPECT_EQ(steps, 2 * squares - 1);
}

} // namespace
