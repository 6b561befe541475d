#include "engine/mesh/object3d.h"
#include "engine/scriptapi/testing/tests/test_game.h"

using testing::ElementsAre;

// The matrix holds what the fields say, and stays when only they change.
TEST(ObjectPlace, PlacedByMatrix) {
    TestGame game;
    game.Run("setObjectRotation(1, 0, 90, 0); setObjectPosition(1, 1, 2, 3); setXYZ(1, 7, 7, 7);");
    Mat4 expected;
    Mat4RotateEulerDegrees(expected, 0, 90, 0);
    Mat4Translate(expected, 1, 2, 3);
    EXPECT_TRUE(game.scene.worldObjects[1]->placedByMatrix);
    EXPECT_EQ(game.scene.worldObjects[1]->placementMatrix, expected);

    game.Run("setObjectPosition(1, 1, 1, 1); setWorldVectorXYZ(1, v);", "vector v;");
    EXPECT_FALSE(game.scene.worldObjects[1]->placedByMatrix);
}

// Also of objects that no draw needs.
TEST(ObjectPlace, MatricesFollowInEachFrame) {
    TestGame game;
    EXPECT_THAT(game.Play("vector v, w; int n;"
                          "void OPEN() { setXYZ(1, 5, 0, 0); setAddedXYZ(1, 0, 7, 0); }"
                          "void LOOP() {"
                          "    getWorldMatrixXYZ(1, v); getAddedMatrixXYZ(1, w); LOGall(v.x, w.y);"
                          "    n++; setXYZ(1, n, 0, 0); setAddedXYZ(1, 0, n, 0);"
                          "}",
                          3),
                ElementsAre("5 7", "1 1", "2 2"));
}

TEST(CurrentScene, IsChosenByNumber) {
    TestGame game;
    AddSecondaryScene(*game.session.scenes)->scene = std::make_shared<SceneRecord>();
    EXPECT_THAT(game.Run("sceneSet(0); LOGall(sceneGet(), nbWO(), NBWO);"
                         "sceneSet(MAINSCENE); LOGall(sceneGet(), nbWOADD(), worldI());"
                         "LOGerror(sceneSet(1));"),
                ElementsAre("0 0 2", "-1 3 -1", "0: Parameters not initialized."));
}

// The system holds names in UTF-8; in a script each byte is a character.
TEST(ObjectNames, MeetTheTextsOfScripts) {
    TestGame game;
    game.scene.addedObjects[1]->name = "Clé";
    EXPECT_THAT(game.Run("char s[128]; getWOAddedName(1, s);"
                         "LOGall(getWOAddedByName(\"Cl\xE9\"), checkMatchWOAddedName(1, \"\xE9\"),"
                         "       strlen(s), strcmp(s, \"Cl\xE9\"));"),
                ElementsAre("1 1 3 0"));
}
