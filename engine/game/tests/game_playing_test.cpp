#include "engine/game/game_playing.h"

#include "engine/animation/skeleton.h"
#include "engine/game/edited_scene.h"
#include "engine/game/game_camera.h"
#include "engine/game/glow_pass.h"
#include "engine/game/run_shares.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/vertex_keys.h"
#include "engine/scene/texture_loading.h"
#include "engine/scriptapi/arguments/variable_arguments.h"
#include "engine/scriptapi/testing/tests/test_game.h"

using testing::ElementsAre;

// Twice: nothing of the first game is left for the second.
TEST(GamePlaying, RunsTheScriptAndRestoresTheScene) {
    TestGame game;
    SceneRecord& scene = game.scene;
    scene.addedObjects[1]->name = "NAV0";
    scene.zfar = 77;
    game.Compile(
        "int n = 5; void OPEN() { n += NBWO + NBWOADDED; LOGi(n); }"
        "void LOOP() { n++; } void CLOSE() { LOGi(n * 100); }");
    EXPECT_TRUE(RunGameFrame(game.session)); // no game runs
    for (int run = 0; run < 2; run++) {
        game.logged.clear();
        game.Start();
        EXPECT_FALSE(scene.addedStates[1].visible);
        EXPECT_EQ(scene.zfar, 10000);
        scene.worldObjects[1]->y = scene.addedObjects[0]->x = 8;
        scene.addedStates[2].visible = false;
        scene.ambient.x = scene.orbitAngles.distance = game.device.lights[0].range = 0.75f;
        game.session.project.workFolder = "/elsewhere";
        game.Frames(2);
        game.session.game->runStopRequest = stopGame;
        game.Frames(1);
        EXPECT_FALSE(game.session.game->gameRunActive);

        EXPECT_THAT(game.logged, ElementsAre("10", "1200"));
        EXPECT_EQ(scene.worldObjects[1]->y, 4);
        EXPECT_EQ(scene.addedObjects[0]->x, 0);
        EXPECT_TRUE(scene.addedStates[2].visible);
        EXPECT_EQ(scene.orbitAngles.distance, 8);
        EXPECT_EQ(scene.ambient.x, 0.1f);
        EXPECT_EQ(game.device.lights[0].range, 40);
        EXPECT_EQ(scene.zfar, 77);
        EXPECT_EQ(WorkFolder(game.session.project), game.folder.Path());
    }
}

TEST(GamePlaying, ScriptsSeeTheEnginesNumbers) {
    TestGame game;
    SceneRecord& scene = game.scene;
    GlowOptions& glow = SessionShare<GlowOptions>(game.session);
    ASSERT_TRUE(ResizeAnimationKeys(scene.keyframeTrack, AnimatedSceneOf(scene), 4));
    scene.scriptParameters = {7, 0, 0, 9};
    glow.glowLevel = 2;
    game.session.game->fixedFrameStep = 1;
    PlayOptions& options = game.session.game->options;
    options.showEnvironment = true;
    game.Compile(
        "void OPEN() { LOGi(PARAMETER1 + PARAMETER4); LOGi(NBFRAMES); LOGi(GLOW);"
        " SPEED = 1000; GLOW = 5; HIGHLIGHT = 1; PARAMETER2 = 3; }"
        "void LOOP() { LOGi(KEY); } void CLOSE() { }");
    game.Start();
    EXPECT_EQ(glow.glowLevel, 5);
    game.Frames(3);
    options.showEnvironment = options.executeScript = false; // as setParam does
    // The user's choices.
    RunShare<PanelLevels>(game.session).highlight = 4;
    RunShare<PanelLevels>(game.session).switches.drawGrid = true;
    EXPECT_TRUE(StopGameRun(game.session));
    EXPECT_THAT(game.logged, ElementsAre("16", "4", "2", "0", "0", "1"));
    EXPECT_EQ(glow.glowLevel, 2);
    EXPECT_EQ(glow.highlightLevel, 4);
    EXPECT_TRUE(options.showEnvironment && options.drawGrid);
    EXPECT_FALSE(options.executeScript); // for the next start
    EXPECT_EQ(scene.keyframeTrack.animationSpeed, KeyframeTrack().animationSpeed);
    EXPECT_EQ(scene.scriptParameters[1], 3);
    EXPECT_TRUE(game.session.project.hasChanges);
}

TEST(GamePlaying, ModulesChangeTheSpeedOfTheProjectsAnimation) {
    TestGame game;
    BeginScriptRun(game.session);
    game.scene.keyframeTrack.animationSpeed = 30;
    EndScriptRun(game.session);
    EXPECT_EQ(game.scene.keyframeTrack.animationSpeed, 30);
}

TEST(GamePlaying, EndsWhenTheUserStopsALongFrame) {
    TestGame game;
    game.session.host->keepAlive = [](std::string_view) { return true; };
    game.Compile("void LOOP() { } void CLOSE() { LOGi(1); }");
    game.Start();
    EXPECT_TRUE(game.session.script->keepAlive()); // as in a frame that ends by itself soon after
    game.Frames(1);
    EXPECT_FALSE(game.session.game->gameRunActive);
    EXPECT_THAT(game.logged, ElementsAre("1"));
}

TEST(GamePlaying, AnErrorEndsTheGameWithoutClose) {
    TestGame game;
    EXPECT_THAT(game.Play("int a[2];\nvoid f(int i) {\n a[i] = 1;\n}\n"
                          "void LOOP() { LOGi(1); f(2); LOGi(2); } void CLOSE() { LOGi(3); }",
                          3),
                ElementsAre("1",
                            "error: Indices are overpassing array boundary. In calling "
                            "function \"f(...)\"."));
    EXPECT_EQ(game.session.game->errorLine, 3);
    EXPECT_TRUE(DescribeGameError(*game.session.game, 3).starts_with("Line 3: Indices"));
    // The next game begins without it.
    EXPECT_THAT(game.Run("LOGi(4);"), ElementsAre("4"));
    EXPECT_EQ(game.session.game->error, "");
}

TEST(GamePlaying, BeginsWithAllTexturesAndWhatTheTagsSay) {
    TestGame game;
    game.scene.addedObjects[0]->objectText = "DRAWLAST\n";
    DeferTextures(game.scene, 0);
    game.Run("");
    EXPECT_EQ(game.scene.textureLoading, nullptr);
    EXPECT_EQ(game.scene.addedStates[0].drawOrder, 1);
}

TEST(GamePlaying, BeginsWithTheFirstVertexKeys) {
    TestGame game;
    Object3D& room = *game.scene.worldObjects[0];
    for (const float x : {0.0f, 1.0f}) {
        room.keys.push_back(
            {"", std::vector<KeyVertex>(room.vertices.size(), {{x, 0, 0}, {1, 0, 0}})});
    }
    const WorldObjectState& state = game.scene.worldStates[0];
    for (const bool isBaked : {false, true}) {
        game.scene.superRender = isBaked;
        ApplyAnimationKey(room, isBaked ? 0 : 1); // baked light shows what the state names
        game.scene.worldStates[0].morphKey1 = 1;
        game.Start();
        EXPECT_EQ(state.morphKey1, 0);
        EXPECT_EQ(FindShownKey(room), 0);
        game.Stop();
        EXPECT_EQ(state.morphKey1, 1);
        EXPECT_EQ(FindShownKey(*game.scene.worldObjects[0]), 1);
    }
}

// A figure that walked out by its keys has no room, though its origin stays where it was.
TEST(GamePlaying, ClonesHaveTheRoomToWhichTheirKeysCarryThem) {
    TestGame game;
    EditKeyPose(*game.scene.worldSkeletons[1], 1, 0).translation.x = 50;
    Clone& walker = game.scene.clones[2];
    game.Run("");
    for (const auto& [key, room] : {std::pair{0, 0}, {1, -1}}) {
        walker.keyA = key;
        DrawGameView(game.session);
        EXPECT_EQ(walker.insider, room) << "key " << key;
    }
}

TEST(GamePlaying, PlaysWithoutScript) {
    TestGame game;
    game.Compile("void OPEN() { LOGi(1); } void LOOP() { LOGi(2); } void CLOSE() { LOGi(3); }");
    game.session.game->options.executeScript = false;
    game.Start();
    game.Frames();
    EXPECT_TRUE(game.session.game->gameRunActive);
    game.scene.addedObjects[2]->x = 50;
    EXPECT_TRUE(StopGameRun(game.session, false));
    EXPECT_EQ(game.scene.addedObjects[2]->x, 50);
    EXPECT_THAT(game.logged, ElementsAre());
}

TEST(GamePlaying, EffectsOfScriptsGoAtStartAndStop) {
    TestGame game;
    SceneRecord& scene = game.scene;
    for (const bool isStart : {true, false}) {
        scene.scriptShaders[3] = {std::make_shared<VertexBuffer>(), "water"};
        const std::weak_ptr<VertexBuffer> effect = scene.scriptShaders[3].buffer;
        for (auto* user :
             {&scene.worldStates[1].shaderContexts, &scene.addedStates[2].shaderContexts,
              &scene.materialShaderContexts.emplace_back()}) {
            *user = std::make_unique<ShaderContexts>();
            (*user)->light = effect.lock();
        }
        ASSERT_TRUE(isStart ? StartGameRun(game.session) : StopGameRun(game.session));
        EXPECT_TRUE(effect.expired()) << isStart;
        EXPECT_EQ(scene.scriptShaders[3].name, "water");
    }
}

namespace {

struct Counter {
    int count = 0;
};
struct Moments {
    std::string seen;
};

template <char letter>
void NoteMoment(Session& session) {
    SessionShare<Moments>(session).seen +=
        letter + std::to_string(RunShare<Counter>(session).count++);
}

void AddHooks(Session& session) {
    AddGameHook(session, GameMoment::Stopped, NoteMoment<'z'>);
    AddGameHook(session, GameMoment::Stop, NoteMoment<'e'>);
    AddGameHook(session, GameMoment::AfterLoop, NoteMoment<'a'>);
    AddGameHook(session, GameMoment::BeforeLoop, NoteMoment<'b'>);
    AddGameHook(session, GameMoment::Opened, NoteMoment<'o'>);
    AddGameHook(session, GameMoment::Start, NoteMoment<'s'>);
}

} // namespace

TEST(GamePlaying, RunSharesLastFromStartToStop) {
    TestGame game({.bind = AddHooks, .scene = TestScene::Empty});
    game.Play("", 2);
    game.Play("", 0);
    EXPECT_EQ(SessionShare<Moments>(game.session).seen, "s0o1b2a3b4a5e6z0s0o1e2z0");
}

TEST(GamePlaying, CallbacksEndWithTheirProgram) {
    TestGame game;
    game.Run("", "float twice(float x) { return 2 * x; }");
    const ScriptFunction* function = game.session.game->scripts.programs[0]->functions[0].get();
    const ScriptCallback callback = function;
    game.scene.clones[0].preShader = game.scene.preShaderDynamic = function;
    EXPECT_EQ(RunCallback(game.session, callback, {1.5f}), 3);
    game.Run("");
    EXPECT_FALSE(callback);
    EXPECT_EQ(game.scene.preShaderDynamic, nullptr);
}

// TIME_DT is in 60ths of a second; after a pause it starts anew.
TEST(GamePlaying, TimeOfFrames) {
    TestGame game({.scene = TestScene::Empty});
    GameRun& run = *game.session.game;
    run.fixedFrameStep = 0;
    game.Compile("void LOOP() { LOGi(TIME_DT >= 30); }");
    game.Start();
    // The first three build effects.
    for (const double seconds : {0.5, 0.5, 0.5, 0.5, 10.0}) {
        run.lastFrame -= seconds;
        game.Frames();
    }
    EXPECT_THAT(game.logged, ElementsAre("0", "0", "0", "1", "0"));
    run.lastAsked -= 2;
    EXPECT_GE(ElapsedMilliseconds(game.session), 2000);
    EXPECT_LT(ElapsedMilliseconds(game.session), 2000);

    // In a film, each frame of which may take the machine seconds.
    run.fixedFrameStep = 2;
    run.lastFrame -= 10;
    run.lastAsked = run.lastFrame;
    game.Frames();
    const float elapsed = ElapsedMilliseconds(game.session);
    EXPECT_GE(elapsed, 33);
    EXPECT_LT(elapsed, 5000);
}

TEST(GameCamera, LaterRulesWin) {
    TestGame game;
    const Vec3 start = {9, 9, 9}, way = {0, 5, -10};
    struct Case {
        const char* name;
        CameraRules rules;
        Vec3 eye, target;
    };
    for (const Case& c : {
             Case{"nothing there", {.eyeAddedIndex = 3, .followIndex = -6}, start, start},
             Case{"objects", {.eyeAddedIndex = 2, .followIndex = 1}, {6, 0, 0}, {3, 0, 0}},
             Case{"track",
                  {.followIndex = 1,
                  .cameraTrackMode = CameraTrackMode::Track,
                  .cameraTrackPoint = way},
                  {3, 5, -10},
                  {3, 0, 0}},
             Case{"clone", {.followIndex = -3, .cameraTrackPoint = way}, {1, 5, -6}, {1, 0, 4}},
             Case{"focus",
                  {.followIndex = 1, .focusPoint = Vec3{}, .cameraTrackPoint = way},
                  way,
                  {}},
         }) {
        Vec3 eye = start, target = start;
        ApplyCameraRules(game.session, c.rules, eye, target);
        EXPECT_EQ(eye, c.eye) << c.name;
        EXPECT_EQ(target, c.target) << c.name;
    }
}
