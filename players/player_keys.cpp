#include "players/player_keys.h"

#include <utility>

#include "engine/scriptapi/arguments/handlers.h"
#include "engine/session/game_host.h"
#include "players/player.h"

namespace {

struct OldKey {
    int key, oldNumber;
};
constexpr OldKey oldKeys[] = {{Key::Up, 256},       {Key::Down, 257},      {Key::Left, 258},
                              {Key::Right, 259},    {Key::LeftShift, 129}, {Key::RightShift, 130},
                              {Key::LeftCtrl, 132}, {Key::RightCtrl, 133}, {Key::LeftAlt, 135},
                              {Key::RightAlt, 136}, {Key::Backspace, 127}, {Key::Home, 297},
                              {Key::End, 299}};
constexpr int oldF1 = 260, functionKeys = 12;
constexpr int oldEither[] = {128, 131, 134}; // Shift, Ctrl, Alt: the next two are left and right

// As French keyboards have them.
struct CharacterKey {
    int plain, upper, altGr;
};
constexpr CharacterKey characterKeys[] = {
    {',', '?', ','}, {';', '.', ';'}, {':', '/', ':'}, {'=', '+', '}'},
    {')', ')', ']'}, {'*', '*', '*'}, {'$', '$', '$'},
};

// 0: none. Digits have the same number in the editor, whatever they type.
int CharacterOf(int plain, CharacterShift shift) {
    if (plain >= 'a' && plain <= 'z') {
        return shift.isUpper ? plain - 'a' + 'A' : plain;
    }
    for (const CharacterKey& key : characterKeys) {
        if (key.plain == plain) {
            return shift.isAltGr ? key.altGr : shift.isUpper ? key.upper : key.plain;
        }
    }
    return 0;
}

// ---- Script functions

int* CharacterAt(const ScriptCall& call) {
    return ElementAt(call, 0, SessionShare<VrState>(call).characters.states);
}

int32_t GetKeyState(ScriptCall& call) {
    const int* state = ElementAt(call, 0, HostOf(call).input.keys->keyStates);
    const int* character = CharacterAt(call);
    return state != nullptr && *state != 0 ? *state : character != nullptr ? *character : 0;
}

int32_t SetKeyState(ScriptCall& call) {
    auto& states = HostOf(call).input.keys->keyStates;
    const int number = call.Int(0), value = call.Int(1);
    if (int* state = ElementAt(call, 0, states)) {
        *state = value;
    }
    if (int* character = CharacterAt(call)) {
        *character = 0;
    }
    // Else the key would press its old number again.
    for (const OldKey& row : oldKeys) {
        if (row.oldNumber == number) {
            states[row.key] = value;
        }
    }
    if (number >= oldF1 && number < oldF1 + functionKeys) {
        states[number - oldF1 + Key::F1] = value;
    }
    return 0;
}

int32_t ReleaseAllKeys(ScriptCall& call) {
    HostOf(call).input.keys->keyStates.fill(0);
    SessionShare<VrState>(call).characters.states.fill(0);
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"keyState", GetKeyState},
    {"keyboardGet", GetKeyState},
    {"keyboardSet", SetKeyState},
    {"freeKeyboard", ReleaseAllKeys},
};

} // namespace

void PressCharacterKey(CharacterKeys& keys, int place, int plain, bool isDown,
                       CharacterShift shift) {
    if (place < 0 || place >= std::ssize(keys.pressed)) {
        return;
    }
    uint8_t& pressed = keys.pressed[place];
    keys.states[std::exchange(pressed, uint8_t{0})] = 0;
    if (isDown) {
        pressed = static_cast<uint8_t>(CharacterOf(plain, shift));
        keys.states[pressed] = pressed != 0 ? 1 : 0;
    }
}

void PressOldNumbers(KeyTable& keys) {
    auto& states = keys.keyStates;
    for (const OldKey& row : oldKeys) {
        states[row.oldNumber] = states[row.key];
    }
    for (int i = 0; i < functionKeys; i++) {
        states[oldF1 + i] = states[Key::F1 + i];
    }
    for (const int either : oldEither) {
        states[either] = states[either + 1] != 0 || states[either + 2] != 0 ? 1 : 0;
    }
}

void BindPlayerKeys(Session& session) {
    BindHandlers(session, handlers);
}
