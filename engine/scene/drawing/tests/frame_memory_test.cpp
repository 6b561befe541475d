// Frames remember rooms and shade, and keep a map of the rooms. No edit may make that show.

#include <gtest/gtest.h>

#include "engine/geometry/tests/random_places.h"
#include "engine/render/device_matrices.h"
#include "engine/scene/derived_data.h"
#include "engine/scene/drawing/clone_draws.h"
#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/drawing/scene_frame.h"
#include "engine/scene/light_shadows.h"
#include "engine/scene/room_lookups.h"
#include "engine/scene/scene_bounds.h"
#include "engine/scene/scene_settings.h"
#include "engine/scene/tests/scene_fixture.h"

namespace {

constexpr float worldReach = 30;

// Those with the same seed are the same, and so are their edits.
struct RandomScene {
    RenderDevice device;
    SceneRecord scene;
    DrawingState state;
    RandomPlaces random;
    int statusCount; // 2: there is no exterior

    explicit RandomScene(uint32_t seed) : random{{seed}}, statusCount(seed % 3 == 0 ? 2 : 3) {
        scene.device = &device;
        SetProjectionForSize(device, 1920, 1080);
        for (int i = 0; i < 40; i++) {
            AddRoom();
            AddThing();
            AddClone();
            SetLight(device, i, Place(), 1, 1, 1, 0.5f, random.Between(1, 15));
            device.lightCount = ++scene.lightCount;
        }
        ComputeObjectBounds(scene);
        ComputeAddedObjectBounds(scene);
        BuildWorldBspForScene(scene);
    }

    Vec3 Place() { return random.Place(worldReach); }

    void AddRoom() {
        const Vec3 size = {random.Between(1, 20), random.Between(1, 8), random.Between(1, 20)};
        const Vec3 place = Place();
        const int room = AddInwardBox(scene, place, size, random.Below(statusCount));
        scene.worldObjects[room]->lightSlots[0] = random.Below(2) ? daylightNumber : room % 8;
    }
    void AddThing() {
        auto box = std::make_unique<Object3D>();
        CreateBoxMesh(*box, 1, 1, 1);
        box->status2 = 2 * random.Below(2);
        MoveAnywhere(*box);
        AddAddedObject(scene, std::move(box));
    }
    void AddClone() {
        scene.clones.push_back({.source = random.Below(AddedObjectCount(scene)),
                                .kind = CloneKind::AddedObject,
                                .position = Place()});
    }
    void MoveAnywhere(Object3D& object) {
        const Vec3 place = Place();
        object.x = place.x;
        object.y = place.y;
        object.z = place.z;
    }

    // Most of them tell nobody.
    void Edit() {
        const int room = random.Below(WorldObjectCount(scene));
        const int thing = random.Below(AddedObjectCount(scene));
        Object3D& mesh = *scene.worldObjects[room];
        const std::function<void()> edits[] = {
            [&] { AddRoom(); },
            [&] { AddThing(); },
            [&] { AddClone(); },
            [&] { DeleteWorldObject(scene, room); },
            [&] { DeleteAddedObject(scene, thing); },
            [&] { DeleteSceneLight(scene, room); },
            [&] { MoveAnywhere(mesh); },
            [&] { MoveAnywhere(*scene.addedObjects[thing]); },
            [&] { scene.clones[thing % scene.clones.size()].position = Place(); },
            [&] { device.lights[room].position = Place(); },
            [&] { mesh.status = random.Below(statusCount); },
            [&] { mesh.lightSlots[0] = thing % 8; },
            [&] { scene.worldSkeletons[room] = std::make_unique<Skeleton>(); },
            [&] { scene.shadersMethod[0] = random.Below(4); },
            [&] { BuildWorldBspForScene(scene); },
            [&] {
                TransformObjectVertices(mesh);
                ComputeObjectBounds(scene);
            },
            [&] {
                for (ObjectVertex& vertex : scene.addedObjects[thing]->vertices) {
                    vertex.y += 3;
                }
                ComputeAddedObjectBounds(scene);
            },
        };
        edits[random.Below(std::size(edits))]();
    }

    void Look() {
        const Vec3 eye = random.Place(2 * worldReach);
        SetSceneCamera(scene, eye, Place());
        device.viewMatrix = scene.viewMatrix;
        for (WorldObjectState& object : scene.worldStates) {
            object.inView = true;
        }
        ComputeVisibleLights(scene);
    }

    // Without a map or a tree, and with nothing that earlier frames found.
    void PlacePlainly() {
        scene.worldBoxes.reset();
        for (AddedObjectState& object : scene.addedStates) {
            object.foundRoom = {};
        }
        for (Clone& clone : scene.clones) {
            clone.insiderDirty = true;
        }
        UpdateObjectVisibility(scene);
        PlaceClones(scene, scene);
    }

    // Room and lights of all that is seen.
    std::vector<std::array<int, 4>> Results() const {
        std::vector<std::array<int, 4>> results;
        const auto note = [&](bool isSeen, int room, const ObjectLights& lights) {
            if (isSeen) {
                results.push_back({room, lights[0], lights[1], lights[2]});
            }
        };
        for (const ObjectFrame& object : scene.worldStates) {
            note(object.inView, object.room, object.lights);
        }
        for (const ObjectFrame& object : scene.addedStates) {
            note(object.inRange, object.room, object.lights);
        }
        for (const Clone& clone : scene.clones) {
            note(clone.shadowVisible, clone.insider, clone.lights);
        }
        return results;
    }
};

} // namespace

TEST(FrameMemory, EditsBetweenFrames) {
    for (uint32_t seed = 1; seed <= 12; seed++) {
        const auto quick = std::make_unique<RandomScene>(seed);
        const auto plain = std::make_unique<RandomScene>(seed);
        for (int frame = 0; frame < 100; frame++) {
            for (RandomScene* each : {quick.get(), plain.get()}) {
                each->Edit();
                each->Look();
            }
            ScenePass pass(quick->state, quick->scene);
            PlaceContents(pass, pass.scene);
            plain->PlacePlainly();
            ASSERT_EQ(quick->Results(), plain->Results()) << "seed " << seed << ", frame " << frame;
        }
    }
}

// Each scene counts its versions from 0.
TEST(FrameMemory, CloneInTwoWorlds) {
    const auto first = std::make_unique<RandomScene>(1), second = std::make_unique<RandomScene>(2);
    ASSERT_EQ(first->scene.roomsVersion, second->scene.roomsVersion);
    for (Clone& clone : first->scene.clones) {
        clone.forceDraw = 888; // seen anywhere
    }
    for (RandomScene* world : {first.get(), second.get()}) {
        PlaceClones(first->scene, world->scene);
        for (const Clone& clone : first->scene.clones) {
            EXPECT_EQ(clone.insider, FindWorldObjectInsider(world->scene, clone.position));
        }
    }
}

TEST(FrameMemory, ShadeGoesWithBakedLight) {
    RenderDevice device;
    SceneRecord scene;
    DrawingState state;
    scene.device = &device;
    scene.lightDirection = {0, 1, 0};
    scene.shadersMethod[0] = 0;
    const int roof = AddInwardBox(scene, {0, -10, 0}, {8, 1, 8}, exteriorStatus);
    scene.worldObjects[roof]->lightSlots[0] = daylightNumber;
    AddNumberedObjects(scene, 0, 1);
    scene.addedObjects[0]->status2 = 2;
    scene.clones.push_back({.source = 0, .kind = CloneKind::AddedObject, .forceDraw = 888});
    ComputeObjectBounds(scene);
    BuildWorldBspForScene(scene);

    ScenePass pass(state, scene);
    PlaceContents(pass, pass.scene);
    EXPECT_EQ(scene.clones[0].lights[0], -1);
    FreeSceneDerivedData(scene);
    PlaceContents(pass, pass.scene);
    EXPECT_EQ(scene.clones[0].lights[0], daylightNumber);
}
