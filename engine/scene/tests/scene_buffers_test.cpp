#include "engine/scene/scene_buffers.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include "engine/mesh/measures.h"
#include "engine/mesh/normals.h"
#include "engine/render/render_device.h"
#include "engine/scene/secondary_scene.h"
#include "engine/scene/tests/scene_fixture.h"

using testing::ElementsAre;

namespace {

// Nothing is drawn, so the effects are empty ones.
class SceneBuffers : public ::testing::Test {
protected:
    SceneBuffers() {
        scene.device = &device;
        scene.superRender = true;
        for (auto& effect : scene.effectSet.effects) {
            effect = std::make_shared<VertexBuffer>();
            effect->effect = std::make_shared<EffectObject>();
        }
    }

    Object3D& AddAddedBox() {
        auto box = std::make_unique<Object3D>();
        CreateBoxMesh(*box, 2, 2, 2);
        return *scene.addedObjects[AddAddedObject(scene, std::move(box))];
    }

    bool HasEffect(const VertexBuffer& buffer, std::string_view name) {
        return buffer.effect != nullptr &&
               buffer.effect == SceneEffectOf(scene.effectSet, name)->effect;
    }

    RenderDevice device;
    SceneRecord scene;
};

void AddKey(Object3D& object) {
    VertexKey& key = object.keys.emplace_back();
    for (const ObjectVertex& vertex : object.vertices) {
        key.vertices.push_back({Position(vertex), vertex.normal});
    }
}

} // namespace

TEST_F(SceneBuffers, AddedObjectsLookLikeTheirSettings) {
    struct Case {
        const char* name;
        void (*change)(Object3D&);
        AddedBufferMode mode;
        int flags;
        const char* effect;
        std::vector<std::string> textureNames; // of slots 1, 2, 5 and 6
        int texture2;
        int reflectionKind;
        int shadowFlags;
    };
    const auto normal = AddedBufferMode::Normal;
    const Case cases[] = {
        {"plain",
         [](Object3D&) {},
         normal,
         0x21008D,
         "EFFECT_SCRIPT_BUMP",
         {"Tex", "", "Bump", ""},
         448 + 7,
         0,
         0x20100D},
        {"without bumps",
         [](Object3D&) {},
         AddedBufferMode::WithoutBumps,
         0x21008D,
         "EFFECT_SCRIPT_BUMP",
         {"Tex", "", "Bump", ""},
         1023,
         0,
         0x20100D},
        {"blended",
         [](Object3D&) {},
         AddedBufferMode::Blend,
         0x21808D,
         "EFFECT_SCRIPT_BUMP",
         {"Tex", "", "Bump", ""},
         448 + 7,
         0,
         0x20100D},
        {"reflecting",
         [](Object3D& box) { box.faces[5].ref = 1; },
         normal,
         0x21008D,
         "EFFECT_SCRIPT_BUMP",
         {"Tex", "", "Bump", ""},
         448 + 7,
         1,
         0x20100D},
        {"keyed",
         AddKey,
         normal,
         0x121008D | bufferMorph,
         "EFFECT_SCRIPT_BUMP",
         {"Tex", "", "Bump", ""},
         448 + 7,
         0,
         0x128000D},
        {"glass",
         [](Object3D& box) { box.status = 4; },
         normal,
         0x20008D,
         "EFFECT_SCRIPT_REF",
         {"Tex", "", "", "Phong"},
         0,
         -1,
         0x20100D},
        {"keyed glass",
         [](Object3D& box) {
             AddKey(box);
             box.status = 4;
         },
         normal,
         0x128008D,
         "EFFECT_SCRIPT_REF_MORPH",
         {"Tex", "", "", "Phong"},
         0,
         -1,
         0x128000D},
        {"nearly glass",
         [](Object3D& box) { box.status = 5; },
         normal,
         0x21008D,
         "EFFECT_SCRIPT_BUMP",
         {"Tex", "Bump", "", ""},
         448 + 7,
         0,
         0x20100D},
        {"environment map",
         [](Object3D& box) {
             box.envMapped = true;
             for (ObjectFace& face : box.faces) {
                 face.nt2 = 12;
             }
         },
         normal,
         0x21008D,
         "EFFECT_SCRIPT_BUMP_ENVMAP_BASIC",
         {"Tex", "Env", "Bump", ""},
         12,
         -1,
         0x20100D},
        {"without shadow",
         [](Object3D& box) { box.status2 = 8; },
         normal,
         0x21008D,
         "EFFECT_SCRIPT_BUMP",
         {"Tex", "", "Bump", ""},
         448 + 7,
         0,
         0},
    };
    scene.glassTexture = 99;
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        Object3D& box = AddAddedBox();
        const int object = AddedObjectCount(scene) - 1;
        for (ObjectFace& face : box.faces) {
            face.nt = 7;
        }
        c.change(box);
        CreateAddedVertexBuffer(scene, object, c.mode);

        const AddedObjectState& state = scene.addedStates[object];
        ASSERT_NE(state.buffer, nullptr);
        EXPECT_EQ(state.buffer->flags, c.flags);
        EXPECT_EQ(state.buffer->indexCount, 36);
        EXPECT_TRUE(HasEffect(*state.buffer, c.effect));
        const auto& names = state.buffer->textureNames;
        EXPECT_THAT((std::vector{names[1], names[2], names[5], names[6]}),
                    testing::ElementsAreArray(c.textureNames));
        EXPECT_EQ(state.buffer->drawRanges.at(0).texture2, c.texture2);
        EXPECT_EQ(box.faces[0].nt2, box.envMapped ? 12 : 0) << "environment maps stay";
        EXPECT_EQ(state.reflectionKind, c.reflectionKind);
        EXPECT_EQ(state.shadowBuffer ? state.shadowBuffer->flags : 0, c.shadowFlags);
    }
}

TEST_F(SceneBuffers, LampsOfObjectsStayOn) {
    AddAddedBox();
    scene.addedStates[0].attachedLights[0].attenuation = 0.5f;
    CreateObjectBuffers(scene);
    CreateAddedVertexBufferDefault(scene, 0);
    EXPECT_EQ(scene.addedStates[0].attachedLights[0].attenuation, 0.5f);
}

TEST_F(SceneBuffers, HelpersHaveNoPicture) {
    for (const auto& [name, isHelper] :
         {std::pair("TAG", true), std::pair("MYNAV3", true), std::pair("TAG2", false)}) {
        Object3D& box = AddAddedBox();
        box.name = name;
        CreateAddedVertexBufferDefault(scene, AddedObjectCount(scene) - 1);
        const DrawRange& range = scene.addedStates.back().buffer->drawRanges.at(0);
        EXPECT_EQ(range.texture == noTexture && range.texture2 == noTexture, isHelper) << name;
        EXPECT_EQ(box.faces[0].nt, 0) << "the object keeps its textures";
    }
}

TEST_F(SceneBuffers, LowerDetailIsDrawnInstead) {
    Object3D& box = AddAddedBox();
    box.lod = std::make_unique<Object3D>();
    CreateBoxMesh(*box.lod, 1, 1, 1);
    box.lod->faces.resize(6);
    CreateAddedVertexBufferDefault(scene, 0);
    const VertexBuffer* lod = scene.addedStates[0].buffer->alternateBuffer.get();
    ASSERT_NE(lod, nullptr);
    EXPECT_EQ(lod->indexCount, 18);
    EXPECT_TRUE(HasEffect(*lod, "EFFECT_SCRIPT_BUMP"));
}

TEST_F(SceneBuffers, RecentredObjectsStayInPlace) {
    Object3D& box = AddAddedBox();
    for (ObjectVertex& vertex : box.vertices) {
        vertex.x += 5;
    }
    box.x = 100;
    box.ry = 90;
    TransformObjectVertices(box);
    const Vec3 before = box.vertices[3].calcPosition;
    CreateAddedVertexBuffer(scene, 0, AddedBufferMode::Recentred);
    EXPECT_NEAR(ObjectRadius(box), std::sqrt(3.0f), 1e-4f);
    TransformObjectVertices(box);
    EXPECT_NEAR(Vec3Length(box.vertices[3].calcPosition - before), 0, 1e-4f);
}

// Faces of two textures that share vertices at their edge.
TEST_F(SceneBuffers, NormalsForEachTexture) {
    Object3D& box = AddAddedBox();
    for (size_t i = 0; i < box.faces.size(); i++) {
        box.faces[i].nt = static_cast<int16_t>(i / 2);
    }
    AddKey(box);
    box.keys[0].vertices[0].position = {9, 9, 9};
    const Vec3 corner = Position(box.vertices[0]);
    box.status2 |= 16;
    CreateAddedVertexBufferDefault(scene, 0);
    EXPECT_TRUE(box.textureGroupNormals);
    const Vec3 normal = box.vertices[box.faces[0].n0].normal;
    EXPECT_NEAR(std::max({std::abs(normal.x), std::abs(normal.y), std::abs(normal.z)}), 1, 1e-5f);
    EXPECT_EQ(Position(box.vertices[0]), corner); // not the key's
    EXPECT_EQ(box.faces[4].tag, 0);

    box.status2 &= ~16;
    CreateAddedVertexBufferDefault(scene, 0);
    EXPECT_FALSE(box.textureGroupNormals);
}

TEST_F(SceneBuffers, WorldObjectsWithBonesOrKeys) {
    AddBox(scene, {0, 0, 0}, {1, 1, 1});
    AddBox(scene, {0, 0, 0}, {1, 1, 1});
    AddBox(scene, {0, 0, 0}, {1, 1, 1});
    scene.worldSkeletons[0] = std::make_unique<Skeleton>();
    scene.worldStates[0].secondTexture = 33;
    AddKey(*scene.worldObjects[1]);
    CreateObjectBuffers(scene);

    const WorldObjectState& skinned = scene.worldStates[0];
    EXPECT_EQ(skinned.buffer->flags, 0x21808D);
    EXPECT_TRUE(HasEffect(*skinned.buffer, "EFFECT_SCRIPT_BUMP2_BASIC"));
    EXPECT_EQ(skinned.buffer->drawRanges[0].texture2, 33);
    EXPECT_EQ(skinned.shadowBuffer->flags, 0x900D);
    EXPECT_TRUE(HasEffect(*skinned.shadowBuffer, "EFFECT_SCRIPT_SHADOWOBJTREE"));

    const WorldObjectState& keyed = scene.worldStates[1];
    EXPECT_EQ(keyed.buffer->effect, nullptr);
    EXPECT_EQ(keyed.buffer->keys.size(), 1);
    EXPECT_EQ(keyed.buffer->drawRanges[0].texture2, 448);
    EXPECT_TRUE(HasEffect(*keyed.shadowBuffer, "EFFECT_SCRIPT_SHADOW_MORPH"));

    EXPECT_EQ(scene.worldStates[2].buffer, nullptr); // its light is baked

    // Lit objects can have one buffer for both.
    scene.worldStates[2].buffer = scene.worldStates[2].shadowBuffer =
        std::make_shared<VertexBuffer>();
    FreeWorldVertexBuffers(scene, 2);
    EXPECT_EQ(scene.worldStates[2].shadowBuffer, nullptr);
    FreeWorldVertexBuffers(scene, 0);
    EXPECT_EQ(skinned.buffer, nullptr);
    CreateWorldVertexBuffer(scene, 0);
    EXPECT_EQ(skinned.buffer->flags, 0x21808D);
}

TEST_F(SceneBuffers, OnlyChangedObjectsGetNewBuffers) {
    constexpr int count = 100;
    for (int i = 0; i < count; i++) {
        AddAddedBox().x = static_cast<float>(i);
    }
    AddAddedObject(scene, std::make_unique<Object3D>()); // without faces
    CreateObjectBuffers(scene);
    std::vector<VertexBuffer*> before;
    for (const AddedObjectState& state : scene.addedStates) {
        before.push_back(state.buffer.get());
    }
    EXPECT_EQ(before[count], nullptr);
    EXPECT_EQ(scene.addedStates[7].buffer->retainedVertices,
              scene.addedStates[8].buffer->retainedVertices);

    // Both the old and the new buffers live, so that none has the place of another.
    const std::shared_ptr<VertexBuffer> kept[] = {
        scene.addedStates[3].buffer, scene.addedStates[5].buffer, scene.addedStates[9].buffer};
    scene.addedObjects[3]->changed = true;
    scene.addedObjects[5]->status = 4;
    FreeAddedVertexBuffers(scene, 9);
    CreateObjectBuffers(scene);
    for (int i = 0; i < count; i++) {
        const bool isNew = i == 3 || i == 5 || i == 9;
        EXPECT_EQ(scene.addedStates[i].buffer.get() != before[i], isNew) << i;
    }
}

TEST_F(SceneBuffers, InstancesShareTheirSource) {
    AddAddedBox();
    AddAddedBox().x = 10;
    scene.addedObjects[0]->impostorIndex = 1;
    scene.addedObjects[1]->status2 = 8 + 2;
    scene.addedObjects[1]->faces[0].ref = 1;
    CreateAddedVertexBufferDefault(scene, 0);
    CreateAddedVertexBufferDefault(scene, 1);
    RebuildObjectBuffersAll(scene);
    const AddedObjectState& instance = scene.addedStates[0];
    const AddedObjectState& source = scene.addedStates[1];
    EXPECT_EQ(instance.buffer, source.buffer);
    EXPECT_EQ(instance.reflectionKind, 1);
    EXPECT_EQ(scene.addedObjects[0]->status2, 8 + 2);

    FreeAddedVertexBuffers(scene, 0);
    EXPECT_NE(instance.buffer, nullptr);
    FreeAddedVertexBuffers(scene, 1);
    EXPECT_EQ(source.buffer, nullptr);
    EXPECT_NE(instance.buffer, nullptr); // until the refresh
    CreateAddedVertexBufferDefault(scene, 1);
    UpdateAddedObjectsFrom(scene, 1);
    EXPECT_EQ(instance.buffer, source.buffer);
}

TEST_F(SceneBuffers, FormerInstancesShowThemselves) {
    AddAddedBox();
    AddAddedBox();
    CreateObjectBuffers(scene);
    for (const int source : {1, -1}) {
        scene.addedObjects[0]->impostorIndex = source;
        CreateObjectBuffers(scene);
        EXPECT_EQ(scene.addedStates[0].buffer == scene.addedStates[1].buffer, source == 1);
    }
}

TEST_F(SceneBuffers, RefreshAfterEdits) {
    AddBox(scene, {0, 0, 0}, {10, 4, 10});
    Object3D& box = AddAddedBox();
    box.extraChild = std::make_unique<Object3D>();
    scene.worldObjects[0]->x = 50;
    box.x = 50;
    RebuildObjectBuffersAll(scene);
    EXPECT_THAT(scene.worldObjects[0]->calcBox, ElementsAre(45, 55, -2, 2, -5, 5));
    EXPECT_THAT(box.calcBox, ElementsAre(49, 51, -1, 1, -1, 1));
    EXPECT_EQ(box.worldIndex, 0);
    EXPECT_EQ(box.extraChild, nullptr);

    // A refresh of added objects leaves the lights of the world alone.
    scene.worldObjects[0]->lightSlots[0] = 5;
    RebuildObjectBuffers(scene, 0);
    EXPECT_EQ(scene.worldObjects[0]->lightSlots[0], 5);
}

TEST_F(SceneBuffers, ShadowVolumesCanBeSwitched) {
    AddAddedBox();
    AddAddedBox().status2 = 8;
    AddAddedBox().impostorIndex = 0;
    SecondaryScene secondary;
    secondary.scene = std::make_shared<SceneRecord>();
    secondary.scene->device = &device;
    secondary.scene->superRender = true;
    auto box = std::make_unique<Object3D>();
    CreateBoxMesh(*box, 1, 1, 1);
    AddAddedObject(*secondary.scene, std::move(box));
    RegisterSecondaryScene(scene, secondary);

    scene.shadersMethod = {2, 2, 2};
    CreateObjectBuffers(scene);
    EXPECT_EQ(scene.addedStates[0].shadowBuffer, nullptr);

    CreateAllEdgeBuffers(scene);
    const std::shared_ptr<VertexBuffer> shadow = scene.addedStates[0].shadowBuffer;
    ASSERT_NE(shadow, nullptr);
    EXPECT_GT(shadow->indexCount, 0);
    EXPECT_EQ(scene.addedStates[1].shadowBuffer, nullptr);
    EXPECT_EQ(scene.addedStates[2].shadowBuffer, shadow);
    EXPECT_NE(secondary.scene->addedStates[0].shadowBuffer, nullptr);
    EXPECT_EQ(SceneEffectOf(secondary.scene->effectSet, "EFFECT_SCRIPT_BUMP"),
              SceneEffectOf(scene.effectSet, "EFFECT_SCRIPT_BUMP"));
    CreateAllEdgeBuffers(scene);
    EXPECT_EQ(scene.addedStates[0].shadowBuffer, shadow);

    FreeAllEdgeBuffers(scene);
    EXPECT_EQ(scene.addedStates[0].shadowBuffer, nullptr);
    EXPECT_EQ(scene.addedStates[2].shadowBuffer, nullptr);
    EXPECT_EQ(secondary.scene->addedStates[0].shadowBuffer, nullptr);

    scene.superRender = false;
    CreateAllEdgeBuffers(scene);
    EXPECT_EQ(scene.addedStates[0].shadowBuffer, nullptr);
}

TEST_F(SceneBuffers, FirstTextureWithFog) {
    Object3D& box = AddAddedBox();
    for (const int slot : {3, 4, 5}) {
        scene.textureSlots[slot].used = slot != 5;
        scene.textureSlots[slot].storedFlags = 1;
    }
    EXPECT_EQ(FindFirstFogTextureFace(scene, box), -1);
    box.faces[0].nt = -1;
    box.faces[1].nt = 5;
    box.faces[2].nt = 4;
    box.faces[2].ref = 1;
    box.faces[3].nt = 3;
    EXPECT_EQ(FindFirstFogTextureFace(scene, box), 3);
}
