#include "engine/scene/drawing/clone_draws.h"

#include <set>

#include "engine/animation/bone_pose.h"
#include "engine/render/batch_2d.h"
#include "engine/render/object_buffers.h"
#include "engine/scene/drawing/object_draws.h"
#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/drawing/scene_contents.h"
#include "engine/scene/drawing/tests/drawing_test.h"
#include "engine/scene/light_shadows.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/scene_buffers.h"
#include "engine/scene/scene_settings.h"
#include "engine/shapes/primitives.h"

namespace {

// The eye looks along z from the middle of a room with a lamp. The sources of the clones stand
// outside.
class CloneDraws : public DrawingTest {
protected:
    void SetUp() override {
        DrawingTest::SetUp();
        UseMethod(0);
        LookAt({0, 0, 0}, {0, 0, 1});
        AddWorldCube(roomStatus, {0, 0, 0}, 20);
        AddLamp({0, -3, 0}, {1, 1, 1}, 0.5f, 30);
        scene.ambient2 = {0, 0, 0.2f, 1};
    }

    Clone& AddClone(CloneKind kind, int source, const Vec3& position) {
        Clone& clone = scene.clones.emplace_back();
        clone.kind = kind;
        clone.source = source;
        clone.position = position;
        return clone;
    }

    // With two keys, the second one larger, or with a bone.
    int AddFigure(bool hasKeys) {
        auto ring = std::make_unique<Object3D>();
        CreateTorusMesh(*ring, 0.6f, 0.3f, 24);
        for (ObjectFace& face : ring->faces) {
            face.nt = face.nt2 = 0;
        }
        for (ObjectVertex& vertex : ring->vertices) {
            vertex.weights = {1, 0, 0, 0};
        }
        for (const float size : {1.0f, 1.5f}) {
            if (hasKeys) {
                VertexKey& key = ring->keys.emplace_back();
                for (const ObjectVertex& vertex : ring->vertices) {
                    key.vertices.push_back({Position(vertex) * size, vertex.normal});
                }
            }
        }
        ring->status = solidStatus;
        ring->z = -50;
        const int object = AddWorldObject(scene, std::move(ring));
        if (hasKeys) {
            CreateWorldBumpVertexBuffer(scene, object);
            return object;
        }
        auto skeleton = std::make_unique<Skeleton>();
        InitBone(*skeleton, -1, 0);
        skeleton->root = 0;
        skeleton->skinned = 1;
        EditKeyPose(*skeleton, 1, 0).translation = {1, 0, 0};
        scene.worldSkeletons[object] = std::move(skeleton);
        CreateWorldVertexBuffer(scene, object);
        return object;
    }

    ImageBuffer Draw() {
        PrepareFrame();
        ScenePass pass(state, scene);
        PlaceClones(scene, scene);
        ClearTargetBlack(device);
        SetPassStates(pass);
        DrawClones(pass, scene);
        ImageBuffer picture;
        EXPECT_TRUE(ReadBackBuffer(device, picture));
        return picture;
    }
};

int CountLit(const ImageBuffer& picture) {
    int count = 0;
    for (size_t i = 0; i < picture.pixels.size(); i += 4) {
        count += picture.pixels[i] > 10;
    }
    return count;
}

} // namespace

TEST_F(CloneDraws, LookLikeTheirSources) {
    const int cube = AddAddedCube({0, 0, 4}, 2);
    PrepareFrame();
    ScenePass pass(state, scene);
    ClearTargetBlack(device);
    SetPassStates(pass);
    DrawAddedObject(pass, scene, cube, scene.addedStates[cube]);
    ImageBuffer source;
    ASSERT_TRUE(ReadBackBuffer(device, source));
    EXPECT_GT(CountLit(source), 100);

    AddClone(CloneKind::AddedObject, cube, {0, 0, 4});
    EXPECT_EQ(Draw().pixels, source.pixels);
    scene.clones[0].onlyShadow = true;
    EXPECT_EQ(CountLit(Draw()), 0);
}

// Each has a pose of its own, and the figure keeps its own one.
TEST_F(CloneDraws, Poses) {
    const int keyed = AddFigure(true), skinned = AddFigure(false);
    Skeleton& skeleton = *scene.worldSkeletons[skinned];
    ReadBonesKey(skeleton, 0);
    Clone& ring = AddClone(CloneKind::KeyedWorldObject, keyed, {0, 0, 2});
    ring.rotation.x = 90;
    const int small = CountLit(Draw());
    EXPECT_GT(small, 100);
    ring.keyB = 1;
    ring.t = 1;
    EXPECT_GT(CountLit(Draw()), small * 3 / 2);

    ring.kind = CloneKind::SkinnedWorldObject;
    ring.source = skinned;
    ring.t = 0;
    const auto isLeft = [&] { return At(22, 32)[0] > 10 && At(42, 32)[0] > 10; };
    Draw();
    EXPECT_TRUE(isLeft());
    ring.t = 1;
    Draw();
    EXPECT_FALSE(isLeft());
    EXPECT_EQ(skeleton.bones[0].translation, Vec3());
    // A palette takes the place of the keys.
    ring.paletteMode = ClonePose::PlacedPalette;
    ring.palette = {Mat4()};
    Draw();
    EXPECT_TRUE(isLeft());
}

// Meshes of the world face inwards, those of added objects outwards.
TEST_F(CloneDraws, AreNotInTheirOwnShadow) {
    const int keyed = AddFigure(true), skinned = AddFigure(false);
    const int cube = AddAddedCube({0, 0, -50}, 1.5f);
    scene.superRender = true;
    CreateEdgeBuffers(scene, scene);
    for (const auto& [kind, source] : {std::pair{CloneKind::KeyedWorldObject, keyed},
                                       {CloneKind::SkinnedWorldObject, skinned},
                                       {CloneKind::AddedObject, cube}}) {
        SCOPED_TRACE(static_cast<int>(kind));
        scene.clones.clear();
        AddClone(kind, source, {0, 0, 2}).rotation.x = 90;
        Draw();

        ScenePass pass(state, scene);
        PassLight lamp = LightOfScene(pass, 0);
        pass.light = &lamp;
        pass.purpose = DrawPurpose::ShadowVolume;
        SetPassStates(pass);
        EXPECT_TRUE(DrawClones(pass, scene));
        lamp.shadowTest = ShadowTest::Stencil;
        pass.purpose = DrawPurpose::Light;
        SetPassStates(pass);
        const int before = At(32, 20)[0];
        EXPECT_GT(before, 10);
        EXPECT_TRUE(DrawClones(pass, scene));
        EXPECT_GT(At(32, 20)[0], before + 10);
    }
}

TEST_F(CloneDraws, AreSeenByTheirMode) {
    const int cube = AddAddedCube({0, 0, -50}, 1);
    scene.zfar = 10;
    AddClone(CloneKind::AddedObject, cube, {});
    struct Case {
        int forceDraw;
        bool near, far, behind; // 5 away, 15 away, and 5 behind the eye
    };
    for (const Case& c : {Case{0, true, false, false}, Case{-1, false, false, false},
                          Case{-666, false, true, false}, Case{1, true, true, false},
                          Case{2, true, true, false}, Case{12, false, false, false},
                          Case{666, true, true, false}, Case{888, true, true, true}}) {
        SCOPED_TRACE(c.forceDraw);
        Clone& clone = scene.clones[0];
        clone.forceDraw = c.forceDraw;
        for (const auto& [z, isSeen] :
             {std::pair{5.0f, c.near}, {15.0f, c.far}, {-5.0f, c.behind}}) {
            clone.position.z = z;
            Draw();
            EXPECT_EQ(clone.visible, isSeen) << z;
            EXPECT_TRUE(clone.shadowVisible || !isSeen);
        }
    }
}

// Twice as far, the far plane counts and not the distance, which is greater in the corners.
TEST_F(CloneDraws, AreSeenUpToTheFarPlaneInTheCorners) {
    const int cube = AddAddedCube({0, 0, -50}, 1);
    scene.zfar = 10;
    Clone& clone = AddClone(CloneKind::AddedObject, cube, {15, -15, 18});
    clone.forceDraw = 2;
    Draw();
    EXPECT_TRUE(clone.visible);
}

// The room is looked for only when a clone moved, and its lamp stays.
TEST_F(CloneDraws, KeepTheLightOfTheirRoom) {
    const int cube = AddAddedCube({0, 0, -50}, 1);
    const Clone& clone = AddClone(CloneKind::AddedObject, cube, {0, 0, 4});
    const ImageBuffer first = Draw();
    EXPECT_EQ(clone.insider, 0);
    EXPECT_EQ(clone.lights[0], 0);
    EXPECT_EQ(Draw().pixels, first.pixels);
}

// Without shadow maps a clone under a roof gets no sun, also when it was first seen with them.
TEST_F(CloneDraws, ShadeFollowsTheMethod) {
    const int roof = AddWorldCube(exteriorStatus, {0, -10, 60}, 6);
    scene.worldObjects[roof]->lightSlots[0] = daylightNumber;
    const int cube = AddAddedCube({0, 0, -50}, 1);
    scene.addedObjects[cube]->status2 = 2;
    scene.lightDirection = {0, 1, 0};
    const Clone& clone = AddClone(CloneKind::AddedObject, cube, {0, 0, 60});
    PrepareFrame();
    BuildWorldBspForScene(scene);
    for (const auto& [method, isSunny] : {std::pair{2, true}, {0, false}, {3, true}}) {
        scene.shadersMethod[0] = method;
        Draw();
        EXPECT_EQ(clone.lights[0] == daylightNumber, isSunny) << method;
    }
}

TEST_F(CloneDraws, ScriptsChooseWhatIsDrawn) {
    const int cube = AddAddedCube({0, 0, -50}, 1), large = AddAddedCube({0, 0, -50}, 3);
    for (int i = 0; i < 3; i++) {
        Clone& clone = AddClone(CloneKind::AddedObject, cube, {0, 0, 5});
        clone.preShader = reinterpret_cast<const ScriptFunction*>(&cube); // only compared
    }
    const int all = CountLit(Draw());
    int runs = 0;
    std::function<void()> script;
    state.runScript = [&](const ScriptFunction&) {
        runs++;
        script();
    };
    script = [&] { scene.currentCloneDraw = false; };
    EXPECT_EQ(CountLit(Draw()), 0);
    EXPECT_EQ(runs, 3);
    script = [&] { scene.currentCloneObject = large; };
    EXPECT_GT(CountLit(Draw()), 4 * all);
    script = [&] {
        EXPECT_NE(device.selection.textureStages[2], 7) << "chosen for another clone";
        SetTextureStage(device, 2, 7);
    };
    Draw();
    MakeTexture(5, {0, 255, 0, 255});
    script = [&] { // a queued quad keeps the texture that was chosen for it
        SetCurrentTexture(device, 5);
        DrawQuad2D(device, 0, 0, 64, 64, 0, 0, 1, 1, 1, 1, 1);
        scene.currentCloneDraw = false;
    };
    Draw();
    EXPECT_EQ(At(5, 5), (Pixel{0, 255, 0, 255}));
    script = [&] { scene.clones.clear(); };
    EXPECT_EQ(CountLit(Draw()), 0);
    EXPECT_EQ(scene.currentCloneIndex, -1);
}

// Small clones without lamps share buffers, which follow them and their source.
TEST_F(CloneDraws, ManyAreDrawnTogether) {
    scene.lightCount = device.lightCount = 0;
    scene.ambient2 = {0.8f, 0.4f, 0.2f, 1};
    const int cube = AddAddedCube({0, 50, 0}, 0.3f);
    for (int i = 0; i < 100; i++) {
        Clone& clone =
            AddClone(CloneKind::AddedObject, cube,
                     {static_cast<float>(i % 10) - 4.5f, static_cast<float>(i / 10) - 4.5f, 6});
        clone.rotation = {static_cast<float>(i), 2.0f * static_cast<float>(i), 0};
        clone.scale = {1, 1 + 0.02f * static_cast<float>(i), 1};
    }
    static constexpr char script = 0; // clones with a script are drawn one by one
    const auto drawEach = [&](bool alone) {
        for (Clone& clone : scene.clones) {
            clone.preShader = alone ? reinterpret_cast<const ScriptFunction*>(&script) : nullptr;
        }
        device.statistics = {};
        ImageBuffer picture = Draw();
        EXPECT_EQ(device.statistics.draws > 50, alone) << device.statistics.draws;
        return picture.pixels;
    };
    const std::vector<uint8_t> first = drawEach(false);
    EXPECT_EQ(first, drawEach(true));
    scene.clones[42].position.x += 0.5f;
    EXPECT_NE(first, drawEach(false));
    EXPECT_EQ(drawEach(false), drawEach(true));
    scene.clones.resize(60);
    EXPECT_EQ(drawEach(false), drawEach(true));
    for (ObjectVertex& vertex : scene.addedObjects[cube]->vertices) {
        vertex.x *= 2;
    }
    FreeAddedVertexBuffers(scene, cube);
    CreateAddedVertexBufferDefault(scene, cube);
    EXPECT_EQ(drawEach(false), drawEach(true));
}

// Effects of scripts in the place of built-in ones get each clone's own matrix and parameters.
TEST_F(CloneDraws, ReplacedEffectsGetParameters) {
    constexpr int effectIds = 123, cloneCount = 8;
    const auto effect = MakeEffect(
        "[VERTEXFORMAT] XYZ NORMAL TEX0 [DEFINES] MATRIX WORLD; MATRIX VIEWPROJ; PSVECTOR "
        "PSParams; "
        "[TECHNIQUE] Model3 [PASS0] [POSITION] pos = iPos *4 WORLD; oPos = pos *4 VIEWPROJ; "
        "[SHADER] Out = PSParams; [RENDER_STATE] [END]");
    for (int id = 0; id < effectIds; id++) {
        static_cast<void>(ReplaceSceneEffect(scene.effectSet, id, effect));
    }
    scene.lightCount = device.lightCount = 0;
    const int cube = AddAddedCube({0, 50, 0}, 0.3f);
    for (int i = 0; i < cloneCount; i++) {
        AddClone(CloneKind::AddedObject, cube, {static_cast<float>(i) - 3.5f, 0, 6}).psParams = {
            0.1f * static_cast<float>(i + 1), 0, 0, 1};
    }
    const ImageBuffer picture = Draw();
    std::set<uint8_t> reds;
    for (size_t i = 0; i < picture.pixels.size(); i += 4) {
        reds.insert(picture.pixels[i]);
    }
    EXPECT_EQ(reds.size(), cloneCount + 1);
}

// The volumes in their shadows are stretched away from the sun beforehand, and mark the same
// pixels.
TEST_F(CloneDraws, ManyThrowTheSameShadows) {
    LookAt({0, 0, 30}, {0, 0, 60});
    scene.lightDirection = {0.6f, 0.8f, 0};
    const int cube = AddAddedCube({0, 50, 0}, 0.4f);
    scene.addedObjects[cube]->status2 = 2;
    scene.superRender = true;
    CreateEdgeBuffers(scene, scene);
    ASSERT_NE(scene.addedStates[cube].shadowBuffer, nullptr);
    for (int i = 0; i < 30; i++) {
        Clone& clone = AddClone(CloneKind::AddedObject, cube,
                                {static_cast<float>(i % 6) * 2 - 7, -6 - static_cast<float>(i % 3),
                                 40 + 2 * static_cast<float>(i / 6)});
        clone.rotation = {0, 20.0f * static_cast<float>(i), 0};
    }
    static constexpr char script = 0;
    const auto marks = [&](bool alone) {
        for (Clone& clone : scene.clones) {
            clone.preShader = alone ? reinterpret_cast<const ScriptFunction*>(&script) : nullptr;
        }
        PrepareFrame();
        ScenePass pass(state, scene);
        PlaceClones(scene, scene);
        const PassLight sun = DaylightOfScene(pass);
        pass.purpose = DrawPurpose::ShadowVolume;
        pass.light = &sun;
        DrawClones(pass, scene); // they have to rest for a frame
        ClearTargetBlack(device);
        // A wall in the middle of them gets the shadows.
        const float depth = ProjectPointToScreen({0, 0, 14, 1}, device.projectionMatrix).z;
        SetCurrentTexture(device, 0);
        DrawQuad2DDepth(device, depth, 1, 0, 0, 64, 64, 0, 0, 1, 1, 0, 0, 0);
        Flush2DBatch(device);
        device.statistics = {};
        SetPassStates(pass);
        EXPECT_TRUE(DrawClones(pass, scene));
        EXPECT_EQ(device.statistics.draws > 20, alone) << device.statistics.draws;
        SetRenderState(device, renderTarget, passRender);
        SetRenderState(device, renderStencil, stencilNotZero);
        SetCurrentTexture(device, 0);
        DrawQuad2D(device, 0, 0, 64, 64, 0, 0, 1, 1, 1, 1, 1);
        SetRenderState(device, renderStencil, stencilOff);
        ImageBuffer picture;
        EXPECT_TRUE(ReadBackBuffer(device, picture));
        return picture;
    };
    const ImageBuffer each = marks(true), together = marks(false);
    EXPECT_GT(CountLit(each), 50);
    int different = 0;
    for (size_t i = 0; i < each.pixels.size(); i += 4) {
        different += each.pixels[i] != together.pixels[i];
    }
    EXPECT_LE(different, 4); // rounding at edges
}

// What is lit behind it would shine over it.
TEST_F(CloneDraws, GlassWaitsForAllLight) {
    const int cube = AddAddedCube({0, 0, 4}, 2);
    scene.addedObjects[cube]->status = 4;
    AddClone(CloneKind::AddedObject, cube, {0, 0, 4});
    PrepareFrame();
    PlaceClones(scene, scene);
    ScenePass pass(state, scene);
    SetPassStates(pass);
    EXPECT_TRUE(DrawClones(pass, scene, true));
    pass.purpose = DrawPurpose::Ambient;
    EXPECT_FALSE(DrawClones(pass, scene));
}

// One by one and from common buffers.
TEST_F(CloneDraws, PanesThrowNoShadowVolumes) {
    constexpr int glass = 5;
    MakeTexture(glass, {255, 255, 255, 90});
    const int cube = AddAddedCube({0, 50, 0}, 0.4f);
    scene.addedObjects[cube]->status2 = 2;
    scene.superRender = true;
    CreateEdgeBuffers(scene, scene);
    for (int i = 0; i < 8; i++) {
        AddClone(CloneKind::AddedObject, cube, {static_cast<float>(i) - 4, 0, 5});
    }
    static constexpr char script = 0;
    for (const bool isGlass : {false, true}) {
        for (ObjectFace& face : scene.addedObjects[cube]->faces) {
            face.nt = isGlass ? glass : 0;
            face.ref = isGlass;
        }
        std::shared_ptr<VertexBuffer>& buffer = scene.addedStates[cube].buffer;
        buffer = CreateVertexBufferFromObject(device, *scene.addedObjects[cube], buffer->flags);
        for (const bool alone : {false, true}) {
            for (Clone& clone : scene.clones) {
                clone.preShader =
                    alone ? reinterpret_cast<const ScriptFunction*>(&script) : nullptr;
            }
            PrepareFrame();
            PlaceClones(scene, scene);
            ScenePass pass(state, scene);
            const PassLight sun = DaylightOfScene(pass);
            pass.purpose = DrawPurpose::ShadowVolume;
            pass.light = &sun;
            pass.reach = LightReach::Distance;
            EXPECT_EQ(DrawClones(pass, scene), !isGlass) << alone;
        }
    }
}
