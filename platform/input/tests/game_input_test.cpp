#include "platform/input/game_input.h"

#include <gtest/gtest.h>

namespace {

struct JoystickTest : testing::Test {
    JoystickTest() { input.keys = &keys; }

    // The arrow keys that are down after a poll.
    std::string Poll() {
        input.pads = {pad};
        PollJoystick(input, 1);
        return Arrows();
    }
    std::string Arrows() const {
        std::string down;
        for (int i = 0; i < 4; i++) {
            down += keys.keyStates[Key::Left + i] != 0 ? std::string(1, "LURD"[i]) : "";
        }
        return down;
    }

    KeyTable keys;
    GameInput input;
    GamePad pad;
};

} // namespace

TEST_F(JoystickTest, TheStickPressesArrows) {
    struct Step {
        float x;
        const char* arrows;
    };
    for (const Step& step : {Step{-0.45f, ""},
                             {-0.65f, "L"},
                             {-0.25f, "L"},
                             {0, ""},
                             {1, "R"},
                             {-1, "L"},
                             {-0.45f, "L"},
                             {0, ""}}) {
        pad.leftStick.x = step.x;
        EXPECT_EQ(Poll(), step.arrows) << step.x;
    }
}

TEST_F(JoystickTest, APadAtRestLeavesTheKeyboardAlone) {
    keys.keyStates[Key::Up] = 1;
    pad.hats = {{}};
    EXPECT_EQ(Poll(), "U");
    EXPECT_FALSE(input.padUsed);
    pad.hats = {{1, 1}};
    EXPECT_EQ(Poll(), "RD");
    pad.hats = {{}};
    EXPECT_EQ(Poll(), "");
    EXPECT_TRUE(input.padUsed);
}

TEST_F(JoystickTest, UnpluggingReleasesAll) {
    pad.buttons = {true, false, true};
    pad.leftStick.y = -1;
    EXPECT_EQ(Poll(), "U");
    const auto held = [&] {
        return keys.keyStates[Key::Space] + keys.keyStates[Key::RightShift] +
               input.mouseButtons[0] + input.joystickButtons[0] + input.joystickButtons[4];
    };
    EXPECT_EQ(held(), 5);
    input.pads.clear();
    PollJoystick(input, 1);
    EXPECT_EQ(held(), 0);
    EXPECT_EQ(Arrows(), "");
    EXPECT_FALSE(input.padUsed);
}

// As when another window takes it. The stick doesn't move meanwhile, and is pushed no second time.
TEST_F(JoystickTest, LosingTheKeyboardLeavesThePadHeld) {
    ApplyKeyEvent(keys, {.key = Key::Up, .down = true});
    pad.leftStick.x = 1;
    pad.buttons = {true};
    EXPECT_EQ(Poll(), "UR");
    ReleaseKeys(keys);
    EXPECT_EQ(Poll(), "R");
    EXPECT_EQ(keys.keyStates[Key::Space], 1);
    pad = {};
    EXPECT_EQ(Poll(), "");
    EXPECT_EQ(keys.keyStates[Key::Space], 0);
}

TEST_F(JoystickTest, TheSecondStickMovesThePointer) {
    pad.rightStick = {1, -0.5f};
    Poll();
    input.mouseCentred = true;
    Poll();
    pad.rightStick = {};
    Poll();
    EXPECT_FLOAT_EQ(input.virtualPointerX, 5 + 8.5f);
    EXPECT_EQ(input.virtualPointerY, 0);
    input.mouseCentred = false;
    Poll();
    EXPECT_EQ(input.virtualPointerX, 0);
}

TEST(Keyboard, RepetitionsDontPileUp) {
    KeyTable keys;
    for (const bool repeated : {false, true, true, false}) {
        ApplyKeyEvent(keys, {.key = 'W', .down = true, .repeated = repeated, .text = U"w"});
    }
    EXPECT_EQ(keys.typedText, U"ww");
    ApplyKeyEvent(keys, {.key = 'W', .down = true, .repeated = true});
    ApplyKeyEvent(keys, {.key = 'W'});
    AddTypedText(keys, U"ll"); // by an input method, without a key
    EXPECT_EQ(keys.typedText, U"wwll");
}

// Games have texts in the code page 1252, and what it lacks is left out.
TEST_F(JoystickTest, TypedCharactersComeInTheCodePage) {
    keys.typedText = U"é€ł";
    for (const int expected : {0xE9, 0x80, -1}) {
        input.charAvailable = false;
        LatchTypedCharacter(input);
        EXPECT_EQ(input.charAvailable ? input.lastChar : -1, expected);
    }
}
