#include <malloc.h>

#include "engine/animation/keyframe_track.h"
#include "engine/game/game_camera.h"
#include "engine/game/project_scripts.h"
#include "engine/game/run_settings.h"
#include "engine/game/run_shares.h"
#include "engine/game/secondary_loading.h"
#include "engine/game/secondary_scenes.h"
#include "engine/game/shared_objects.h"
#include "engine/image/png.h"
#include "engine/scene/object_belongings.h"
#include "engine/scene/projects/project_writer.h"
#include "engine/scriptapi/testing/tests/subject_tests.h"
#include "platform/gpu/recording_gpu.h"

void BindScenesSubject(Session& session);

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;

namespace {

// The test scene with this script, beside the game's project.
void SaveLevel(TestGame& game, std::string script) {
    game.scene.scripts[0] = std::move(script);
    std::string error;
    ASSERT_TRUE(
        SaveProjectFile(game.scene, ProjectFolder(game.session.project) + "/level.ovq", {}, error))
        << error;
}

// Of added object 0: three that look like it.
void GiveVertexKeys(SceneRecord& scene) {
    Object3D& box = *scene.addedObjects[0];
    for (int i = 0; i < 3; i++) {
        VertexKey& key = box.keys.emplace_back();
        for (const ObjectVertex& vertex : box.vertices) {
            key.vertices.push_back({.position = Position(vertex), .normal = vertex.normal});
        }
    }
}

TEST(SceneSettings, AreAsAtTheStart) {
    TestGame game;
    game.Run("setBackground(3); resetSettings();");
    EXPECT_EQ(RunShare<GameBackground>(game.session).backgroundTexture, -1);
}

TEST(Environment, IsFoundBesideTheProject) {
    TestGame game;
    game.Compile(R"(void LOOP() { LOGerror(loadEnvironment("sky.png")); })");
    game.Start();
    const ImageBuffer picture = {std::vector<uint8_t>(16, 200), 2, 2};
    ASSERT_TRUE(SavePngRgb(ProjectFolder(game.session.project) + "/sky.png", picture, -1));
    game.session.project.workFolder = "/elsewhere";
    game.Frames(1);
    EXPECT_THAT(game.logged, ElementsAre("0: no error"));
}

// Their plain records have none of these.
TEST(ObjectStrings, KeepWhatBelongsToAnObject) {
    TestGame game;
    SceneRecord& scene = game.scene;
    ObjectBelongings figure = CopyBelongings(scene, {false, 1});
    figure.world = {.smoothing = 2, .envMappingFactor = 90};
    figure.skeleton->takes = {{"walk", 0, 2, 3.6f}};
    const KeptWorldState ofFigure = figure.world;
    GiveBelongings(scene, {false, 1}, std::move(figure));
    KeptAddedState ofBox = {.scriptTag = 5};
    ofBox.transformSlots[2] = {.position = {1, 2, 3}};
    GiveBelongings(scene, {true, 0}, {.added = ofBox});
    Object3D& box = *scene.addedObjects[0];
    box.objectText = "INIT: LIGHT 1 1 1 RANGE 5";
    box.lod = DuplicateObject3D(box);
    const Vec3 own = {0.6f, 0, 0.8f};
    box.vertices[0].normal = box.lod->vertices[1].normal = own;

    game.Compile(R"(
        string s;
        void OPEN() {
            LOGi(bufferReadObjectWorld("s", 0, bufferStoreObjectWorld(1, "s")));
            AddedSleep(0);
            int size = bufferStoreObjectAdded(0, "s");
            LOGall(bufferReadObjectAdded("s", 0, size - 1), bufferReadObjectAdded("s", 0, size));
            LOGi(uploadAddedToSceneAdditionnals(0));
        })");
    game.Start();
    EXPECT_THAT(game.logged, ElementsAre("2", "-1 3", "4"));
    const ObjectBelongings read = CopyBelongings(scene, {false, 2});
    EXPECT_EQ(read.world, ofFigure);
    EXPECT_EQ(read.skeleton->takes.at(0).name, "walk");
    EXPECT_EQ(CopyBelongings(scene, {true, 3}).added, ofBox);
    for (const int copy : {3, 4}) { // which shine, too
        EXPECT_EQ(scene.addedStates[copy].attachedLights[0].range, 5);
    }
    EXPECT_EQ(scene.addedObjects[3]->vertices[0].normal, own);
    EXPECT_EQ(scene.addedObjects[3]->lod->vertices[1].normal, own);
}

TEST(SecondaryScenes, AFileRunsInItsOwnScene) {
    TestGame game;
    SaveLevel(game,
              R"(void OPEN() { setAddedXYZ(1, 9, 0, 0); LOGall(secondarySceneActual(), NBWOADDED); }
                       void LOOP() { LOGf(getAddX(1)); }
                       void CLOSE() { LOGi(secondaryGetSceneIndex()); })");
    const auto textures = game.device.textures, lightmaps = game.device.lightmaps;
    const size_t tiles = game.device.lightmapAtlas.tiles.size();
    EXPECT_THAT(game.Run(R"(LOGi(secondarySceneLoad(7, "LEVEL.ovq"));
                            LOGi(secondarySceneLoad(7, "level.ovq"));
                            secondarySceneOPEN(7); secondarySceneLOOP(7); secondarySceneCLOSE(7);
                            LOGall(getAddX(1), secondarySceneActual());
                            LOGerror(secondarySceneLoadSharedTexturesAndObjects(8, "level.ovq"));
                            LOGi(secondarySceneLoadSharedTexturesFromString(9, "level.ovq", ""));)"),
                ElementsAre("0", "-1", "7 3", "9", "7", "3 -1",
                            "-1: Shared Load Scene Objects can not be Warped.", "0"));
    EXPECT_EQ(game.device.textures, textures);
    EXPECT_EQ(game.device.lightmaps, lightmaps);
    EXPECT_EQ(game.device.lightmapAtlas.tiles.size(), tiles);
    EXPECT_EQ(game.device.lightCount, 1);
    EXPECT_NE(FindSecondaryScene(*game.session.scenes, 7)->textureTable, textures);
    EXPECT_EQ(FindSecondaryScene(*game.session.scenes, 9)->textureTable, textures);
}

TEST(SecondaryScenes, TurnTheirOwnOrbit) {
    TestGame game;
    EXPECT_THAT(game.Play(R"(void OPEN() { secondarySceneFromString(1, "vector eye;
        void OPEN() {} void CLOSE() {}
        void LOOP() { camera(0, 0, 30); cameraViewUpdate(); getCamera(eye); LOGall(eye); }"); }
        void LOOP() { secondarySceneLOOP(1); } void CLOSE() {})"),
                ElementsAre("0 0 30"));
}

// It may have been edited meanwhile.
TEST(SecondaryScenes, EachGameReadsTheFileAnew) {
    TestGame game;
    for (const char* answer : {"1", "2"}) {
        SaveLevel(game, std::string("int answer() { return ") + answer +
                            "; } void OPEN() {} void LOOP() {} void CLOSE() {}");
        EXPECT_THAT(game.Run(R"(LOGi(secondarySceneLoad(7, "level.ovq"));
                                LOGi(secondarySceneExecuteMethod(7, "answer"));)"),
                    ElementsAre("0", answer));
        game.Stop();
    }
}

TEST(SecondaryScenes, TheFrameIsDrawnFromWhereItsLoopPutTheCamera) {
    TestGame game;
    SaveLevel(game, "void OPEN() { setAddedXYZ(1, 40, 0, 0); } void LOOP() {} void CLOSE() {}");
    game.Compile(R"(int frame;
                    void OPEN() { secondarySceneLoadAsClass(1, "level.ovq"); }
                    void LOOP() { if (frame == 0) { secondarySceneLOOP(1); } frame++; })");
    game.Start();
    SceneRecord& level = *FindSecondaryScene(*game.session.scenes, 1)->scene;
    level.editTargetAdded = true;
    level.selectedObjectIndex[0] = 1;
    for (const bool looksAtLevel : {true, false}) {
        game.Frames();
        DrawGameView(game.session);
        EXPECT_EQ(game.scene.target.x > 30, looksAtLevel);
    }
}

// The method is that of the frame, the lamps' values are the scene's own.
TEST(SecondaryScenes, WhatTheirScriptsChooseForDraws) {
    TestGame game;
    SaveLevel(game, R"(
        void OPEN() {
            renderDrawChooseMethodStatic(9);
            renderDrawChooseMethodDynamic(1);
            setVarsLights(1, 0.5, 0.5);
        }
        void LOOP() {}
        void CLOSE() {})");
    game.Compile(R"(
        void OPEN() { secondarySceneLoad(1, "level.ovq"); secondarySceneOPEN(1); }
        void LOOP() { secondarySceneCLOSE(1); })");
    game.Start();
    const SceneRecord& level = *FindSecondaryScene(*game.session.scenes, 1)->scene;
    EXPECT_EQ(game.scene.drawMethodStatic, 9); // draws nothing
    EXPECT_EQ(game.scene.drawMethodDynamic, 1);
    EXPECT_TRUE(level.varsLights);
    game.Frames();
    EXPECT_FALSE(level.varsLights);
}

// The later choice wins, its own or the game's. Drawn inside the main scene it has that one's.
TEST(SecondaryScenes, ChooseTheirShadingMethod) {
    TestGame game;
    game.scene.superRender = true;
    SaveLevel(game, "void OPEN() { setShadersMethod(2); } void LOOP() {} void CLOSE() {}");
    game.Compile(R"(
        void OPEN() { setShadersMethod(0); secondarySceneLoad(1, "level.ovq"); }
        void LOOP() { secondarySceneOPEN(1); secondarySceneDraw(1); })");
    game.Start();
    SceneRecord& level = *FindSecondaryScene(*game.session.scenes, 1)->scene;
    const auto hasVolumes = [&] { return level.addedStates[0].shadowBuffer != nullptr; };
    EXPECT_TRUE(hasVolumes());
    game.Frames();
    EXPECT_EQ(level.shadersMethod[0], 2);
    EXPECT_FALSE(hasVolumes());

    RegisterSecondaryScene(game.scene, *FindSecondaryScene(*game.session.scenes, 1));
    DrawGameView(game.session);
    EXPECT_EQ(level.shadersMethod[0], 0);
    EXPECT_TRUE(hasVolumes());
}

TEST(SecondaryScenes, TheCameraFollowsTheirObjects) {
    TestGame game;
    SaveLevel(game, R"(
        void OPEN() {
            setAddedXYZ(0, 30, 0, 0);
            setAddedXYZ(1, 40, 0, 0);
            cameraAdded(0);
            targetAdded(1);
        }
        void LOOP() {}
        void CLOSE() {})");
    game.Compile(R"(
        void OPEN() {
            secondarySceneLoad(1, "level.ovq");
            secondarySceneSetTranslation(1, 0, 5, 0);
            secondarySceneOPEN(1);
        }
        void LOOP() { secondarySceneLOOP(1); })");
    game.Start();
    game.Frames();
    DrawGameView(game.session);
    EXPECT_EQ(game.scene.camera, (Vec3{30, 5, 0}));
    EXPECT_EQ(game.scene.target, (Vec3{40, 5, 0}));
}

// What the main script follows is its own, or that of the scene that it has chosen.
TEST(SecondaryScenes, TheCameraKnowsWhoseObjectItFollows) {
    TestGame game;
    SaveLevel(game, "void OPEN() { setAddedXYZ(0, 30, 0, 0); } void LOOP() {} void CLOSE() {}");
    game.Compile(R"(
        int frame;
        void OPEN() {
            setAddedXYZ(0, 7, 0, 0);
            secondarySceneLoad(1, "level.ovq");
            secondarySceneOPEN(1);
            targetAdded(0);
        }
        void LOOP() {
            frame++;
            if (frame == 2) { sceneSet(1); targetAdded(0); sceneSet(-1); }
            if (frame == 3) { secondarySceneFree(1); secondarySceneLoad(1, "level.ovq"); }
            secondarySceneLOOP(1);
        })");
    game.Start();
    const auto seen = [&] {
        game.Frames();
        DrawGameView(game.session);
        const SceneRecord& level = *FindSecondaryScene(*game.session.scenes, 1)->scene;
        return std::pair(game.scene.target.x, level.target.x);
    };
    EXPECT_EQ(seen(), std::pair(7.0f, 7.0f));
    EXPECT_EQ(seen(), std::pair(30.0f, 30.0f));
    EXPECT_EQ(RunShare<CameraRules>(game.session).followIndex, 0);
    seen(); // another level took the slot
    EXPECT_EQ(RunShare<CameraRules>(game.session).followIndex, -1);
}

TEST(SecondaryScenes, TheTexturesThatTheyChooseStayChosen) {
    TestGame game;
    SaveLevel(game, R"(
        void OPEN() { setTextureScene(-1); freeTexture(1); }
        void LOOP() { LOGi(isTextureUsed(1)); }
        void CLOSE() {})");
    EXPECT_THAT(game.Run(R"(secondarySceneLoad(1, "level.ovq"); secondarySceneOPEN(1);
                            secondarySceneLOOP(1); LOGi(isTextureUsed(1));)"),
                ElementsAre("0", "1"));
}

TEST(SecondaryScenes, SharedObjectsShareTheirMorph) {
    TestGame game;
    game.scene.superRender = true;
    GiveVertexKeys(game.scene);
    game.Compile(R"(
        void OPEN() {
            secondarySceneFromString(1, "void OPEN() {} void CLOSE() {}
                                         void LOOP() { setAddedMorph(0, 1, 2, 0.5); }");
            secondarySceneOPEN(1);
        }
        void LOOP() { secondarySceneLOOP(1); }
        void CLOSE() {})");
    game.Start();
    game.Frames();
    EXPECT_EQ(game.scene.addedStates[0].morphKey1, 1);
    EXPECT_EQ(game.scene.addedStates[0].morphBlend, 0.5f);
    game.scene.addedStates[0].morphKey1 = 0;
    const SceneRecord& inside = *FindSecondaryScene(*game.session.scenes, 1)->scene;
    MatchAllSharedObjects(*game.session.scenes);
    EXPECT_EQ(inside.addedStates[0].morphKey1, 0);
}

TEST(SecondaryScenes, MorphsThatTheirLoopSetsWinOverKeys) {
    TestGame game;
    GiveVertexKeys(game.scene);
    ASSERT_TRUE(ResizeAnimationKeys(game.scene.keyframeTrack, AnimatedSceneOf(game.scene), 10));
    SaveLevel(game, "void OPEN() {} void LOOP() { setAddedMorph(0, 1, 2, 0.5); } void CLOSE() {}");
    game.Compile(R"(
        void OPEN() { secondarySceneLoad(1, "level.ovq"); secondarySceneOPEN(1); }
        void LOOP() { secondarySceneLOOP(1); }
        void CLOSE() {})");
    game.Start();
    game.Frames(2);
    EXPECT_EQ(FindSecondaryScene(*game.session.scenes, 1)->scene->addedStates[0].morphKey2, 2);
}

TEST(SecondaryScenes, ErrorsNameTheFile) {
    TestGame game;
    SaveLevel(game, "void LOOP() {}\nvoid OPEN() {\ngetAddX(99); }\nvoid CLOSE() {}");
    EXPECT_THAT(game.Run(R"(secondarySceneLoadAsClass(1, "level.ovq");)"),
                ElementsAre(HasSubstr("SECONDARY FILE [level.ovq] line 3")));
    game.scene.scripts[2] = "void LOOP() {}\nvoid CLOSE() {}\nvoid OPEN() { getAddX(99); }";
    EXPECT_THAT(game.Run("secondarySceneClassFromScript(1, 2);"),
                ElementsAre(HasSubstr("SECONDARY FILE [Script Option 2] line 3")));
    EXPECT_THAT(game.Run(R"(secondarySceneLoad(1, "none.ovq");)"),
                ElementsAre(HasSubstr("/none.ovq not found.")));
    game.scene.addedObjects[0]->faces[0].nt = -2; // those of slots get textures when they are saved
    SaveLevel(game, "");
    EXPECT_THAT(game.Run(R"(LOGerror(secondarySceneLoad(1, "level.ovq"));)"),
                ElementsAre("0: File contains invalid textures indices."));
}

TEST(SecondaryScenes, AFileIsDrawnWithItsTexturesAndLit) {
    TestGame game({.picture = true});
    SaveLevel(game, "");
    game.Compile(R"(
        int frame;
        vector place, white;
        void LOOP() {
            if (frame == 0) {
                secondarySceneLoad(1, "level.ovq");
                SceneClean(0, 0, 0, 0, 0);
            } else {
                LOGpixel(32, 32);
                secondarySceneDraw(1);
                LOGpixel(32, 32);
                place.z = 3;
                white.x = 1;
                secondarySceneDrawLight(1, place, white, 0.1, 0);
                LOGpixel(32, 32);
            }
            frame++;
        })");
    game.Start();
    game.Frames(2);
    EXPECT_THAT(game.logged, ElementsAre("0 0 0", "26 0 0", "255 0 0"));
}

TEST(SecondaryScenes, AThousandLivesLeaveNothingBehind) {
    TestGame game;
    SaveLevel(game, R"(
        void OPEN() { setCloneWOAsAdditionnal(0, 1); }
        void LOOP() {
            secondarySceneSetInt(0, secondarySceneGetInt(0) + 1);
            if (secondarySceneGetInt(1)) {
                secondarySceneFree(stackSecondaryScene(0));
                setAddedXYZ(0, 1, 2, 3);
            }
        }
        void CLOSE() {})");
    game.Compile(R"(
        int round;
        void LOOP() {
            secondarySceneLoad(1, "level.ovq");
            secondarySceneDuplicate(2, 1);
            secondarySceneOPEN(1);
            secondarySceneRegister(1);
            secondarySceneRegister(2);
            secondarySceneDraw(2);
            secondarySceneSetInt(1, round % 2);
            secondarySceneLOOP(1);
            secondarySceneFree(1);
            secondarySceneLOOP(2);
            round++;
        })");
    game.Start();
    auto& gpu = static_cast<RecordingGpuDevice&>(*game.device.gpu);
    const auto bytesAfter = [&](int frames) {
        for (int i = 0; i < frames; i++) {
            game.Frames();
            DrawGameView(game.session);
            gpu.calls.clear();
            gpu.pushed.clear();
        }
        return mallinfo2().uordblks + mallinfo2().hblkhd;
    };
    const size_t bytes = bytesAfter(100);
    EXPECT_LT(bytesAfter(900), bytes + 100'000);
    EXPECT_THAT(game.logged, IsEmpty());
    EXPECT_THAT(game.scene.registeredSecondaryScenes, IsEmpty());
    EXPECT_EQ(game.scene.addedObjects[0]->y, 0) << "a freed scene's script went on in the main one";
    EXPECT_THAT(game.Run("LOGi(secondarySceneGetInt(0));"), ElementsAre("2000"));
}

// Slot 0 with objects, clones and a script, and its duplicate in slot 1.
void FillTwoSlots(Session& session) {
    SceneRecord& main = *session.scenes->mainScene;
    SecondaryScene& secondary = CreateSecondaryScene(session, 0);
    ShareSceneObjects(*secondary.scene, KeepScene(session, &main));
    FinishSecondaryScene(session, secondary);
    secondary.scene->clones = main.clones;
    EXPECT_TRUE(CompileSecondarySceneScript(
        session, secondary,
        "int callback(int n) { return n; } void OPEN() {} void LOOP() {} void CLOSE() {}"));
    DuplicateSecondaryScene(session, 1, 0);
}

TEST(SecondaryScenes, NoArgumentHurtsLoadedScenes) {
    const SessionBinder fill = [](Session& session) {
        AddGameHook(session, GameMoment::BeforeLoop, FillTwoSlots);
    };
    WalkScriptFunctions({.bind = BindScenesSubject, .bindOthers = fill}, TestScene::Full);
}

} // namespace
