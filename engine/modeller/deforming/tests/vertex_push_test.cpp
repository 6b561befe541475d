#include "engine/modeller/deforming/vertex_push.h"

#include <gtest/gtest.h>

#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/shapes/primitives.h"

// Three sides meet in each corner of a box, and each of their vertices pushes all three.
TEST(VertexPush, KeepsSeamsClosed) {
    Object3D box;
    CreateBoxMesh(box, 2, 2, 2);
    ComputeVertexNormals(box);
    box.x = 10;
    const PushStroke stroke = BeginPushStroke(box);
    PushVerticesAlongNormals(box, stroke, {11, 1, 1}, 1, 0.25f);
    int moved = 0;
    for (const ObjectVertex& vertex : box.vertices) {
        const bool isNear = vertex.x > 0 && vertex.y > 0 && vertex.z > 0;
        const float expected = isNear ? 1.25f : 1;
        EXPECT_FLOAT_EQ(std::abs(vertex.x), expected);
        EXPECT_FLOAT_EQ(std::abs(vertex.y), expected);
        EXPECT_FLOAT_EQ(std::abs(vertex.z), expected);
        moved += isNear ? 1 : 0;
    }
    EXPECT_EQ(moved, 3);

    // Half of the way to the rim, half of the strength; vertices with a stroke of another mesh
    // stay.
    Object3D grid;
    CreateGridMesh(grid, 2, 2, 2);
    PushVerticesAlongNormals(grid, stroke, {}, 2, 1);
    for (const ObjectVertex& vertex : grid.vertices) {
        EXPECT_EQ(vertex.y, 0);
    }
    ComputeVertexNormals(grid);
    PushVerticesAlongNormals(grid, BeginPushStroke(grid), {}, 2, 1);
    for (const ObjectVertex& vertex : grid.vertices) {
        const float distance = std::hypot(vertex.x, vertex.z);
        EXPECT_NEAR(std::abs(vertex.y), 1 - distance / 2, 1e-5f);
    }
}
