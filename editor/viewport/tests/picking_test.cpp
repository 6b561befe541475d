#include "editor/viewport/picking.h"

#include <gtest/gtest.h>

#include "engine/mesh/normals.h"
#include "engine/scene/tests/scene_fixture.h"
#include "engine/scene/vegetation_object.h"

namespace {

const PickRay forward = {{0, 0, 0}, {0, 0, 1000}};

std::unique_ptr<Object3D> MakeBox(float z, float size) {
    auto box = std::make_unique<Object3D>();
    CreateBoxMesh(*box, size, size, size);
    ComputeVertexNormals(*box);
    box->z = z;
    return box;
}

// The eye stands in a room. In front of it are an added object and a part of the exterior.
struct Picking : ::testing::Test {
    Picking() {
        room = AddInwardBox(scene, {}, {100, 100, 100}, 0);
        mass = AddInwardBox(scene, {0, 0, 20}, {2, 2, 2}, exterior);
        added = AddAddedObject(scene, MakeBox(10, 2));
    }

    SceneRecord scene;
    int room = -1, mass = -1, added = -1;
    std::vector<std::string> journal;
};

} // namespace

TEST_F(Picking, ClicksSelectWhatIsSeen) {
    struct Case {
        const char* what;
        PickFilter filter;
        int object;
        bool isAdded;
        float z;
        bool takesThings; // the face is one that tools put something on
    };
    for (const Case& c : {
             Case{"added object", {}, added, true, 9, true},
             {"while pasting", {.pasteMode = true}, mass, false, 19, false},
             {"only the room",
              {.drawPlainObjects = false, .pasteMode = true},
              room,
              false,
              50,
              true},
             {"only world objects", {.multiSelectionMode = true}, mass, false, 19, false},
             {"no world objects",
              {.drawEmptyObjects = false, .drawPlainObjects = false, .pasteMode = true},
              -1,
              false,
              0,
              false},
         }) {
        const Picked picked = ToggleAddedUnderCursor(scene, forward, c.filter, false, journal);
        EXPECT_EQ(picked.object, c.object) << c.what;
        EXPECT_EQ(picked.pickedTableAdded, c.isAdded) << c.what;
        EXPECT_NEAR(picked.grabPoint.z, c.z, 1e-3f) << c.what;
        EXPECT_EQ(picked.pickedPoint.has_value(), c.takesThings) << c.what;
    }
    EXPECT_FALSE(scene.editTargetAdded);
    for (int click = 0; click < 2; click++) {
        EXPECT_EQ(ToggleAddedUnderCursor(scene, forward, {}, true, journal).pickHitList.size(), 3u);
        EXPECT_TRUE(scene.editTargetAdded);
    }
    EXPECT_EQ(journal, std::vector<std::string>{"TOGGLE ADDED"});

    // Markers are hidden from games, but have to be edited. Objects of other groups are left out.
    scene.addedStates[added].visible = scene.worldStates[mass].visible = false;
    EXPECT_TRUE(ToggleAddedUnderCursor(scene, forward, {}, false, journal).pickedTableAdded);
    scene.addedObjects[added]->sceneId = 2;
    scene.partitionCells[0] = 1 + 2 + 8;
    EXPECT_EQ(PickObjectForPlacing(scene, forward, {}).object, mass);
    scene.worldObjects[mass]->sceneId = 2;
    EXPECT_EQ(PickObjectForPlacing(scene, forward, {}).object, room);
}

TEST_F(Picking, CloudsOfPointsHideWhatStandsBeforeThem) {
    Object3D& cloud = *scene.worldObjects[mass];
    cloud.faces.clear();
    const Picked picked =
        ToggleAddedUnderCursor(scene, forward, {.pasteMode = true}, true, journal);
    EXPECT_EQ(picked.object, mass);
    EXPECT_EQ(picked.grabPoint.z, 20);
    EXPECT_EQ(PickWorldObjectForPlacing(scene, forward, {}).object, room);
}

TEST_F(Picking, BrushesReachWhateverIsSeen) {
    scene.selectedObjectIndex[0] = mass;
    EXPECT_NEAR(PickPointUnderCursor(scene, forward).grabPoint.z, 19, 1e-3f);
    EXPECT_EQ(PickPointUnderCursorExceptTexture(scene, forward, 0).object, -1);
    EXPECT_EQ(PickObjectUnderCursor(scene, forward, {}).object, mass);
    const PickFilter cut = {.isLeftOut = [this](ObjectRef object) { return object.index == mass; }};
    EXPECT_EQ(PickObjectUnderCursor(scene, forward, cut).object, room);
    scene.worldObjects[mass]->z = 900;
    EXPECT_EQ(PickPointUnderCursor(scene, forward).object, mass);
    EXPECT_EQ(PickCurrentObjectHits(scene, forward).object, mass);
    EXPECT_EQ(PickObjectUnderCursor(scene, forward, {}).object, room);
    scene.selectedObjectIndex[0] = 77;
    EXPECT_EQ(PickPointUnderCursor(scene, forward).object, -1);
    EXPECT_EQ(PickGivenObjectUnderCursor(5, *MakeBox(10, 2), forward, -1).grabPoint.z, 11);
}

TEST_F(Picking, HitsOfEitherKindWhateverIsEdited) {
    scene.selectedObjectIndex[0] = 0;
    for (const bool isAdded : {false, true}) {
        scene.editTargetAdded = isAdded;
        EXPECT_NEAR(PickAddedObjectHits(scene, forward).grabPoint.z, 9, 1e-3f);
        EXPECT_NEAR(PickWorldObjectHits(scene, forward).grabPoint.z, 50, 1e-3f);
    }
}

// An instance has no faces of its own, and may be turned by a matrix alone.
TEST_F(Picking, ObjectsAreMetWhereTheyAreDrawn) {
    scene.addedObjects[added]->x = 50;
    auto instance = std::make_unique<Object3D>();
    instance->impostorIndex = added;
    instance->placedByMatrix = true;
    Mat4RotateEulerDegrees(instance->placementMatrix, 0, 45, 0);
    Mat4Translate(instance->placementMatrix, 0, 0, 12);
    const int number = AddAddedObject(scene, std::move(instance));
    const Picked picked = PickObjectForPlacing(scene, forward, {});
    EXPECT_EQ(picked.object, number);
    EXPECT_NEAR(picked.grabPoint.z, 12 - std::sqrt(2.0f), 1e-3f);
    EXPECT_EQ(PickObjectForPlacing(scene, forward, {.hideAddedInstances = true}).object, mass);

    // A figure that bends out of its radius.
    auto skeleton = std::make_unique<Skeleton>();
    InitBone(*skeleton, -1, 0).translation = {-4, 0, 0};
    skeleton->root = 0;
    skeleton->skinned = 1;
    scene.worldSkeletons[mass] = std::move(skeleton);
    scene.worldObjects[mass]->x = 4;
    scene.worldObjects[mass]->radius = 1.8f;
    EXPECT_EQ(PickObjectForPlacing(scene, forward, {.hideAddedInstances = true}).object, mass);
}

TEST_F(Picking, TransparentPixelsAreLookedThrough) {
    scene.selectedObjectIndex[0] = mass;
    SceneTextureSlot& slot = scene.textureSlots[0];
    slot.used = true;
    EXPECT_EQ(PickCurrentObjectOpaqueHits(scene, forward).object, mass) << "no pixels";
    ASSERT_TRUE(CreateImage(slot.picture.EditHeld(), 2, 2));
    FillImageAlpha(slot.picture.EditHeld(), 16);
    EXPECT_EQ(PickCurrentObjectOpaqueHits(scene, forward).object, -1);
    FillImageAlpha(slot.picture.EditHeld(), 17);
    EXPECT_EQ(PickCurrentObjectOpaqueHits(scene, forward).object, mass);
}

TEST_F(Picking, Plants) {
    for (const float z : {30.0f, 10.0f}) {
        auto plant = std::make_shared<VegetationObject>();
        plant->levelMeshes[1] = MakeBox(0, 2);
        plant->position = {0, 0, z};
        scene.vegetals.push_back({.displayed = plant});
    }
    scene.vegetals.emplace_back();
    const Picked picked = PickVegetalUnderCursor(scene, forward);
    EXPECT_EQ(picked.object, 1);
    EXPECT_NEAR(picked.grabPoint.z, 9, 1e-3f);
    EXPECT_EQ(picked.pickHitList.size(), 2u);
}

TEST(PickingAlongLines, PlacesTheObject) {
    const auto box = MakeBox(0, 2);
    const auto distance = [&](const Vec3& scale) {
        return FarthestHitAlongLine({}, *box, {0, 0, 5}, {0, 0, 1}, {0, 90, 0}, scale);
    };
    EXPECT_NEAR(distance({1, 1, 1}), 106, 1e-2f);
    EXPECT_NEAR(distance({3, 1, 1}), 108, 1e-2f);
    EXPECT_EQ(distance({0, 0, 0}), 0);

    TransformObjectVertices(*box);
    int front = 0, back = 0;
    for (const ObjectFace& face : box->faces) {
        front += SegmentHitsFaceSided(*box, 1, {0.1f, 0.2f, -5}, {0.1f, 0.2f, 0}, face) ? 1 : 0;
        back += SegmentHitsFaceSided(*box, -1, {0.1f, 0.2f, 0}, {0.1f, 0.2f, -5}, face) ? 1 : 0;
    }
    EXPECT_EQ(front, 1);
    EXPECT_EQ(back, 1);
}
