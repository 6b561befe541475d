#include "engine/scene/updating/scene_update.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstring>

#include "engine/render/render_device.h"
#include "engine/render/vertex_buffer.h"
#include "engine/scene/derived_data.h"
#include "engine/scene/scene_bounds.h"
#include "engine/scene/tests/scene_fixture.h"

using testing::ElementsAre;

namespace {

// Three rooms in a row, a figure, and three added boxes, the last an instance of the first.
struct UpdatedScene {
    UpdatedScene() {
        scene.device = &device;
        for (const float x : {0.0f, 4.0f, 8.0f}) {
            AddInwardBox(scene, {x, 0, 0}, {4, 4, 4}, roomStatus);
        }
        AddBox(scene, {}, {1, 1, 1}, solidStatus);
        scene.worldSkeletons[3] = std::make_unique<Skeleton>();
        for (int i = 0; i < 3; i++) {
            auto box = std::make_unique<Object3D>();
            CreateBoxMesh(*box, 1, 1, 1);
            AddAddedObject(scene, std::move(box));
        }
        scene.addedObjects[1]->status2 |= 16; // making its buffer computes normals
        scene.addedObjects[2]->objectText = "IMPOSTOR 0";
        UpdateScene(scene);
    }

    RenderDevice device;
    SceneRecord scene;
};

constexpr ObjectRef World(int index) {
    return {false, index};
}
constexpr ObjectRef Added(int index) {
    return {true, index};
}

} // namespace

TEST(SceneUpdate, OnlyWhatChanged) {
    struct Case {
        const char* name;
        void (*edit)(SceneRecord&);
        std::vector<ObjectRef> measured, rebuilt;
    };
    const Case cases[] = {
        {"nothing", [](SceneRecord&) {}, {}, {}},
        {"room", [](SceneRecord& s) { s.worldObjects[1]->changed = true; }, {World(1)}, {World(1)}},
        {"figure",
         [](SceneRecord& s) { s.worldObjects[3]->changed = true; },
         {World(3)},
         {World(3)}},
        {"added",
         [](SceneRecord& s) { s.addedObjects[1]->changed = true; },
         {Added(1)},
         {Added(1)}},
        {"moved room", [](SceneRecord& s) { s.worldObjects[2]->ry = 5; }, {World(2)}, {}},
        {"moved added", [](SceneRecord& s) { s.addedObjects[0]->x = 5; }, {Added(0)}, {}},
        {"smoothing", [](SceneRecord& s) { s.worldStates[0].smoothing = 0; }, {}, {World(0)}},
        {"lost bones", [](SceneRecord& s) { s.worldSkeletons[3].reset(); }, {World(3)}, {World(3)}},
        {"no instance",
         [](SceneRecord& s) { s.addedObjects[2]->objectText = ""; },
         {Added(2)},
         {Added(2)}},
        {"deleted", [](SceneRecord& s) { DeleteWorldObject(s, 0); }, {}, {}},
        {"replaced",
         [](SceneRecord& s) {
             *s.worldObjects[0] = std::move(*CopyWholeObject(*s.worldObjects[1]));
         },
         {World(0)},
         {World(0)}},
        {"buffers let go",
         FreeSceneDerivedData,
         {},
         {World(0), World(1), World(2), World(3), Added(0), Added(1)}},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        UpdatedScene updated;
        SceneRecord& scene = updated.scene;
        const auto otherBuffer = scene.worldStates[2].buffer;
        c.edit(scene);
        const SceneUpdate update = UpdateScene(scene);
        EXPECT_EQ(update.measured, c.measured);
        EXPECT_EQ(update.rebuilt, c.rebuilt);
        EXPECT_EQ(scene.worldStates[2].buffer != otherBuffer,
                  std::ranges::count(c.rebuilt, World(2)));
        EXPECT_FALSE(scene.worldObjects[1]->changed);

        const SceneUpdate again = UpdateScene(scene);
        EXPECT_TRUE(again.measured.empty() && again.rebuilt.empty());
    }
}

TEST(SceneUpdate, OthersFollow) {
    UpdatedScene updated;
    SceneRecord& scene = updated.scene;
    scene.worldObjects[2]->x = -4;
    scene.addedObjects[1]->x = -4;
    scene.addedObjects[1]->name = "NAV2";
    scene.addedObjects[0]->vertices[0].y = -9;
    scene.addedObjects[0]->faces[0].mark = 1;
    scene.addedObjects[0]->changed = true;
    UpdateScene(scene);

    EXPECT_EQ(scene.addedObjects[1]->worldIndex, 2);
    EXPECT_EQ(scene.worldObjects[2]->collisionSource, 1);
    EXPECT_EQ(scene.addedObjects[2]->calcBox[2], -9);
    EXPECT_EQ(scene.addedStates[2].buffer, scene.addedStates[0].buffer);
    EXPECT_EQ(scene.addedObjects[0]->faces[0].mark, 1);

    std::vector<std::vector<int>> neighbours;
    for (const WorldObjectState& state : scene.worldStates) {
        neighbours.push_back(state.neighbours);
    }
    EXPECT_THAT(neighbours[2], ElementsAre(0));
    ComputeObjectBounds(scene);
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        EXPECT_EQ(scene.worldStates[i].neighbours, neighbours[i]) << i;
    }
}

TEST(SceneUpdate, DeviceFollowsTheLamps) {
    UpdatedScene updated;
    SceneRecord& scene = updated.scene;
    scene.lights[0].fixed = {.position = {8, 0, 0}, .color = {1, 1, 1}, .range = 5, .active = true};
    scene.lightCount = 1;
    UpdateScene(scene);
    EXPECT_EQ(updated.device.lightCount, 1);
    EXPECT_TRUE(updated.device.lights[0].active);
    EXPECT_EQ(scene.worldObjects[2]->lightSlots[0], 0);

    updated.device.lights[0].position.x = 7; // as a script moves it
    UpdateScene(scene);
    EXPECT_EQ(updated.device.lights[0].position.x, 7);

    scene.lightCount = 0;
    UpdateScene(scene);
    EXPECT_EQ(updated.device.lightCount, 0);
    EXPECT_FALSE(updated.device.lights[0].active);
    EXPECT_EQ(scene.worldObjects[2]->lightSlots[0], -1);
}

// Edits of normals alone leave the copy.
TEST(SceneUpdate, BakedLightFollowsTheNormalsOfObjects) {
    UpdatedScene updated;
    SceneRecord& scene = updated.scene;
    scene.superRender = true;
    scene.worldStates[0].precalculated = DuplicateObject3D(*scene.worldObjects[0]);
    for (const uint8_t smoothing : {0, 1}) {
        scene.worldStates[0].smoothing = smoothing;
        UpdateScene(scene);
        scene.worldObjects[0]->changed = true;
        EXPECT_EQ(UpdateScene(scene).rebuilt.size(), 1);
        EXPECT_TRUE(UpdateScene(scene).rebuilt.empty());
    }
}

// Until its light is baked again, an edited object is shaded as it was: seams of its map don't
// show.
TEST(SceneUpdate, SmoothObjectsWithoutBakedLightKeepTheirNormals) {
    UpdatedScene updated;
    Object3D& room = *updated.scene.worldObjects[0];
    const Vec3 computed = room.vertices[1].normal, own = {0.6f, 0, 0.8f};
    room.vertices[0].normal = own;
    room.vertices[1].normal = {}; // as scripts may leave it
    room.changed = true;
    UpdateScene(updated.scene);
    const VertexBuffer& buffer = *updated.scene.worldStates[0].buffer;
    for (const auto& [vertex, normal] : {std::pair{0, own}, {1, computed}}) {
        Vec3 shown;
        std::memcpy(&shown,
                    &buffer.retainedVertices[vertex * buffer.format.stride + buffer.format.normal],
                    sizeof(shown));
        EXPECT_LT(Vec3Length(shown - normal), 1e-5f) << vertex;
    }
}

TEST(SceneUpdate, SmoothPreviewsFollowTheirObjects) {
    UpdatedScene updated;
    Object3D& room = *updated.scene.worldObjects[0];
    room.derivedMode = simpleSmoothPreview;
    UpdateScene(updated.scene);
    ASSERT_NE(room.derivedMesh, nullptr);
    EXPECT_EQ(FaceCount(*room.derivedMesh), 4 * FaceCount(room));
    const Object3D* const shown = room.derivedMesh.get();
    UpdateScene(updated.scene);
    EXPECT_EQ(room.derivedMesh.get(), shown);
    room.faces.pop_back();
    room.changed = true;
    UpdateScene(updated.scene);
    EXPECT_EQ(FaceCount(*room.derivedMesh), 4 * FaceCount(room));
    room.derivedMode = 0;
    UpdateScene(updated.scene);
    EXPECT_EQ(room.derivedMesh, nullptr);
}

// Whichever edit changed the text, or gave the object another texture.
TEST(SceneUpdate, TextsOfObjectsChooseHowTexturesAreShown) {
    UpdatedScene updated;
    SceneRecord& scene = updated.scene;
    for (const int slot : {3, 4}) {
        ImageBuffer picture;
        ASSERT_TRUE(CreateImage(picture, 2048, 2048));
        ASSERT_TRUE(TextureImageSet(scene, slot, picture, {}));
    }
    const auto show = [&](int16_t texture, const char* text) {
        Object3D& object = *scene.addedObjects[0];
        object.objectText = text;
        object.faces[0].nt = texture;
        object.changed = true;
        UpdateScene(scene);
        return std::vector{scene.textureSlots[3].preview.width,
                           scene.textureSlots[4].preview.width};
    };
    EXPECT_THAT(show(3, ""), ElementsAre(0, 0));
    EXPECT_THAT(show(3, "TEXTURE COMPRESSED"), ElementsAre(512, 0));
    EXPECT_THAT(show(4, "TEXTURE COMPRESSED"), ElementsAre(0, 512));
    EXPECT_THAT(show(4, ""), ElementsAre(0, 0));
}
