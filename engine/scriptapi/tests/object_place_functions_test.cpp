#include "engine/scriptapi/tests/script_session.h"
#include "engine/session/game_run.h"

using testing::ElementsAre;

using ObjectPlaceFunctions = ScriptSession;

TEST_F(ObjectPlaceFunctions, PositionsAndRotations) {
    struct Case {
        const char* code;
        std::vector<float> logged;
        bool isByMatrix; // world object 1 afterwards
    };
    for (const Case& c : std::initializer_list<Case>{
             {"setXYZ(1, 2, 3, 4); LOGf(getX(1)); LOGf(getY(1)); LOGf(getZ(1));", {2, 3, 4}, false},
             {"setRXYZ(1, 2, 3, 4); LOGf(getRX(1)); LOGf(getRY(1)); LOGf(getRZ(1));",
              {2, 3, 4},
              false},
             {"setObjectRotation(1, 0, 90, 0); setXYZ(1, 5, 6, 7); LOGf(getX(1)); LOGf(getRY(1));",
              {5, 90},
              true},
             {"v.x = 8; setObjectPosition(1, 1, 1, 1); setWorldVectorXYZ(1, v);"
              "getWorldXYZ(1, w); LOGf(w.x);",
              {8},
              false},
             {"setXYZ(1, 2, 3, 4); setObjectStartPosition(1); LOGf(getX(1)); LOGf(getY(1));",
              {1, 0},
              false},
             {"setAddedXYZ(2, 2, 3, 4); setAddedRXYZ(2, 5, 6, 7); getAddedRXYZ(2, v);"
              "LOGf(getAddY(2)); LOGf(v.z);",
              {3, 7},
              false}}) {
        logged.clear();
        Compile("vector v, w; void OPEN() {" + std::string(c.code) +
                "} void LOOP() { } void CLOSE() { }");
        EXPECT_TRUE(StartGameRun(session)) << c.code << session.game->error;
        EXPECT_EQ(logged, c.logged) << c.code;
        EXPECT_EQ(scene.worldObjects[1]->placedByMatrix, c.isByMatrix) << c.code;
        StopGameRun(session);
    }
}

// The matrix holds what the fields say, and stays when only they change.
TEST_F(ObjectPlaceFunctions, PlacedByMatrix) {
    Compile(
        "void OPEN() { setObjectRotation(1, 0, 90, 0); setObjectPosition(1, 1, 2, 3);"
        "setXYZ(1, 7, 7, 7); } void LOOP() { } void CLOSE() { }");
    ASSERT_TRUE(StartGameRun(session));
    Mat4 expected;
    Mat4RotateEulerDegrees(expected, 0, 90, 0);
    Mat4Translate(expected, 1, 2, 3);
    EXPECT_EQ(scene.worldObjects[1]->placementMatrix, expected);
}

TEST_F(ObjectPlaceFunctions, ObjectsThatDoNotExist) {
    for (const char* code : {"getX(2);", "getAddRZ(-1);", "setAddedXYZ(3, 0, 0, 0);",
                             "getWorldXYZ(2, v);", "setObjectAddedStartPosition(3);"}) {
        Compile("vector v; void OPEN() {" + std::string(code) +
                "} void LOOP() { } void CLOSE() { }");
        EXPECT_FALSE(StartGameRun(session)) << code;
        StopGameRun(session);
    }
}
