#pragma once

// The numbers of keys for games in players. Games know those of the editor; some were written for
// the numbers that players used to have: others for keys like F1, and for keys that type something
// the character's.

#include <array>
#include <cstdint>

#include "platform/input/keyboard.h"

struct Session;

// Keys by the characters that they type. Some characters have numbers of other keys in the editor,
// as p has that of F1, so they stand beside the key table, and only the functions of BindPlayerKeys
// know them.
struct CharacterKeys {
    std::array<int, 256> states = {};
    std::array<uint8_t, 512> pressed = {}; // what each key has typed, by its place; 0: nothing
};

// With Shift or Caps Lock, but not both.
struct CharacterShift {
    bool isUpper = false, isAltGr = false;
};

// `plain` is what the key types by itself. It lets go what it pressed, also if Shift went up first.
void PressCharacterKey(CharacterKeys& keys, int place, int plain, bool isDown,
                       CharacterShift shift);

// Gives keys like F1 their old numbers, too. Once in each frame.
void PressOldNumbers(KeyTable& keys);

void BindPlayerKeys(Session& session);
