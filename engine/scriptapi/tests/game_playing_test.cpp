#include "engine/scriptapi/game_playing.h"

#include "engine/script/context.h"
#include "engine/scriptapi/tests/script_session.h"
#include "engine/session/game_run.h"

using testing::ElementsAre;
using testing::IsEmpty;

using GamePlaying = ScriptSession;

// Twice: nothing of the first game is left for the second.
TEST_F(GamePlaying, RunsTheScriptAndRestoresTheScene) {
    scene.addedObjects[1]->name = "NAV0";
    scene.orbitAngles = {100, 200, 15};
    Compile(
        "int n = 5;"
        "void OPEN() { n += NBWO + NBWOADDED; LOGi(n); setXYZ(1, 7, 8, 9); }"
        "void LOOP() { n++; setObjectAddedPosition(0, n, 0, 0); camera(n, 2, 30);"
        "    if (n == 12) stopOVQ(); }"
        "void CLOSE() { LOGi(n * 100); }");
    EXPECT_TRUE(RunGameFrame(session)); // no game runs
    for (int run = 0; run < 2; run++) {
        logged.clear();
        ASSERT_TRUE(StartGameRun(session)) << session.game->error;
        EXPECT_EQ(scene.worldObjects[1]->y, 8);
        EXPECT_FALSE(scene.addedStates[1].visible);
        scene.zfar = 5;
        scene.addedStates[2].visible = false;
        EXPECT_TRUE(RunGameFrame(session));
        EXPECT_EQ(scene.addedObjects[0]->x, 11);
        EXPECT_EQ(scene.orbitAngles.yaw, 11);
        EXPECT_TRUE(RunGameFrame(session)); // asks for the end
        EXPECT_TRUE(session.game->gameRunActive);
        EXPECT_TRUE(RunGameFrame(session));
        EXPECT_FALSE(session.game->gameRunActive);

        EXPECT_THAT(logged, ElementsAre(10, 1200));
        EXPECT_EQ(scene.worldObjects[1]->x, 1);
        EXPECT_EQ(scene.worldObjects[1]->y, 0);
        EXPECT_EQ(scene.addedObjects[0]->x, 0);
        EXPECT_FALSE(scene.addedObjects[0]->placedByMatrix);
        EXPECT_TRUE(scene.addedStates[2].visible);
        EXPECT_EQ(scene.orbitAngles.distance, 15);
        EXPECT_EQ(scene.zfar, 10000);
    }
}

TEST_F(GamePlaying, ErrorsEndTheScriptButNotTheGame) {
    Compile(
        "void OPEN() { } void LOOP() { LOGi(1); setXYZ(2, 0, 0, 0); LOGi(2); }"
        "void CLOSE() { LOGi(3); }");
    ASSERT_TRUE(StartGameRun(session));
    EXPECT_FALSE(RunGameFrame(session));
    EXPECT_EQ(session.game->error,
              "Number of -World Objects- is overpassed. In calling function \"LOOP(...)\".");
    EXPECT_TRUE(RunGameFrame(session));
    EXPECT_TRUE(session.game->gameRunActive);
    EXPECT_TRUE(StopGameRun(session));
    EXPECT_THAT(logged, ElementsAre(1));
    // The next game begins without it.
    EXPECT_TRUE(StartGameRun(session));
    EXPECT_EQ(session.game->error, "");
}

// The two that wait would wait for themselves and for each other.
TEST_F(GamePlaying, WaitsForParallelFunctions) {
    Compile(
        "int a, b; parallel one() { waitParallels(); a = 1; }"
        "parallel two() { waitParallels(); b = 2; }"
        "void OPEN() { one(); two(); waitParallels(); LOGi(a + b); LOGi(join()); }"
        "void LOOP() { } void CLOSE() { }");
    ASSERT_TRUE(StartGameRun(session));
    EXPECT_THAT(logged, ElementsAre(3, 1));
}

TEST_F(GamePlaying, StopsEndlessParallelFunctions) {
    session.script->parallelGraceSeconds = 0.01;
    Compile(
        "parallel work() { while (1) { } } void OPEN() { LOGi(join()); work(); LOGi(join()); }"
        "void LOOP() { } void CLOSE() { LOGi(join()); work(); }");
    for (int run = 0; run < 2; run++) {
        logged.clear();
        ASSERT_TRUE(StartGameRun(session));
        EXPECT_TRUE(StopGameRun(session));
        EXPECT_THAT(logged, ElementsAre(1, 0, 1));
    }
}

TEST_F(GamePlaying, ProjectsWithoutScriptsArePlayed) {
    ASSERT_TRUE(StartGameRun(session));
    EXPECT_TRUE(RunGameFrame(session));
    EXPECT_TRUE(session.game->gameRunActive);
    scene.addedObjects[2]->x = 50;
    EXPECT_TRUE(StopGameRun(session, false));
    EXPECT_EQ(scene.addedObjects[2]->x, 50);
}

TEST_F(GamePlaying, EffectsOfScriptsGoAtStartAndStop) {
    for (const bool isStart : {true, false}) {
        scene.scriptShaders[3] = {std::make_shared<VertexBuffer>(), "water"};
        const std::weak_ptr<VertexBuffer> effect = scene.scriptShaders[3].buffer;
        for (auto* user :
             {&scene.worldStates[1].shaderContexts, &scene.addedStates[2].shaderContexts,
              &scene.materialShaderContexts.emplace_back()}) {
            *user = std::make_unique<ShaderContexts>();
            (*user)->light = effect.lock();
        }
        ASSERT_TRUE(isStart ? StartGameRun(session) : StopGameRun(session));
        EXPECT_TRUE(effect.expired()) << isStart;
        EXPECT_EQ(scene.scriptShaders[3].name, "water");
    }
}

// TIME_DT is in 60ths of a second; after a pause it starts anew.
TEST_F(GamePlaying, TimeOfFrames) {
    Compile("void OPEN() { } void LOOP() { LOGf(TIME_DT); } void CLOSE() { }");
    ASSERT_TRUE(StartGameRun(session));
    for (const double seconds : {0.5, 10.0}) {
        session.game->lastFrame -= seconds;
        EXPECT_TRUE(RunGameFrame(session));
    }
    ASSERT_EQ(logged.size(), 2u);
    EXPECT_NEAR(logged[0], 30, 10);
    EXPECT_EQ(logged[1], 1);
    session.game->lastAsked -= 2;
    EXPECT_NEAR(ElapsedMilliseconds(session), 2000, 500);
    EXPECT_LT(ElapsedMilliseconds(session), 500);
}
