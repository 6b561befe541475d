#include "engine/runtime/collisions/collision_move.h"

#include <gtest/gtest.h>

#include <cmath>

#include "engine/mesh/object3d.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_record.h"
#include "engine/shapes/primitives.h"

// A body with few faces moves with all of them, one with many with a simpler mesh.
TEST(CollisionMove, BodiesStopAtAWallWhateverTheirFaces) {
    for (const int sides : {8, 80}) {
        SCOPED_TRACE(sides);
        SceneRecord scene;
        auto ball = std::make_unique<Object3D>();
        for (int row = 0; row <= sides; row++) {
            for (int column = 0; column < sides; column++) {
                const float turn =
                    6.2831853f * static_cast<float>(column) / static_cast<float>(sides);
                const float rise =
                    3.1415927f * (static_cast<float>(row) / static_cast<float>(sides) - 0.5f);
                SetPosition(ball->vertices.emplace_back(),
                            {std::cos(rise) * std::cos(turn), std::sin(rise),
                             std::cos(rise) * std::sin(turn)});
            }
        }
        for (int row = 0; row < sides; row++) {
            for (int column = 0; column < sides; column++) {
                const int a = row * sides + column, b = row * sides + (column + 1) % sides;
                SetFaceIndices(ball->faces.emplace_back(), a, b, a + sides);
                SetFaceIndices(ball->faces.emplace_back(), b, b + sides, a + sides);
            }
        }
        auto wall = std::make_unique<Object3D>();
        CreateBoxMesh(*wall, 1, 20, 20);
        wall->x = 5;
        const int moved = AddAddedObject(scene, std::move(ball));
        AddAddedObject(scene, std::move(wall));
        std::unique_ptr<CollisionMoveBody> body;
        for (int step = 0; step < 100; step++) {
            MovePhysicCollision(scene, moved, {0.1f, 0, 0}, body);
        }
        EXPECT_GT(scene.addedObjects[moved]->x, 2.5f);
        EXPECT_LT(scene.addedObjects[moved]->x, 4.5f);
    }
}
