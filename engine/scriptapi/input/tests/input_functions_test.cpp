#include "engine/mesh/object3d.h"
#include "engine/scriptapi/testing/tests/test_game.h"

using testing::ElementsAre;

TEST(InputFunctions, KeysBelongToTheShownGame) {
    TestGame game;
    ApplyKeyEvent(game.keys, {.key = 'Z', .scanCode = 17, .down = true});
    ApplyKeyEvent(game.keys, {.key = Key::RightAlt, .down = true});
    const std::string_view ask =
        "LOGall(pad(33), pad(34), gamerPad(2), gamerPad(0), keyboardGet(90), keyState(90));";
    EXPECT_THAT(game.Run(ask), ElementsAre("1 0 1 0 1 1"));
    game.host.input.foregroundInput = false;
    EXPECT_THAT(game.Run("unPad(33);" + std::string(ask)), ElementsAre("0 0 1 0 0 1"));
    game.host.input.foregroundInput = true;
    EXPECT_THAT(game.Run("LOGi(Pad(33)); unPad(33); LOGi(pad(33));"), ElementsAre("1", "0"));
}

TEST(InputFunctions, EachFrameGetsOneTypedCharacter) {
    TestGame game;
    game.Compile(
        "void LOOP() { int has, edit, taken; has = isKeyDown(); edit = isKeyEdit();"
        "taken = alphaNum(); LOGall(has, edit, taken, number()); }");
    game.keys.typedText = U"before the start";
    game.Start();
    game.keys.typedText = U"a~\u00E9";
    game.Frames(4);
    EXPECT_THAT(game.logged, ElementsAre("1 97 97 -1", "1 0 -1 -1", "1 233 -1 -1", "0 233 -1 -1"));
}

TEST(InputFunctions, ThePadPressesKeysUntilTheGameStops) {
    TestGame game;
    game.host.input.pads.emplace_back().buttons = {true, true};
    game.Compile(
        "void LOOP() { LOGall(pad(4), mouseButton(0), joystick(1), joystick(2),"
        "hasGamePad()); mouseOff(0); }");
    game.Start();
    game.Frames(2);
    game.Stop();
    EXPECT_THAT(game.logged, ElementsAre("1 1 1 0 1", "1 0 1 0 1"));
    EXPECT_EQ(game.keys.keyStates[Key::Space], 0);
}

TEST(InputFunctions, WhatAScriptPressesIsUpAfterTheGame) {
    TestGame game;
    for (const bool inBackground : {false, true}) {
        game.host.input.foregroundInput = true;
        game.Run("keyboardSet(38, 1);");
        EXPECT_EQ(game.keys.keyStates[Key::Up], 1);
        game.host.input.foregroundInput = !inBackground;
        game.Stop();
        EXPECT_EQ(game.keys.keyStates[Key::Up], 0);
    }
}

TEST(InputFunctions, ThePointerIsMeasuredInTheTarget) {
    TestGame game;
    GameInput& input = game.host.input;
    game.Compile(
        "void LOOP() { LOGall(xMouse(), yMouse(), testMouse(13, 24, 5),"
        "testMouse(13, 24, 6)); }");
    game.Start();
    input.mouseX = 10;
    input.mouseY = 20;
    game.Frames();
    input.scriptInputBlocked = true;
    input.mouseX = 50;
    game.Frames();
    input.scriptInputBlocked = false;
    SelectRenderTarget(game.device, 50038); // 128 pixels, twice the view
    game.Frames();
    EXPECT_THAT(game.logged, ElementsAre("10 20 0 1", "10 20 0 0", "100 40 0 0"));
    EXPECT_THAT(game.Run("mouseCenter(); LOGi(xMouse());"), ElementsAre("32"));
}

// A box that physics has moved is picked where it is seen, and not where it was.
TEST(InputFunctions, PicksFollowMatricesAndScales) {
    TestGame game;
    game.Compile(
        "vector v; void LOOP() { v.Init(0, 0, 1); setPointerVector(v);"
        "getPointerVector(v); LOGall(isPointerAdded(), getPointerNum(), v); }");
    game.Start();
    game.scene.camera = {0, 0, -8};
    Object3D& box = *game.scene.addedObjects[2];
    box.placedByMatrix = true;
    box.placementMatrix = {};
    box.placementMatrix[10] = 4;
    Mat4TranslateVec(box.placementMatrix, {0, 0, -3});
    game.Frames();
    ASSERT_EQ(game.logged.size(), 1u);
    EXPECT_THAT(game.logged[0], testing::StartsWith("1 2 "));
    EXPECT_THAT(game.logged[0], testing::HasSubstr("-5"));
}
