#include "platform/input/keyboard.h"
#include "platform/ui/key_numbers.h"

#include <gtest/gtest.h>

namespace {

KeyEvent Press(int key, std::u32string text = {}) {
    return {.key = key, .down = true, .text = std::move(text)};
}

TEST(KeyTable, KeepsLeftAndRightModifiersApart) {
    KeyTable keys;
    ApplyKeyEvent(keys, Press(Key::LeftShift));
    ApplyKeyEvent(keys, Press(Key::RightShift));
    ApplyKeyEvent(keys, {.key = Key::LeftShift});
    EXPECT_EQ(keys.keyStates[Key::LeftShift], 0);
    EXPECT_EQ(keys.keyStates[Key::RightShift], 1);
    EXPECT_EQ(keys.keyStates[Key::Shift], 1) << "one of them is still held";
    ApplyKeyEvent(keys, {.key = Key::RightShift});
    EXPECT_EQ(keys.keyStates[Key::Shift], 0);
}

TEST(KeyTable, QueuesEveryCharacter) {
    KeyTable keys;
    ApplyKeyEvent(keys, Press('A', U"a"));
    ApplyKeyEvent(keys, Press(Key::Return, U"\r"));
    ApplyKeyEvent(keys, Press(0, U"é€"));
    ReleaseKeys(keys);
    std::u32string typed;
    while (const char32_t c = TakeTypedCharacter(keys)) {
        typed += c;
    }
    EXPECT_EQ(typed, U"aé€");
}

TEST(KeyTable, ReleaseKeepsModifiersForMenuCommands) {
    KeyTable keys;
    ApplyKeyEvent(keys, Press('W'));
    ApplyKeyEvent(keys, Press(Key::LeftCtrl));
    ReleaseKeys(keys, false);
    EXPECT_EQ(keys.keyStates['W'], 0);
    EXPECT_EQ(keys.keyStates[Key::Ctrl], 1);
    EXPECT_EQ(keys.keyStates[Key::LeftCtrl], 1);
}

// Symbols as X11 gives them for keys of different layouts.
TEST(KeyNumber, FollowsTheLayoutForLettersAndThePlaceForTheRest) {
    const struct {
        const char* what;
        unsigned symbol;
        int scanCode;
        int number;
    } cases[] = {
        {"a", 'a', 30, 'A'},
        {"a on a French keyboard", 'a', 16, 'A'},
        {"comma on a French keyboard", ',', 50, 0},
        {"the same with Shift", '?', 50, 0},
        {"M on a French keyboard", 'm', 39, 'M'},
        {"W on a Hebrew keyboard", '\'', 17, 'W'},
        {"Q on a Greek keyboard", ';', 16, 'Q'},
        {"Cyrillic letter in the place of A", 0x6c6, 30, 'A'},
        {"Shift and 1", '!', 2, '1'},
        {"1 on a French keyboard", '&', 2, '1'},
        {"right Shift", 0xffe2, 54, Key::RightShift},
        {"AltGr", 0xfe03, 100, Key::RightAlt},
        {"left Alt while Shift is held", 0xffe7, 56, Key::LeftAlt},
        {"7 of the number pad", 0xffb7, 71, Key::Pad0 + 7},
        {"the same without Num Lock", 0xff95, 71, Key::Home},
        {"F12", 0xffc9, 88, Key::F1 + 11},
        {"unknown", 0x1008ff11, 114, 0},
    };
    for (const auto& c : cases) {
        EXPECT_EQ(KeyNumber({.symbol = c.symbol, .scanCode = c.scanCode}), c.number) << c.what;
    }
    constexpr unsigned padLeft = 0xff96, left = 0xff51;
    EXPECT_EQ(KeyNumber({.symbol = padLeft, .meansPadDigit = true}), Key::Pad0 + 4);
    EXPECT_EQ(KeyNumber({.symbol = left, .meansPadDigit = true}), Key::Left);
}

} // namespace
