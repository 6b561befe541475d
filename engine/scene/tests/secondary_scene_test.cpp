#include "engine/scene/secondary_scene.h"

#include <gtest/gtest.h>

TEST(SecondaryScene, DuplicatesKeepTheirOwnView) {
    SecondaryScene a, b;
    a.scene = b.scene = std::make_shared<SceneRecord>();
    a.savedViewValid = b.savedViewValid = true;
    a.scene->clones.resize(2);
    a.scene->clones[1].source = 5;
    a.scene->clones[1].palette.resize(3);
    a.scene->placementTranslation = {1, 0, 0};
    StoreSecondarySceneView(a);

    // The first time the other one takes over what is there.
    ApplySecondarySceneView(b);
    EXPECT_EQ(b.scene->clones.size(), 2u);
    EXPECT_EQ(b.scene->placementTranslation, Vec3());
    b.scene->clones.resize(1);
    b.scene->placementTranslation = {2, 0, 0};
    StoreSecondarySceneView(b);

    ApplySecondarySceneView(a);
    ASSERT_EQ(a.scene->clones.size(), 2u);
    EXPECT_EQ(a.scene->clones[0].source, -1);
    EXPECT_EQ(a.scene->clones[1].source, 5);
    EXPECT_EQ(a.scene->clones[1].palette.size(), 3u);
    EXPECT_EQ(a.scene->placementTranslation.x, 1);
    ApplySecondarySceneView(b);
    EXPECT_EQ(b.scene->clones.size(), 1u);
    EXPECT_EQ(b.scene->placementTranslation.x, 2);
}

TEST(SecondaryScene, Registration) {
    SceneRecord scene;
    SecondaryScene a, b;
    RegisterSecondaryScene(scene, a);
    RegisterSecondaryScene(scene, b);
    RegisterSecondaryScene(scene, a);
    EXPECT_EQ(scene.registeredSecondaryScenes, (std::vector<SecondaryScene*>{&a, &b}));
    UnregisterSecondaryScene(scene, a);
    UnregisterSecondaryScene(scene, a);
    EXPECT_EQ(scene.registeredSecondaryScenes, (std::vector<SecondaryScene*>{&b}));
}

TEST(SecondaryScene, NothingPointsToRemovedScenes) {
    Scenes scenes;
    SecondaryScene* a = AddSecondaryScene(scenes);
    SecondaryScene* b = AddSecondaryScene(scenes);
    a->scene = std::make_shared<SceneRecord>();
    b->scene = a->scene;
    scenes.currentScene = a->scene.get();
    scenes.currentModuleScene = a;
    RegisterSecondaryScene(*scenes.mainScene, *a);
    RegisterSecondaryScene(*scenes.mainScene, *b);

    RemoveSecondaryScene(scenes, 0);
    EXPECT_EQ(FindSecondaryScene(scenes, 0), nullptr);
    EXPECT_EQ(scenes.currentModuleScene, nullptr);
    EXPECT_EQ(scenes.mainScene->registeredSecondaryScenes, (std::vector<SecondaryScene*>{b}));
    EXPECT_EQ(scenes.currentScene, b->scene.get()); // a duplicate still has it
    RemoveSecondaryScene(scenes, 1);
    EXPECT_EQ(scenes.currentScene, scenes.mainScene.get());
    RemoveSecondaryScene(scenes, 7);
    EXPECT_EQ(AddSecondaryScene(scenes)->slot, 0);
}
