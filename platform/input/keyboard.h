#pragma once

// The keyboard's state. A window keeps one table up to date; whoever needs keys reads it, and takes
// a key for itself by setting its entry to 0.

#include <array>
#include <string>

// Entries of KeyTable::keyStates. Letters and the digits above them have their capital's code: 'A',
// '7'. Scripts and settings hold these numbers.
namespace Key {
enum : int {
    Backspace = 8,
    Tab = 9,
    Return = 13,
    Shift = 16, // either one
    Ctrl = 17,
    Alt = 18,
    Pause = 19,
    CapsLock = 20,
    Escape = 27,
    Space = 32,
    PageUp = 33,
    PageDown = 34,
    End = 35,
    Home = 36,
    Left = 37,
    Up = 38,
    Right = 39,
    Down = 40,
    PrintScreen = 44,
    Insert = 45,
    Delete = 46,
    LeftMeta = 91,
    RightMeta = 92,
    Menu = 93,
    Pad0 = 96, // to 105: Pad9
    PadMultiply = 106,
    PadAdd = 107,
    PadSubtract = 109,
    PadDecimal = 110,
    PadDivide = 111,
    F1 = 112, // to 135: F24
    NumLock = 144,
    ScrollLock = 145,
    LeftShift = 160,
    RightShift = 161,
    LeftCtrl = 162,
    RightCtrl = 163,
    LeftAlt = 164,
    RightAlt = 165,  // AltGr
    Semicolon = 186, // this and the following: by the place on an American keyboard
    Plus = 187,
    Comma = 188,
    Minus = 189,
    Period = 190,
    Slash = 191,
    Grave = 192,
    LeftBracket = 219,
    Backslash = 220,
    RightBracket = 221,
    Quote = 222,
    Angle = 226, // between left Shift and Z
};
}

inline bool IsModifier(int key) {
    return key >= Key::LeftShift && key <= Key::RightAlt;
}

struct KeyEvent {
    int key = 0;      // 0: a key without a number here
    int scanCode = 0; // the key's place, whatever the layout: 17 is W on an American keyboard
    bool down = false;
    bool repeated = false; // the system repeats a held key
    bool capsLockOn = false;
    std::u32string text = {}; // the characters that it types
};

struct KeyTable {
    std::array<int, 512> keyStates{}; // 1 from press to release, and again with each repetition
    std::array<bool, 512> isHeldElsewhere{}; // by HoldKey
    std::array<int, 4> wasdKeys{};           // the keys in the places of W, S, A and D
    int lastKeyCode = 0;
    bool capsLockOn = false;
    bool isRepeating = false; // the last event was a repetition of a held key
    // Characters that nobody has taken yet, oldest first, without control characters. Clear it when
    // text entry begins.
    std::u32string typedText;
};

void ApplyKeyEvent(KeyTable& keys, const KeyEvent& event);

// What the last press types. Repetitions that nobody has taken don't pile up: a slow program would
// go on writing after the key's release.
void AddTypedText(KeyTable& keys, std::u32string_view text);

// Presses or releases a key in the name of a game pad or a hand.
void HoldKey(KeyTable& keys, int key, bool isDown);

// Keys up, as when another window takes the keyboard. Typed text stays, and so does what is held
// elsewhere.
void ReleaseKeys(KeyTable& keys, bool modifiersToo = true);

// Takes the oldest typed character; 0: none.
char32_t TakeTypedCharacter(KeyTable& keys);
