#include "engine/scene/object_tables.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/render/render_device.h"
#include "engine/scene/tests/scene_fixture.h"

using testing::ElementsAre;

// Everything that belongs to the last object goes with it, and everything that names it follows.
TEST(ObjectTables, DeletedAddedObject) {
    SceneRecord scene;
    AddNumberedObjects(scene, 5, 5);
    scene.addedStates[4].visible = false;
    scene.addedStates[4].tag = 44;
    scene.addedAnimated[4] = 0;
    scene.addedObjects[0]->impostorIndex = 4;
    scene.addedObjects[1]->impostorIndex = 2;
    scene.addedObjects[3]->sharedBuffer = scene.addedObjects[2].get();
    scene.worldObjects[0]->collisionSource = 4;
    AddAddedObjectLink(scene, 4, 1, {1, 0, 0});
    AddAddedObjectLink(scene, 2, 3, {});
    AddAddedObjectLink(scene, 0, 2, {});
    AddAddedObjectLink(scene, 0, 3, {});
    AddWorldObjectLink(scene, 2, 4, {}, 1);
    scene.clones.resize(3);
    scene.clones[0].source = 4;
    scene.clones[0].kind = CloneKind::AddedObject;
    scene.clones[1].source = 2;
    scene.clones[1].kind = CloneKind::KeyedAddedObject;
    scene.clones[2].source = 2; // of a world object

    DeleteAddedObject(scene, 2);

    ASSERT_EQ(AddedObjectCount(scene), 4);
    EXPECT_EQ(scene.addedObjects[2]->name, "added4");
    EXPECT_FALSE(scene.addedStates[2].visible);
    EXPECT_EQ(scene.addedStates[2].tag, 44);
    EXPECT_EQ(scene.addedAnimated[2], 0);
    EXPECT_EQ(scene.addedObjects[0]->impostorIndex, 2);
    EXPECT_EQ(scene.addedObjects[1]->impostorIndex, -1);
    EXPECT_EQ(scene.addedObjects[3]->sharedBuffer, nullptr);
    EXPECT_EQ(scene.worldObjects[0]->collisionSource, 2);
    ASSERT_EQ(scene.addedLinks.size(), 2u);
    EXPECT_EQ(scene.addedLinks[0].parent, 2);
    EXPECT_EQ(scene.addedLinks[0].child, 1);
    EXPECT_EQ(scene.addedLinks[1].parent, 0);
    EXPECT_EQ(scene.addedLinks[1].child, 3);
    EXPECT_EQ(scene.worldLinks[0].child, 4);
    EXPECT_EQ(scene.clones[0].source, 2);
    EXPECT_EQ(scene.clones[1].source, -1);
    EXPECT_EQ(scene.clones[2].source, 2);
}

TEST(ObjectTables, DeletedWorldObject) {
    SceneRecord scene;
    AddNumberedObjects(scene, 4, 2);
    scene.worldSkeletons[3] = std::make_unique<Skeleton>();
    scene.worldStates[3].smoothing = 0;
    scene.worldStates[0].neighbours = {1, 2, 3};
    scene.addedObjects[0]->worldIndex = 3;
    scene.addedObjects[1]->worldIndex = 1;
    scene.clones.resize(1);
    scene.clones[0].insider = 3;
    ASSERT_TRUE(ResizeAnimationKeys(scene.keyframeTrack, AnimatedSceneOf(scene), 1));

    DeleteWorldObject(scene, 1);

    EXPECT_EQ(scene.worldObjects[1]->name, "world3");
    EXPECT_NE(scene.worldSkeletons[1], nullptr);
    EXPECT_EQ(scene.worldStates[1].smoothing, 0);
    EXPECT_THAT(scene.worldStates[0].neighbours, ElementsAre(2, 1));
    EXPECT_EQ(scene.addedObjects[0]->worldIndex, 1);
    EXPECT_EQ(scene.addedObjects[1]->worldIndex, -1);
    EXPECT_EQ(scene.clones[0].insider, 1);
    EXPECT_EQ(scene.keyframeTrack.worldObjects[1].keys[0].position.x, 3);
}

TEST(ObjectTables, SelectionAfterDeleting) {
    struct Case {
        void (*remove)(SceneRecord&);
        bool editTargetAdded;
        int selected, second;
        int expected, expectedSecond;
    };
    const auto deleteWorld1 = [](SceneRecord& scene) { DeleteWorldObject(scene, 1); };
    const auto deleteAdded1 = [](SceneRecord& scene) { DeleteAddedObject(scene, 1); };
    const auto deleteOther = [](SceneRecord& scene) { DeleteWorldObject(scene, 5); };
    for (const Case& c : {
             Case{deleteWorld1, false, 3, 4, 2, 1},
             Case{deleteAdded1, true, 3, 4, 3, 0},
             // The other kind is selected.
             Case{deleteWorld1, true, 3, 4, 3, 4},
             Case{deleteAdded1, false, 3, 4, 3, 4},
             Case{deleteOther, false, 3, 4, 3, 4},
             // The nearest object is the last one, which moves into the free place.
             Case{DeleteCurrentWorldObject, false, 0, -1, 0, -1},
             Case{DeleteCurrentWorldObject, false, 2, 4, 1, 2}, // the second object has moved
             Case{DeleteCurrentAddedObject, true, 3, -1, 2, -1},
             Case{DeleteCurrentAddedObject, true, 5, -1, 5, -1},
         }) {
        SceneRecord scene;
        AddNumberedObjects(scene, 5, 5);
        scene.worldObjects[4]->x = 0.5f;
        scene.selectedObjectIndex = {c.selected, c.second};
        scene.editTargetAdded = c.editTargetAdded;
        c.remove(scene);
        EXPECT_THAT(scene.selectedObjectIndex, ElementsAre(c.expected, c.expectedSecond));
    }
    SceneRecord scene;
    AddNumberedObjects(scene, 0, 1);
    scene.selectedObjectIndex[0] = 0;
    scene.editTargetAdded = true;
    DeleteCurrentAddedObject(scene);
    EXPECT_EQ(scene.selectedObjectIndex[0], -1);
    EXPECT_FALSE(scene.editTargetAdded);
}

TEST(ObjectTables, MarkersFollowTheirObjects) {
    SceneRecord scene;
    AddNumberedObjects(scene, 0, 5);
    scene.addedObjects[0]->name = "NAVADD1";
    scene.addedObjects[2]->name = "NAVADD4";
    scene.addedObjects[3]->name = "NAVADD3";
    DeleteAddedObject(scene, 1);
    EXPECT_EQ(scene.addedObjects[0]->name, "TRASH1");
    EXPECT_EQ(scene.addedObjects[2]->name, "NAVADD1");
    EXPECT_EQ(scene.addedObjects[3]->name, "NAVADD3");
}

// Those of world objects are added objects, too.
TEST(ObjectTables, MarkersOfWorldObjects) {
    SceneRecord scene;
    AddNumberedObjects(scene, 4, 3);
    scene.worldObjects[0]->name = "NAV3";
    scene.addedObjects[0]->name = "NAV3";
    scene.addedObjects[1]->name = "NAV1";
    scene.addedObjects[2]->name = "NAVADD1";
    DeleteWorldObject(scene, 1);
    EXPECT_EQ(scene.worldObjects[0]->name, "NAV3");
    EXPECT_EQ(scene.addedObjects[0]->name, "NAV1");
    EXPECT_EQ(scene.addedObjects[1]->name, "TRASH1");
    EXPECT_EQ(scene.addedObjects[2]->name, "NAVADD1");
}

// Users call dustbins "TRASH0", "TRASH1" and so on.
TEST(ObjectTables, GamesHideMarkersOnly) {
    SceneRecord scene;
    AddNumberedObjects(scene, 0, 4);
    for (const auto& [object, name] :
         {std::pair{0, "TRASH0"}, {1, "TAG"}, {2, "NAV0"}, {3, "TAG1"}}) {
        scene.addedObjects[object]->name = name;
    }
    HideMarkers(scene);
    std::vector<bool> shown;
    for (const AddedObjectState& state : scene.addedStates) {
        shown.push_back(state.visible);
    }
    EXPECT_THAT(shown, ElementsAre(true, false, false, true));
}

TEST(ObjectTables, MarkersOfObjectsThatJoinAnotherScene) {
    SceneRecord scene;
    AddNumberedObjects(scene, 1, 5);
    const std::vector<std::string> names = {"NAV0", "NAVADD2", "NAV", "NAV01", "NAVADD3 LIGHT"};
    for (size_t i = 0; i < names.size(); i++) {
        scene.addedObjects[i]->name = names[i];
    }
    ShiftObjectNumbers(scene, 10, 20);
    EXPECT_EQ(scene.addedObjects[0]->name, "NAV10");
    EXPECT_EQ(scene.addedObjects[1]->name, "NAVADD22");
    for (size_t i = 2; i < names.size(); i++) {
        EXPECT_EQ(scene.addedObjects[i]->name, names[i]);
    }
}

TEST(ObjectTables, FullTable) {
    SceneRecord scene;
    AddNumberedObjects(scene, 0, maximumSceneObjects);
    EXPECT_EQ(AddAddedObject(scene, std::make_unique<Object3D>()), -1);
    EXPECT_EQ(AddedObjectCount(scene), maximumSceneObjects);
}

TEST(ObjectTables, GameObjectsGo) {
    SceneRecord scene;
    AddNumberedObjects(scene, 0, 6);
    for (const int created : {1, 3, 5}) {
        scene.addedStates[created].createdInRun = true;
    }
    RestoreBaseAdded(scene);
    std::vector<std::string> names;
    for (const auto& object : scene.addedObjects) {
        names.push_back(object->name);
    }
    EXPECT_THAT(names, testing::UnorderedElementsAre("added0", "added2", "added4"));
}

TEST(ObjectTables, DeletedLight) {
    RenderDevice device;
    SceneRecord scene;
    scene.device = &device;
    AddNumberedObjects(scene, 1, 1);
    scene.lightCount = device.lightCount = 4;
    for (int i = 0; i < 4; i++) {
        SetLight(device, i, {static_cast<float>(i), 0, 0}, 1, 1, 1, 0.5f, 12);
        EnableLight(device, i);
    }
    scene.lights[3].shadowMapClass = 2;
    scene.worldObjects[0]->lightSlots = {daylightNumber, 1, 3, 0, -1, -1, -1, -1, -1, -1, 3, 1, 1};
    DeleteSceneLight(scene, 1);
    EXPECT_EQ(device.lightCount, 3);
    EXPECT_EQ(device.lights[1].position.x, 3);
    EXPECT_THAT(device.activeLights, ElementsAre(0, 1, 2));
    EXPECT_EQ(scene.lights[1].shadowMapClass, 2);
    const auto& slots = scene.worldObjects[0]->lightSlots;
    EXPECT_THAT(std::vector<int>(slots.begin(), slots.begin() + 6),
                ElementsAre(daylightNumber, 1, 0, -1, -1, -1));
    EXPECT_EQ(slots[10], 3); // no number of a light
    DeleteSceneLight(scene, 3);
    EXPECT_EQ(scene.lightCount, 3);
}

TEST(ObjectTables, SkeletonsComeBackAfterAGame) {
    SceneRecord scene;
    AddNumberedObjects(scene, 2, 0);
    Object3D& figure = *scene.worldObjects[0];
    figure.vertices.resize(1);
    figure.vertices[0].bones = {5, 6, 0, 0};
    figure.vertices[0].weights = {0.25f, 0.75f, 0, 0};
    scene.worldSkeletons[0] = std::make_unique<Skeleton>();
    const Skeleton* original = scene.worldSkeletons[0].get();

    SaveWorldStartTransforms(scene);
    for (int i = 0; i < 2; i++) {
        ReplaceWorldSkeleton(scene, 0, std::make_unique<Skeleton>());
        figure.vertices[0].bones = {1, 1, 1, 1};
    }
    figure.x = 100;
    scene.worldObjects[1]->x = 100;
    EXPECT_THAT(RestoreWorldStartState(scene), ElementsAre(0));
    EXPECT_EQ(scene.worldSkeletons[0].get(), original);
    EXPECT_THAT(figure.vertices[0].bones, ElementsAre(5, 6, 0, 0));
    EXPECT_EQ(figure.x, 0);
    EXPECT_EQ(scene.worldObjects[1]->x, 100); // has no bones
    EXPECT_THAT(RestoreWorldStartState(scene), ElementsAre());
}

TEST(ObjectTables, DepthsOfLinks) {
    SceneRecord scene;
    AddNumberedObjects(scene, 0, 5);
    AddAddedObjectLink(scene, 3, 1, {});
    AddAddedObjectLink(scene, 1, 0, {});
    AddWorldObjectLink(scene, 0, 4, {}, 1);
    AssignLinkDepths(scene);
    std::vector<int> depths;
    for (const AddedObjectState& state : scene.addedStates) {
        depths.push_back(state.linkDepth);
    }
    EXPECT_THAT(depths, ElementsAre(3, 2, 1, 1, 1));
}

TEST(ObjectTables, MovedInTable) {
    SceneRecord scene;
    AddNumberedObjects(scene, 1, 4);
    ASSERT_TRUE(ResizeAnimationKeys(scene.keyframeTrack, AnimatedSceneOf(scene), 1));
    scene.addedObjects[0]->objectText = "IMPOSTOR 3";
    scene.addedObjects[1]->name = "NAVADD2";
    AddAddedObjectLink(scene, 3, 2, {});
    scene.editTargetAdded = true;
    scene.selectedObjectIndex = {3, 0};
    const ObjectId id = scene.addedStates[3].id;

    MoveObjectInTable(scene, {true, 3}, 0);

    EXPECT_EQ(FindObjectById(scene, id), (ObjectRef{true, 0}));
    EXPECT_EQ(scene.addedObjects[0]->name, "added3");
    EXPECT_EQ(scene.keyframeTrack.addedObjects[0].keys[1].position.x, 3);
    EXPECT_EQ(scene.addedObjects[1]->objectText, "IMPOSTOR 0");
    EXPECT_EQ(scene.addedObjects[2]->name, "NAVADD3");
    EXPECT_EQ(scene.addedLinks[0], (ObjectLink{0, 3, {}}));
    EXPECT_THAT(scene.selectedObjectIndex, ElementsAre(0, 1));
}

TEST(ObjectTables, ConvertedThereAndBack) {
    SceneRecord scene;
    AddNumberedObjects(scene, 3, 2);
    ASSERT_TRUE(ResizeAnimationKeys(scene.keyframeTrack, AnimatedSceneOf(scene), 1));
    scene.keyframeTrack.worldObjects[1].keys[1].position.y = 8;
    scene.worldStates[1].selected = true;
    scene.addedObjects[0]->name = "NAV1";
    scene.addedObjects[1]->name = "NAV2";
    const ObjectId id = scene.worldStates[1].id;

    ASSERT_EQ(ConvertObject(scene, {false, 1}), (ObjectRef{true, 2}));
    EXPECT_EQ(scene.addedStates[2].id, id);
    EXPECT_TRUE(scene.addedStates[2].selected);
    EXPECT_EQ(scene.addedObjects[0]->name, "NAVADD2");
    EXPECT_EQ(scene.addedObjects[1]->name, "NAV1");
    EXPECT_EQ(scene.worldObjects[1]->name, "world2");

    scene.keyframeTrack.addedObjects[2].keys[0] = MakeAddedObjectKey({{}, {10, 120, 30}});
    ASSERT_EQ(ConvertObject(scene, {true, 2}), (ObjectRef{false, 2}));
    EXPECT_EQ(scene.worldObjects[2]->name, "world1");
    EXPECT_EQ(scene.addedObjects[0]->name, "NAV2");
    const std::vector<WorldObjectKey>& keys = scene.keyframeTrack.worldObjects[2].keys;
    EXPECT_LT(Vec3Length(keys[0].rotation - Vec3{10, 120, 30}), 0.01f);
    EXPECT_EQ(keys[1].position.y, 8);

    AddNumberedObjects(scene, 0, maximumSceneObjects);
    EXPECT_FALSE(ConvertObject(scene, {false, 2}));
    EXPECT_EQ(scene.worldObjects[2]->name, "world1");
}

TEST(ObjectTables, MergedObjectIsTheFirstOne) {
    SceneRecord scene;
    AddNumberedObjects(scene, 5, 0);
    scene.worldSkeletons[1] = std::make_unique<Skeleton>();
    const ObjectId id = scene.worldStates[1].id;
    const ObjectRef parts[] = {{false, 1}, {false, 0}, {false, 4}};

    ASSERT_EQ(ReplaceObjectsByMerged(scene, parts, std::make_unique<Object3D>()),
              (ObjectRef{false, 2}));

    std::vector<std::string> names;
    for (const auto& object : scene.worldObjects) {
        names.push_back(object->name);
    }
    EXPECT_THAT(names, ElementsAre("world3", "world2", "OBJ"));
    EXPECT_EQ(scene.worldStates[2].id, id);
    EXPECT_NE(scene.worldSkeletons[2], nullptr);
}
