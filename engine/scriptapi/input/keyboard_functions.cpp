// Keys that are held, and characters that were typed.

#include <utility>

#include "engine/scriptapi/arguments/handlers.h"
#include "engine/session/game_host.h"

namespace {

// The keys of pad and unPad. Scripts hold their positions.
// clang-format off
constexpr int padKeyTable[] = {
    Key::Left, Key::Right, Key::Up, Key::Down, Key::Space, Key::Return,
    Key::LeftShift, Key::RightShift,
    '1', '2', '3', '4', '5', '6', '7', '8', '9', '0',
    Key::F1, Key::F1 + 1, Key::F1 + 2, Key::F1 + 3, Key::LeftCtrl, Key::RightCtrl,
    Key::Insert, Key::Backspace, Key::Home, Key::Delete, Key::End, Key::PageDown, Key::PageUp,
    Key::Tab, Key::Escape, Key::RightAlt};
// clang-format on

// Where KeyTable::wasdKeys has the keys of gamerPad: A, D, W and S.
constexpr int moveKeyPlaces[] = {2, 3, 0, 1};

// What isKeyEdit takes beside letters and digits. The last ones are accented letters of Latin-1.
constexpr std::string_view editSigns =
    " _$[](){}=@%+-\"'^#/*|&<>.,;:\\!?"
    "\xE9\xE0\xE7\xE8\xF9\xEF\xFC\xEA\xEE\xF4\xE2\xF6\xE4";

bool IsLetterOrDigit(int c) {
    return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'z') || (c >= 'A' && c <= 'Z');
}

bool GameHasKeys(const GameInput& input) {
    return input.foregroundInput && !input.scriptInputBlocked && !input.codeEditorShown;
}

int* KeyStateAt(const ScriptCall& call) {
    return ElementAt(call, 0, HostOf(call).input.keys->keyStates);
}

int* PadKeyStateAt(const ScriptCall& call) {
    const int* key = ElementAt(call, 0, padKeyTable);
    return key != nullptr ? &HostOf(call).input.keys->keyStates[*key] : nullptr;
}

// ---- Held keys

int32_t GetKeyState(ScriptCall& call) {
    const int* state = KeyStateAt(call);
    return state != nullptr ? *state : 0;
}

int32_t GetForegroundKey(ScriptCall& call) {
    return HostOf(call).input.foregroundInput ? GetKeyState(call) : 0;
}

int32_t SetKeyState(ScriptCall& call) {
    GameInput& input = HostOf(call).input;
    if (int* state = KeyStateAt(call); state != nullptr && input.foregroundInput) {
        *state = call.Int(1);
        input.scriptedKeys[call.Int(0)] = *state != 0;
    }
    return 0;
}

int32_t ReleaseAllKeys(ScriptCall& call) {
    HostOf(call).input.keys->keyStates.fill(0);
    return 0;
}

int32_t IsPadKeyDown(ScriptCall& call) {
    const int* state = PadKeyStateAt(call);
    return state != nullptr && *state != 0 && GameHasKeys(HostOf(call).input);
}

int32_t ReleasePadKey(ScriptCall& call) {
    const GameInput& input = HostOf(call).input;
    int* state = PadKeyStateAt(call);
    if (state != nullptr && input.foregroundInput && !input.codeEditorShown) {
        *state = 0;
    }
    return 0;
}

int32_t IsMoveKeyDown(ScriptCall& call) {
    const int* place = ElementAt(call, 0, moveKeyPlaces);
    const GameInput& input = HostOf(call).input;
    return place != nullptr && !input.codeEditorShown && input.keys->wasdKeys[*place] != 0;
}

// ---- Typed characters

int32_t HasCharacter(ScriptCall& call) {
    const GameInput& input = HostOf(call).input;
    return GameHasKeys(input) && input.charAvailable;
}

int32_t DropCharacter(ScriptCall& call) {
    HostOf(call).input.charAvailable = false;
    return 0;
}

int32_t TakeLetterOrDigit(ScriptCall& call) {
    GameInput& input = HostOf(call).input;
    const bool wasAvailable = std::exchange(input.charAvailable, false);
    return wasAvailable && IsLetterOrDigit(input.lastChar) ? input.lastChar : -1;
}

int32_t TakeDigit(ScriptCall& call) {
    GameInput& input = HostOf(call).input;
    return input.foregroundInput && std::exchange(input.charAvailable, false) ? input.lastChar - '0'
                                                                              : -1;
}

int32_t GetEditCharacter(ScriptCall& call) {
    const GameInput& input = HostOf(call).input;
    const bool isForEditing = IsLetterOrDigit(input.lastChar) ||
                              editSigns.find(static_cast<char>(input.lastChar)) != editSigns.npos;
    return isForEditing && !input.codeEditorShown ? input.lastChar : 0;
}

void LatchCharacter(Session& session) {
    if (GameInput& input = session.host->input; input.foregroundInput) {
        LatchTypedCharacter(input);
    }
}

void ResetInput(Session& session) {
    GameInput& input = session.host->input;
    ReleaseScriptedKeys(input);
    if (input.foregroundInput) {
        ResetGameInput(input);
    }
}

constexpr ScriptHandler handlers[] = {
    {"keyState", GetKeyState},     {"keyboardGet", GetForegroundKey},
    {"keyboardSet", SetKeyState},  {"freeKeyboard", ReleaseAllKeys},
    {"pad", IsPadKeyDown},         {"unPad", ReleasePadKey},
    {"gamerPad", IsMoveKeyDown},   {"isKeyDown", HasCharacter},
    {"keyRelease", DropCharacter}, {"alphaNum", TakeLetterOrDigit},
    {"number", TakeDigit},         {"isKeyEdit", GetEditCharacter},
};

} // namespace

void BindInputKeyboardFunctions(Session& session) {
    BindHandlers(session, handlers);
    AddGameHook(session, GameMoment::Start, ResetInput);
    AddGameHook(session, GameMoment::BeforeLoop, LatchCharacter);
    AddGameHook(session, GameMoment::Stop, ResetInput);
}
