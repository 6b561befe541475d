#include "engine/shapes/architecture.h"

#include <gtest/gtest.h>

#include "engine/mesh/tests/mesh_fixtures.h"

TEST(Architecture, StandsWhereCallersExpectIt) {
    Object3D pipe;
    CreateHalfPipeMesh(pipe, 0.8f, 1, 2, 4);
    ExpectNear(Position(pipe.vertices[0]), {-0.8f, 1.8f, -2});
    ExpectNear(Position(pipe.vertices[8 * 2 + 3]), {0, 0.8f, 2});
    ExpectNear(Position(pipe.vertices[8 * 4 + 15]), {1, 1.8f, 2});

    Object3D straight;
    CreateStairsMesh(straight, 4, 0.5f, 1, 2, 5, -1, 0);
    ExpectNear(Position(straight.vertices[0]), {0, -0.25f, 0.5f});
    ExpectNear(Position(straight.vertices[111]), {4, 2.25f, -0.5f});

    Object3D turning;
    CreateStairsMesh(turning, 4, 0.5f, 1, 2, 5, 2, 18);
    ExpectNear(Position(turning.vertices[0]), {0, -0.25f, 2.5f});
    ExpectNear(Position(turning.vertices[2]), {0, -0.25f, 1.5f});
    ExpectNear(Position(turning.vertices[108]), {2.5f, 2.25f, 0});

    Object3D tunnel;
    CreateTunnelMesh(tunnel, 2, 3, 4, 4);
    ExpectNear(Position(tunnel.vertices[0]), {1, 1.5f, -2});
    ExpectNear(Position(tunnel.vertices[2]), {0, -1.3f, -2});
}
