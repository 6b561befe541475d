#include "engine/scene/dynamic_objects.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/scene/tests/scene_fixture.h"

TEST(DynamicObjects, HangFromTheirTop) {
    SceneRecord scene;
    auto box = std::make_unique<Object3D>();
    CreateBoxMeshShared(*box, 2, 4, 6);
    box->y = 10;
    box->rx = 90; // lies on its back
    AddWorldObject(scene, std::move(box));
    Object3D& object = *scene.worldObjects[0];
    TransformObjectVertices(object);
    const Vec3 place = object.vertices[5].calcPosition;

    PrepareDynamicWorldObject(scene, 0);
    EXPECT_EQ(object.status, 3);
    TransformObjectVertices(object);
    EXPECT_NEAR(Vec3Length(object.vertices[5].calcPosition - place), 0, 1e-4f);

    const SpringBody& body = *scene.worldStates[0].springs;
    EXPECT_FLOAT_EQ(body.baseRadius, std::sqrt(14.0f));
    EXPECT_EQ(body.springs.size(), 18); // 12 edges and 6 diagonals
    for (size_t i = 0; i < body.vertices.size(); i++) {
        const bool isOnTop = object.vertices[i].y < 10;
        EXPECT_EQ(body.vertices[i].isPinned, isOnTop);
        EXPECT_NEAR(body.vertices[i].depth, isOnTop ? 0 : 6, 1e-4f);
    }
}
