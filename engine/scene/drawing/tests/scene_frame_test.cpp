#include "engine/scene/drawing/scene_frame.h"

#include "engine/render/effect_parameters.h"
#include "engine/render/object_buffers.h"
#include "engine/scene/drawing/lamp_lists.h"
#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/drawing/scene_contents.h"
#include "engine/scene/drawing/tests/drawing_test.h"

namespace {

constexpr int mirrorTexture = 2, redTexture = 3, greenTexture = 4;

// A room of 10 units around the origin. The eye looks at its wall at z = 5, from below its middle.
class SceneFrames : public DrawingTest {
protected:
    void SetUp() override {
        DrawingTest::SetUp();
        device.renderTargetsEnabled = true;
        MakeTexture(mirrorTexture, {120, 160, 200, 80});
        MakeTexture(redTexture, {255, 0, 0, 255});
        MakeTexture(greenTexture, {0, 255, 0, 255});
        scene.ambient2 = scene.ambient = {0.3f, 0.3f, 0.3f, 1};
        UseMethod(0);
        LookAt({0, 0, -1.5f}, {0, 0, 5});
    }

    void Rebuild(SceneObjectState& state, const Object3D& mesh) {
        state.buffer = CreateVertexBufferFromObject(device, mesh, state.buffer->flags);
        for (DrawRange& range : state.buffer->drawRanges) {
            range.hookValue = 7; // all lights
        }
    }

    int AddRoom(bool hasMirror) {
        const int room = AddWorldCube(roomStatus, {0, 0, 0}, 10);
        Object3D& mesh = *scene.worldObjects[room];
        for (ObjectFace& face : mesh.faces) {
            const bool isFront = mesh.vertices[face.n0].z > 4 && mesh.vertices[face.n1].z > 4 &&
                                 mesh.vertices[face.n2].z > 4;
            if (hasMirror && isFront) {
                face.nt = mirrorTexture;
                face.ref = 1; // transparent
            }
        }
        mesh.planes[0] = {0, 0, -2, 10};
        mesh.planeCount = hasMirror ? 1 : 0;
        Rebuild(scene.worldStates[room], mesh);
        return room;
    }

    int AddPaintedCube(const Vec3& place, float size, int texture) {
        const int object = AddAddedCube(place, size);
        for (ObjectFace& face : scene.addedObjects[object]->faces) {
            face.nt = texture;
        }
        Rebuild(scene.addedStates[object], *scene.addedObjects[object]);
        return object;
    }

    void Draw(SceneFrame frame = {}) {
        PrepareFrame();
        ClearTarget(device, 0, 0, 0, 1);
        frame.eye = scene.camera;
        frame.target = scene.target;
        frame.width = device.activeViewport.width;
        frame.height = device.activeViewport.height;
        DrawScene(state, scene, frame);
    }

    ImageBuffer Picture() {
        ImageBuffer image;
        EXPECT_TRUE(ReadTarget(device, CurrentTarget(device), image));
        return image;
    }
};

} // namespace

// The red cube stands behind the eye, to its right: mirrors show it, on the same side.
TEST_F(SceneFrames, MirrorsShowWhatStandsBeforeThem) {
    AddRoom(true);
    AddWorldCube(roomStatus, {0, 0, 0}, 20); // around the other one
    AddLamp({0, -4, 0}, {1, 1, 1}, 0.5f, 20);
    AddPaintedCube({2, 0, -4}, 2, redTexture);
    AddPaintedCube({-2, 0, 8}, 2, greenTexture); // behind the mirror
    ASSERT_TRUE(CreateRenderTarget(device, RenderTargetIndex(scene.reflectionTarget), 64, 64));

    const auto isRed = [](const Pixel& pixel) { return pixel[0] > pixel[1] + 20; };
    for (const int details : {0, 1}) {
        scene.reflectionDetails = details;
        Draw();
        EXPECT_TRUE(isRed(At(36, 32))) << details;
        EXPECT_FALSE(isRed(At(27, 32))) << details;
        EXPECT_LE(At(14, 32)[1], At(14, 32)[2]) << details; // nothing green

        SetViewport(device, 32, 32, 64, 64); // the same view in a corner of the screen
        Draw();
        EXPECT_TRUE(isRed(At(50, 48))) << details;
        ResetViewport(device);
    }
    Draw({.mirrors = false});
    EXPECT_FALSE(isRed(At(36, 32)));

    // Into the target alone.
    scene.reflectionDetails = 2;
    Draw();
    EXPECT_FALSE(isRed(At(36, 32)));
    ImageBuffer image;
    ASSERT_TRUE(ReadRenderTarget(device, scene.reflectionTarget, image));
    const uint8_t* pixel = &image.pixels[4 * (32 * 64 + 36)];
    EXPECT_GT(pixel[0], pixel[1] + 20);
}

// Also in a small window, and in the picture of a target.
TEST_F(SceneFrames, MirroredLampsGlowInSpots) {
    constexpr int glowTexture = 1022;
    MakeTexture(glowTexture, {255, 255, 255, 255});
    device.projectionDistance = 32;
    AddRoom(true);
    AddLamp({0, 0, -3}, {0.01f, 0.01f, 0.01f}, 0.5f, 20);
    ASSERT_TRUE(CreateRenderTarget(device, RenderTargetIndex(scene.reflectionTarget), 64, 64));
    for (const int details : {0, 2}) {
        SCOPED_TRACE(details);
        scene.reflectionDetails = details;
        Draw();
        ImageBuffer image = Picture();
        EXPECT_TRUE(details == 0 || ReadRenderTarget(device, scene.reflectionTarget, image));
        const auto brightness = [&](int x) { return image.pixels[4 * (32 * 64 + x)]; };
        EXPECT_GT(brightness(32), 180);
        EXPECT_LT(brightness(23), 150);
    }
}

// The second mirror stands in a room behind the first one.
TEST_F(SceneFrames, MirrorsHideOthers) {
    scene.reflectionDetails = 0;
    AddRoom(true);
    AddPaintedCube({2, 0, -4}, 2, redTexture);
    Draw();
    const ImageBuffer alone = Picture();
    Object3D& other = *scene.worldObjects[AddRoom(true)];
    other.z = 8;
    other.planes[0] = {0, 0, -1, 13};
    Draw();
    EXPECT_EQ(Picture().pixels, alone.pixels);
}

// More than are drawn, and one without a direction.
TEST_F(SceneFrames, ManyMirrors) {
    float distance = 5;
    for (int i = 0; i < 25; i++) {
        Object3D& mesh = *scene.worldObjects[AddRoom(true)];
        mesh.planeCount = 100;
        for (Vec4& plane : mesh.planes) {
            plane = {0, 0, -1, distance++};
        }
    }
    scene.worldObjects[0]->planes[0] = {};
    Draw();
    EXPECT_GT(At(32, 32)[0], 0);
}

// Whatever was drawn before, and whichever way the method was chosen.
TEST_F(SceneFrames, PicturesDependOnTheSceneAlone) {
    AddRoom(true);
    AddLamp({0, -4, 0}, {1, 1, 1}, 0.5f, 20);
    AddPaintedCube({1, 2, 2}, 2, redTexture);
    Draw();
    const ImageBuffer first = Picture();

    scene.drawMethodStatic = 3;
    Draw({.shadowSetting = 2, .forceDegradedShadows = true});
    EXPECT_EQ(scene.shadersMethod[0], 0);
    EXPECT_EQ(scene.shadowMapPrecision, 0);
    const ImageBuffer chosen = Picture();
    LookAt({0, 0, 1}, {0, 0, -5});
    Draw({.shadowsOn = false});

    LookAt({0, 0, -1.5f}, {0, 0, 5});
    scene.drawMethodStatic = -1;
    Draw();
    EXPECT_EQ(Picture().pixels, first.pixels);
    scene.shadersMethod[0] = 3;
    Draw({.shadowSetting = 2, .forceDegradedShadows = true});
    EXPECT_EQ(Picture().pixels, chosen.pixels);
    scene.drawMethodStatic = 4;
    Draw();
    EXPECT_EQ(At(32, 32), (Pixel{0, 0, 0, 255}));
}

TEST_F(SceneFrames, LampsOfSecondaryScenesLightTheScene) {
    AddRoom(false);
    SecondaryScene secondary;
    secondary.scene = std::make_shared<SceneRecord>();
    secondary.scene->lightCount = 1;
    secondary.scene->lights[0].fixed = {
        .position = {0, 0, 3}, .color = {1, 0, 0}, .attenuation = 1, .range = 10};
    RegisterSecondaryScene(scene, secondary);
    Draw();
    const Pixel dark = At(32, 32);
    secondary.lightsOn = true; // those that its objects carry
    Draw();
    EXPECT_EQ(At(32, 32), dark);
    secondary.fixedLightsOn = true;
    Draw();
    EXPECT_GT(At(32, 32)[0], dark[0] + 20);
    EXPECT_EQ(At(32, 32)[1], dark[1]);
    EXPECT_EQ(device.lightCount, 0);
}

// In the plane that a script has set, whatever the water does and without a marked surface.
TEST_F(SceneFrames, ScriptsDrawReflectionsWithoutWhatReflects) {
    AddLamp({0, -4, 0}, {1, 1, 1}, 0.5f, 20);
    const int water = AddWorldCube(exteriorStatus, {0, 0, 3}, 1);
    AddPaintedCube({0, 0, 6}, 4, redTexture);
    scene.worldObjects[water]->planeCount = 1;
    scene.reflectionCull = scene.reflectionPlaneSet = true;
    for (const bool hasWaterEffect : {false, true}) {
        scene.reflectionMode = hasWaterEffect;
        Draw();
        EXPECT_GT(At(32, 32)[0], 50) << hasWaterEffect;
        EXPECT_EQ(At(32, 32)[1], 0) << hasWaterEffect;
    }
}

// The lamps stand behind a pane, near the wall: one of the scene, one that an object carries.
TEST_F(SceneFrames, LightIsSeenThroughGlass) {
    AddRoom(false);
    AddLamp({0, 0, 3.5f}, {1, 0, 0}, 0.5f, 20);
    scene.addedStates[AddAddedCube({3, 0, 3.5f}, 0.1f)].attachedLights[0] = {
        .position = {-3, 0, 0}, .color = {0, 1, 0, 1}, .attenuation = 0.5f, .range = 20};
    const int pane = AddPaintedCube({0, 0, 1}, 1, mirrorTexture);
    for (ObjectFace& face : scene.addedObjects[pane]->faces) {
        face.ref = 1; // transparent
    }
    Rebuild(scene.addedStates[pane], *scene.addedObjects[pane]);
    const auto draw = [&](bool isLit) {
        scene.renderDrawLights = scene.dynamicLightsOn = isLit;
        Draw({.drawBeforeGlass = [&] {
            return DrawSceneLightList(state, scene, false, FaceGroups::Opaque);
        }});
        return At(32, 32);
    };
    const Pixel dark = draw(false), lit = draw(true);
    EXPECT_GT(lit[0], dark[0] + 60);
    EXPECT_GT(lit[1], dark[1] + 60);
}

// The red pane stands before the green one, wherever its origin lies.
TEST_F(SceneFrames, PanesAreSortedByWhatIsSeen) {
    constexpr int redGlass = 5, greenGlass = 6;
    MakeTexture(redGlass, {255, 0, 0, 128});
    MakeTexture(greenGlass, {0, 255, 0, 128});
    const int red = AddPaintedCube({0, 0, 1}, 1, redGlass);
    const int green = AddPaintedCube({0, 0, 4}, 1, greenGlass);
    for (const int pane : {red, green}) {
        for (ObjectFace& face : scene.addedObjects[pane]->faces) {
            face.ref = 1; // transparent
        }
        Rebuild(scene.addedStates[pane], *scene.addedObjects[pane]);
    }
    Draw();
    const Pixel before = At(32, 32);
    EXPECT_GT(before[1], 10); // the green one is seen through it

    constexpr float shift = 20;
    Object3D& mesh = *scene.addedObjects[red];
    for (ObjectVertex& vertex : mesh.vertices) {
        vertex.z -= shift;
    }
    mesh.z += shift;
    mesh.changed = true;
    Rebuild(scene.addedStates[red], mesh);
    Draw();
    EXPECT_EQ(At(32, 32), before);
}

// All that is near water has its plane. The green pane lies behind each of the others, and is drawn
// after them.
TEST_F(SceneFrames, PanesNearWaterStayClear) {
    constexpr int greenGlass = 5;
    MakeTexture(greenGlass, {0, 255, 0, 128});
    const auto makeGlass = [this](SceneObjectState& state, Object3D& mesh, int texture) {
        std::erase_if(mesh.faces, [](const ObjectFace& face) { return face.normal.y != 0; });
        for (ObjectFace& face : mesh.faces) {
            face.nt = texture;
            face.ref = 1; // transparent
        }
        Rebuild(state, mesh);
    };
    const int green = AddAddedCube({0, 0, 5}, 1);
    makeGlass(scene.addedStates[green], *scene.addedObjects[green], greenGlass);
    scene.addedStates[green].drawOrder = 1;
    for (const int status : {roomStatus, solidStatus, exteriorStatus}) {
        const int pane = AddWorldCube(status, {0, 0, 2}, 2);
        Object3D& mesh = *scene.worldObjects[pane];
        makeGlass(scene.worldStates[pane], mesh, mirrorTexture);
        Draw();
        const ImageBuffer clear = Picture();
        EXPECT_GT(At(32, 32)[1], At(32, 32)[2]) << status;
        mesh.planes[0] = {0, 1, 0, -3};
        mesh.planeCount = 1;
        Draw();
        EXPECT_EQ(Picture().pixels, clear.pixels) << status;
        scene.worldStates[pane].leftOut = true;
    }
}

// The lamp lights the side of the green pane that is seen through the red one, which lies in the
// shadow of a block.
TEST_F(SceneFrames, PanesAreLitBehindPanes) {
    constexpr int redGlass = 5, greenGlass = 6;
    MakeTexture(redGlass, {255, 0, 0, 100});
    MakeTexture(greenGlass, {0, 255, 0, 100});
    for (const auto& [z, texture] : {std::pair(1.0f, redGlass), {4.0f, greenGlass}}) {
        const int pane = AddPaintedCube({0, 0, z}, 1, texture);
        for (ObjectFace& face : scene.addedObjects[pane]->faces) {
            face.ref = 1; // transparent
        }
        Rebuild(scene.addedStates[pane], *scene.addedObjects[pane]);
    }
    AddPaintedCube({0, -0.5f, 1.5f}, 0.3f, greenTexture);
    AddLamp({0, -1, 2.5f}, {1, 1, 1}, 0.5f, 20);
    UseMethod(2);
    for (const int method : {0, 1, 2}) {
        scene.shadersMethod.fill(method);
        scene.renderDrawLights = false;
        Draw();
        const Pixel dark = At(32, 32);
        scene.renderDrawLights = true;
        Draw();
        EXPECT_GT(At(32, 32)[1], dark[1] + 40) << method;
    }
}

// With shadows the sun's light is added in draws of its own. Green glass stands behind a red pane,
// behind a clone of it, and behind a window whose left half is a frame.
TEST_F(SceneFrames, GlassLooksTheSameWithShadows) {
    constexpr int redGlass = 5, greenGlass = 6, window = 7, windowSide = 64;
    MakeTexture(redGlass, {255, 0, 0, 100});
    MakeTexture(greenGlass, {0, 255, 0, 100});
    std::vector<uint8_t> pixels;
    for (int i = 0; i < windowSide * windowSide; i++) {
        const uint8_t alpha = i % windowSide < windowSide / 2 ? 255 : 90;
        pixels.insert(pixels.end(), {255, 0, 0, alpha});
    }
    CreateTextureSquare(device, window, windowSide, pixels, windowSide, 0);

    scene.worldObjects[AddWorldCube(exteriorStatus, {0, 54, 0}, 100)]->lightSlots[0] =
        daylightNumber;
    const int hidden = AddPaintedCube({0, -50, 0}, 1, redGlass);
    const int near = AddPaintedCube({0, 0, 1}, 1, redGlass);
    const int far = AddPaintedCube({0, 0, 4}, 3, greenGlass);
    scene.lightDirection = {0, 0.6f, 0.8f};
    scene.lightColor = {0.6f, 0.6f, 0.6f};
    UseMethod(2);
    static constexpr char function = 0;
    const auto script = reinterpret_cast<const ScriptFunction*>(&function);
    int runs = 0;
    state.runScript = [&](const ScriptFunction&) {
        runs++;
        scene.currentCloneObject = near;
    };
    struct Case {
        const char* name;
        int texture;
        bool isClone;
        const ScriptFunction* cloneScript;
        bool reflects = false;
    };
    for (const Case& c : {Case{"pane", redGlass, false, nullptr},
                          {"reflecting pane", redGlass, false, nullptr, true},
                          {"clone", redGlass, true, nullptr},
                          {"clone with script", redGlass, true, script},
                          {"window", window, false, nullptr}}) {
        SCOPED_TRACE(c.name);
        for (const int object : {hidden, near, far}) {
            Object3D& mesh = *scene.addedObjects[object];
            mesh.status2 = 2; // in the sun
            for (ObjectFace& face : mesh.faces) {
                face.ref = 1; // transparent
                face.nt = object == near ? c.texture : face.nt;
            }
            Rebuild(scene.addedStates[object], mesh);
        }
        scene.addedObjects[near]->envMapped = c.reflects;
        scene.addedStates[near].visible = !c.isClone;
        scene.clones.clear();
        if (c.isClone) {
            scene.clones.push_back({.source = c.cloneScript != nullptr ? hidden : near,
                                    .kind = CloneKind::AddedObject,
                                    .position = {0, 0, 1},
                                    .preShader = c.cloneScript});
        }
        for (const int method : {0, 1, 2}) {
            scene.shadersMethod.fill(method);
            Draw({.shadowsOn = false});
            const std::array<Pixel, 3> plain = {At(26, 32), At(38, 32), At(14, 32)};
            EXPECT_GT(plain[0][0], 60);
            EXPECT_GT(plain[1][1], 20);
            runs = 0;
            Draw();
            const std::array<Pixel, 3> shadowed = {At(26, 32), At(38, 32), At(14, 32)};
            for (size_t i = 0; i < plain.size(); i++) {
                for (int channel = 0; channel < 3; channel++) {
                    EXPECT_NEAR(shadowed[i][channel], plain[i][channel], 3) << method << ' ' << i;
                }
            }
            EXPECT_LE(runs, 4); // in ambient light, in the sun, and once or twice for its shadows
        }
    }
}

// Their faces aren't drawn apart, so they would show twice.
TEST_F(SceneFrames, ClonesInFrontOfAllAreDrawnOnceInSecondaryScenes) {
    constexpr int inFrontOfAll = 666;
    const int pane = AddPaintedCube({0, -50, 0}, 1, mirrorTexture);
    for (ObjectFace& face : scene.addedObjects[pane]->faces) {
        face.ref = 1; // transparent
    }
    Rebuild(scene.addedStates[pane], *scene.addedObjects[pane]);
    PrepareFrame();
    SecondaryScene secondary;
    secondary.scene = std::make_shared<SceneRecord>();
    SceneRecord& inside = *secondary.scene;
    inside.sceneLoaded = true;
    inside.addedObjects.push_back(DuplicateObject3D(*scene.addedObjects[pane]));
    inside.addedObjects[0]->radius = scene.addedObjects[pane]->radius;
    inside.addedStates.emplace_back().buffer = scene.addedStates[pane].buffer;
    RegisterSecondaryScene(scene, secondary);

    const auto draw = [&](std::vector<Clone>& clones, int source) {
        clones = {{.source = source,
                   .kind = CloneKind::AddedObject,
                   .position = {0, 0, 2},
                   .forceDraw = inFrontOfAll}};
        Draw();
        clones.clear();
        return At(32, 32);
    };
    const Pixel own = draw(scene.clones, pane);
    EXPECT_GT(own[0], 5);
    EXPECT_EQ(draw(inside.clones, 0), own);
}

// The script gives the effect of its object another colour for each clone.
TEST_F(SceneFrames, ScriptsOfClonesSetConstantsOfEffects) {
    constexpr std::string_view tinted =
        "[VERTEXFORMAT] XYZ NORMAL TEX0 [DEFINES] MATRIX WORLD; MATRIX VIEWPROJ; PSVECTOR Tint; "
        "[TECHNIQUE] Model3 [PASS0] [POSITION] oPos = iPos *4 WORLD; oPos = oPos *4 VIEWPROJ; "
        "[SHADER] Out = Tint; [RENDER_STATE] [END]";
    const int pane = AddPaintedCube({0, -50, 0}, 1, mirrorTexture);
    for (ObjectFace& face : scene.addedObjects[pane]->faces) {
        face.ref = 1; // transparent
    }
    Rebuild(scene.addedStates[pane], *scene.addedObjects[pane]);
    const std::shared_ptr<VertexBuffer> effect = MakeEffect(tinted);
    scene.addedStates[pane].shaderContexts = std::make_unique<ShaderContexts>();
    scene.addedStates[pane].shaderContexts->ambient = effect;
    for (const float x : {-1.0f, 1.0f}) {
        scene.clones.push_back({.source = pane,
                                .kind = CloneKind::AddedObject,
                                .position = {x, 0, 1},
                                .preShader = reinterpret_cast<const ScriptFunction*>(&tinted)});
    }
    state.runScript = [&](const ScriptFunction&) {
        const bool isFirst = scene.currentCloneIndex == 0;
        SetEffectVector4(effect.get(), "Tint", isFirst ? Vec4{1, 0, 0, 1} : Vec4{0, 1, 0, 1});
    };
    Draw();
    const Pixel first = At(16, 32), second = At(48, 32);
    EXPECT_GT(first[0] + second[0], 100);
    EXPECT_GT(first[1] + second[1], 100);
}

// The faces of both versions of an object may be of other kinds.
TEST_F(SceneFrames, LowerDetailMayBeTransparentAlone) {
    AddLamp({0, -1, -1}, {1, 1, 1}, 0.5f, 20);
    const int cube = AddPaintedCube({0, 0, 3}, 2, redTexture);
    Object3D& mesh = *scene.addedObjects[cube];
    mesh.lod = DuplicateObject3D(mesh);
    const auto build = [&](int ref, int refOfLod) {
        for (ObjectFace& face : mesh.faces) {
            face.ref = ref;
        }
        for (ObjectFace& face : mesh.lod->faces) {
            face.ref = refOfLod;
        }
        Rebuild(scene.addedStates[cube], mesh);
        scene.addedStates[cube].buffer->alternateBuffer =
            CreateVertexBufferFromObject(device, *mesh.lod, scene.addedStates[cube].buffer->flags);
        for (DrawRange& range : scene.addedStates[cube].buffer->alternateBuffer->drawRanges) {
            range.hookValue = 7; // all lights
        }
    };
    for (const bool isClone : {false, true}) {
        scene.addedStates[cube].visible = !isClone;
        scene.clones.clear();
        if (isClone) {
            scene.clones = {
                {.source = cube, .kind = CloneKind::AddedObject, .position = {0, 0, 3}}};
        }
        build(0, 0);
        scene.zfarLOD = -1;
        Draw();
        const Pixel near = At(32, 32);
        EXPECT_GT(near[0], 50);
        scene.zfarLOD = 1;
        for (const auto& [ref, refOfLod] : {std::pair{0, 0}, {0, 1}, {1, 0}, {1, 1}}) {
            build(ref, refOfLod);
            Draw();
            EXPECT_NEAR(At(32, 32)[0], near[0], 2) << isClone << ref << refOfLod;
        }
    }
}

TEST_F(SceneFrames, OnlyOneStatusIsGlass) {
    AddLamp({0, -4, 0}, {1, 1, 1}, 0.5f, 20);
    const int cube = AddPaintedCube({0, 0, 3}, 2, redTexture);
    for (const auto& [status, isGlass] :
         {std::pair{0, false}, {1, false}, {4, true}, {5, false}, {6, false}}) {
        scene.addedObjects[cube]->status = status;
        Draw();
        EXPECT_EQ(At(32, 32)[0] < 50, isGlass) << status;
    }
}

// Of the water's surface at y = 1, only what rises more than 2 above it is shown.
TEST_F(SceneFrames, ReflectionsLeaveOutWhatIsUnderWater) {
    const int low = AddPaintedCube({-2, 0, 4}, 2, redTexture);
    const int high = AddPaintedCube({2, -2, 4}, 2, redTexture);
    scene.reflectionCull = scene.reflectionMode = true;
    scene.reflectionPlaneEquation = {0, 1, 0, -1};
    scene.waterEffectLevel = 2;
    SecondaryScene secondary;
    secondary.scene = std::make_shared<SceneRecord>();
    for (const int object : {low, high}) {
        secondary.scene->addedObjects.push_back(DuplicateObject3D(*scene.addedObjects[object]));
        secondary.scene->addedStates.emplace_back();
    }
    RegisterSecondaryScene(scene, secondary);
    Draw();
    EXPECT_FALSE(scene.addedStates[low].inView);
    EXPECT_TRUE(scene.addedStates[high].inView);
    EXPECT_FALSE(secondary.placedAdded[0].inView);
    EXPECT_TRUE(secondary.placedAdded[1].inView);
}

TEST_F(SceneFrames, SecondaryScenesComeBeforeOrAfterTheScript) {
    SecondaryScene secondary;
    secondary.scene = std::make_shared<SceneRecord>();
    const int cube = AddPaintedCube({0, 0, 3}, 2, redTexture);
    secondary.scene->addedObjects.push_back(DuplicateObject3D(*scene.addedObjects[cube]));
    secondary.scene->addedStates.emplace_back().buffer = scene.addedStates[cube].buffer;
    scene.addedStates[cube].visible = false;
    RegisterSecondaryScene(scene, secondary);
    Draw();

    scene.preShaderAfterTime = reinterpret_cast<const ScriptFunction*>(&cube); // never read
    bool wasThere = false;
    state.runScript = [&](const ScriptFunction&) { wasThere = At(32, 32)[0] > 0; };
    for (const bool drawAfter : {false, true}) {
        secondary.drawAfter = drawAfter;
        ClearTarget(device, 0, 0, 0, 1);
        ScenePass pass(state, scene);
        SetPassStates(pass);
        DrawSceneContents(pass, {.runsHooks = true});
        EXPECT_EQ(wasThere, !drawAfter);
        EXPECT_GT(At(32, 32)[0], 0);
    }
}
