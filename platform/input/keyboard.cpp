#include "platform/input/keyboard.h"

namespace {

struct SidedKey {
    int either;
    int left;
    int right;
};

constexpr SidedKey sidedKeys[] = {{Key::Shift, Key::LeftShift, Key::RightShift},
                                  {Key::Ctrl, Key::LeftCtrl, Key::RightCtrl},
                                  {Key::Alt, Key::LeftAlt, Key::RightAlt}};

// Places of W, S, A and D.
constexpr std::array<int, 4> wasdScanCodes = {17, 31, 30, 32};

// Nobody may want the text, as while a game runs.
constexpr size_t longestTypedText = 4096;

bool IsControlCharacter(char32_t c) {
    return c < 32 || (c >= 127 && c < 160);
}

} // namespace

void ApplyKeyEvent(KeyTable& keys, const KeyEvent& event) {
    const int state = event.down ? 1 : 0;
    if (event.key > 0 && event.key < static_cast<int>(keys.keyStates.size())) {
        keys.keyStates[event.key] = state;
        if (event.down) {
            keys.lastKeyCode = event.key;
        }
    }
    for (const SidedKey& key : sidedKeys) {
        if (event.key == key.left || event.key == key.right) {
            keys.keyStates[key.either] = keys.keyStates[key.left] | keys.keyStates[key.right];
        }
    }
    for (size_t i = 0; i < wasdScanCodes.size(); i++) {
        if (event.scanCode == wasdScanCodes[i]) {
            keys.wasdKeys[i] = state;
        }
    }
    keys.capsLockOn = event.capsLockOn;
    keys.isRepeating = event.down && event.repeated;
    AddTypedText(keys, event.text);
}

void AddTypedText(KeyTable& keys, std::u32string_view text) {
    for (const char32_t c : text) {
        const bool isWaiting = keys.isRepeating && keys.typedText.ends_with(c);
        if (!IsControlCharacter(c) && !isWaiting) {
            keys.typedText.push_back(c);
        }
    }
    if (keys.typedText.size() > longestTypedText) {
        keys.typedText.erase(0, keys.typedText.size() - longestTypedText);
    }
}

void HoldKey(KeyTable& keys, int key, bool isDown) {
    keys.keyStates[key] = isDown ? 1 : 0;
    keys.isHeldElsewhere[key] = isDown;
}

void ReleaseKeys(KeyTable& keys, bool modifiersToo) {
    for (int key = 0; key < std::ssize(keys.keyStates); key++) {
        const bool isModifier = IsModifier(key) || (key >= Key::Shift && key <= Key::Alt);
        if (!keys.isHeldElsewhere[key] && (modifiersToo || !isModifier)) {
            keys.keyStates[key] = 0;
        }
    }
    keys.wasdKeys.fill(0);
}

char32_t TakeTypedCharacter(KeyTable& keys) {
    if (keys.typedText.empty()) {
        return 0;
    }
    const char32_t first = keys.typedText.front();
    keys.typedText.erase(0, 1);
    return first;
}
