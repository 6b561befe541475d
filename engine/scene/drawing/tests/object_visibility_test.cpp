#include "engine/scene/drawing/object_visibility.h"

#include "engine/animation/skeleton_tools.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/drawing/clone_draws.h"
#include "engine/scene/drawing/tests/drawing_test.h"
#include "engine/scene/object_tables.h"

using ObjectVisibility = DrawingTest;

TEST_F(ObjectVisibility, AddedObjects) {
    struct Case {
        const char* name;
        Vec3 place;
        void (*change)(AddedObjectState&);
        bool inView, inRange;
    };
    const Case cases[] = {
        {"before the eye", {0, 0, 10}, [](AddedObjectState&) {}, true, true},
        {"hidden", {0, 0, 10}, [](AddedObjectState& o) { o.visible = false; }, false, false},
        {"hidden, with a shadow",
         {0, 0, 10},
         [](AddedObjectState& o) {
             o.visible = false;
             o.onlyShadow = true;
         },
         true,
         true},
        {"flat", {0, 0, 10}, [](AddedObjectState& o) { o.drawFlat = true; }, false, false},
        {"behind", {0, 0, -10}, [](AddedObjectState&) {}, false, false},
        {"far", {0, 0, 110}, [](AddedObjectState&) {}, false, false},
        {"with a lamp that reaches the eye",
         {0, 0, -10},
         [](AddedObjectState& o) { o.attachedLights[0] = {.attenuation = 1, .range = 12}; },
         true,
         true},
    };
    for (const Case& c : cases) {
        const int object = AddAddedCube(c.place, 1);
        scene.addedObjects[object]->placementMatrix[14] = c.place.z;
        c.change(scene.addedStates[object]);
    }
    scene.zfar = 100;
    LookAt({0, 0, 0}, {0, 0, 1});
    PrepareFrame();
    for (int i = 0; const Case& c : cases) {
        EXPECT_EQ(scene.addedStates[i].inView, c.inView) << c.name;
        EXPECT_EQ(scene.addedStates[i].inRange, c.inRange) << c.name;
        i++;
    }
}

// A square view is as high as wide, and a game may choose its field of view.
TEST_F(ObjectVisibility, AtTheLowerEdgeOfHighViews) {
    const int object = AddAddedCube({0, 12, 10}, 1);
    LookAt({0, 0, 0}, {0, 0, 1});
    SetPerspectiveFov(device, 105, 1);
    PrepareFrame();
    EXPECT_TRUE(scene.addedStates[object].inView);
    SetPerspectiveFov(device, 95, 1);
    PrepareFrame();
    EXPECT_FALSE(scene.addedStates[object].inView);
}

// World objects and navigation markers are shown to those who asked for them.
TEST_F(ObjectVisibility, NavigationMarkersByGroup) {
    const int marker = AddAddedCube({0, 0, 10}, 1);
    scene.addedObjects[marker]->name = "NAVADD0";
    scene.addedObjects[marker]->sceneId = 1;
    scene.partitionCells = {15, 13, 15, 15};
    LookAt({0, 0, 0}, {0, 0, 1});
    for (const auto& [group, isShown] : {std::pair(0, true), {1, false}, {8, true}, {-5, true}}) {
        scene.currentGroup = group;
        scene.addedStates[marker].inView = true;
        PrepareFrame();
        EXPECT_EQ(scene.addedStates[marker].inView, isShown) << group;
    }
    scene.addedStates[marker].inView = false;
    PrepareFrame();
    EXPECT_FALSE(scene.addedStates[marker].inView);
}

// Objects have the lights of their room. Outside the sun comes first, but it doesn't shine into
// gaps between rooms when there is no outside.
TEST_F(ObjectVisibility, LightsByRoom) {
    AddWorldCube(roomStatus, {0, 0, 10}, 10);
    const int inside = AddAddedCube({0, 0, 10}, 1);
    const int between = AddAddedCube({0, 0, 15.5f}, 1);
    const int outside = AddAddedCube({0, 0, 60}, 1);
    AddLamp({0, 0, 10}, {1, 1, 1}, 1, 6);
    LookAt({0, 0, 0}, {0, 0, 1});
    PrepareFrame();
    EXPECT_EQ(scene.addedStates[inside].room, 0);
    EXPECT_EQ(scene.addedStates[inside].lights[0], 0);
    EXPECT_EQ(scene.addedStates[outside].room, -1);
    EXPECT_EQ(scene.addedStates[outside].lights[0], daylightNumber);
    EXPECT_EQ(scene.addedStates[between].lights[0], daylightNumber);

    scene.addedStates[outside].visible = false;
    PrepareFrame();
    EXPECT_EQ(scene.addedStates[between].lights[0], 0);
    EXPECT_FALSE(scene.outdoorDaylight);
}

// The first lamp throws the object's shadow: it is the nearest one, not the room's best.
TEST_F(ObjectVisibility, NearestLampOfRoomComesFirst) {
    AddWorldCube(roomStatus, {0, 0, 10}, 10);
    const int left = AddAddedCube({-3, 0, 10}, 1);
    const int right = AddAddedCube({3, 0, 10}, 1);
    AddLamp({-4, 0, 10}, {1, 1, 1}, 1, 12);
    AddLamp({4, 0, 10}, {1, 1, 1}, 1, 12);
    LookAt({0, 0, 0}, {0, 0, 1});
    PrepareFrame();
    EXPECT_EQ(scene.addedStates[left].lights[0], 0);
    EXPECT_EQ(scene.addedStates[right].lights[0], 1);
}

// The ground stores two lamps for all of it, here far ones.
TEST_F(ObjectVisibility, WhatStandsOutsideTakesTheNearestLamps) {
    const int ground = AddWorldCube(exteriorStatus, {0, 51, 10}, 100);
    scene.worldObjects[ground]->lightSlots[0] = daylightNumber;
    const int cube = AddAddedCube({0, 0, 10}, 1);
    for (const float x : {-9.0f, -9.0f, -9.0f, 1.0f}) {
        AddLamp({x, -1, 10}, {1, 1, 1}, 1, 6);
    }
    LookAt({0, 0, 0}, {0, 0, 1});
    for (const bool allShadows : {false, true}) {
        scene.useStoredLights = allShadows;
        PrepareFrame();
        EXPECT_EQ(scene.addedStates[cube].room, ground);
        EXPECT_EQ(scene.addedStates[cube].lights, (ObjectLights{daylightNumber, 3, -1}));
    }
}

// They are looked for only once while nothing moves.
TEST_F(ObjectVisibility, RoomsOfWhatRestsFollowTheWorld) {
    const int room = AddWorldCube(roomStatus, {0, 0, 40}, 10);
    const int cube = AddAddedCube({0, 0, 10}, 1);
    Clone& clone = scene.clones.emplace_back();
    clone.kind = CloneKind::AddedObject;
    clone.source = cube;
    clone.position = {0, 0, 10};
    LookAt({0, 0, 0}, {0, 0, 1});
    for (const auto& [place, itsRoom] : {std::pair(40, -1), {10, room}, {40, -1}, {10, room}}) {
        scene.worldObjects[room]->z = static_cast<float>(place);
        PrepareFrame();
        PlaceClones(scene, scene);
        EXPECT_EQ(scene.addedStates[cube].room, itsRoom) << place;
        EXPECT_EQ(clone.insider, itsRoom) << place;
    }
    DeleteWorldObject(scene, room);
    UpdateObjectVisibility(scene);
    EXPECT_EQ(scene.addedStates[cube].room, -1);
}

// What stands beside the picture throws its shadow from where it is now.
TEST_F(ObjectVisibility, BesideThePicture) {
    const int block = AddAddedCube({11.5f, 0, 10}, 1);
    const int figure = AddWorldCube(solidStatus, {30, 0, 10}, 1);
    scene.worldSkeletons[figure] = std::make_unique<Skeleton>();
    LookAt({0, 0, 0}, {0, 0, 1});
    PrepareFrame();
    EXPECT_FALSE(scene.addedStates[block].inView);
    ASSERT_TRUE(scene.addedStates[block].inRange);
    EXPECT_EQ(scene.addedStates[block].matrix[12], 11.5f);
    EXPECT_EQ(scene.addedStates[block].lights[0], daylightNumber);
    EXPECT_FALSE(scene.worldStates[figure].inView);
    EXPECT_EQ(scene.worldStates[figure].matrix[12], 30);
}

// Doors turn about their hinges, and figures walk away from their origin: they are seen and lit
// where the picture shows them.
TEST_F(ObjectVisibility, WhatIsCarriedAwayFromItsPlace) {
    constexpr Vec3 way = {40, 0, 0}; // from beside the picture into it
    const auto giveKeys = [&](Object3D& mesh) {
        for (const float share : {0.0f, 1.0f}) {
            VertexKey& key = mesh.keys.emplace_back();
            for (const ObjectVertex& vertex : mesh.vertices) {
                key.vertices.push_back({Position(vertex) + way * share, vertex.normal});
            }
        }
    };
    const int door = AddAddedCube({-20, 0, 10}, 1), keyed = AddAddedCube({-40, 0, 10}, 1);
    for (ObjectVertex& vertex : scene.addedObjects[door]->vertices) {
        vertex.x -= 20;
    }
    giveKeys(*scene.addedObjects[keyed]);
    const int moved = AddWorldCube(exteriorStatus, {-40, 0, 10}, 1);
    const int figure = AddWorldCube(solidStatus, {-40, 0, 10}, 1);
    Skeleton& skeleton = *(scene.worldSkeletons[figure] = std::make_unique<Skeleton>());
    skeleton.root = 0;
    skeleton.skinned = 1;
    InitBone(skeleton, -1, 0);
    skeleton.keyMaxTranslation = {{}, way};
    for (const auto& [kind, source] :
         {std::pair(CloneKind::SkinnedWorldObject, figure), {CloneKind::KeyedAddedObject, keyed}}) {
        Clone& clone = scene.clones.emplace_back();
        clone.kind = kind;
        clone.source = source;
        clone.position = {-40, 0, 10};
    }
    const int lamp = AddLamp({0, -1, 10}, {1, 1, 1}, 1, 6);
    const auto isLit = [&](const ObjectLights& lights) {
        return std::ranges::count(lights, lamp) > 0;
    };
    LookAt({0, 0, 0}, {0, 0, 1});
    PrepareFrame();
    for (const bool isInView : {false, true, false}) {
        SCOPED_TRACE(isInView);
        scene.addedObjects[door]->ry = isInView ? 180.0f : 0.0f;
        scene.addedStates[keyed].morphKey1 = scene.addedStates[keyed].morphKey2 = isInView;
        scene.worldObjects[moved]->x = isInView ? 0.0f : -40.0f;
        skeleton.bones[0].translation = isInView ? way : Vec3();
        for (Clone& clone : scene.clones) {
            clone.keyA = clone.keyB = isInView;
        }
        scene.worldStates[moved].inView = true;
        UpdateObjectVisibility(scene);
        PlaceClones(scene, scene);
        EXPECT_EQ(scene.addedStates[door].inView, isInView);
        EXPECT_EQ(scene.addedStates[keyed].inView, isInView);
        EXPECT_EQ(scene.worldStates[moved].inView, isInView);
        EXPECT_EQ(scene.worldStates[figure].inView, isInView);
        EXPECT_EQ(scene.clones[0].visible, isInView);
        EXPECT_EQ(scene.clones[1].visible, isInView);
        if (isInView) {
            EXPECT_TRUE(isLit(scene.addedStates[door].lights));
            EXPECT_TRUE(isLit(scene.addedStates[keyed].lights));
            EXPECT_TRUE(isLit(scene.worldStates[figure].lights));
            EXPECT_TRUE(isLit(scene.clones[1].lights));
        }
    }
}

// Levels are built of stretched cubes: a wall is seen also where its middle is behind the eye.
TEST_F(ObjectVisibility, StretchedObjects) {
    const int object = AddAddedCube({}, 2);
    Clone& clone = scene.clones.emplace_back();
    clone.kind = CloneKind::AddedObject;
    clone.source = object;
    clone.position = {0, 0, -30};
    Object3D& mesh = *scene.addedObjects[object];
    mesh.placedByMatrix = true;
    LookAt({0, 0, 0}, {0, 0, 1});
    PrepareFrame();
    for (const float length : {1.0f, 40.0f}) {
        clone.scale = {1, 1, length};
        mesh.placementMatrix = Mat4();
        Mat4ScaleVec(mesh.placementMatrix, clone.scale);
        Mat4TranslateVec(mesh.placementMatrix, clone.position);
        UpdateObjectVisibility(scene);
        PlaceClones(scene, scene);
        EXPECT_EQ(clone.visible, length > 30);
        EXPECT_EQ(scene.addedStates[object].inView, length > 30);
    }
}
