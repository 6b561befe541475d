#include "editor/tools/command_line.h"

#include <algorithm>

#include "editor/history/run_edit.h"
#include "editor/history/typed_lines.h"
#include "editor/state/active_modes.h"
#include "editor/state/editor_program.h"
#include "engine/edit/core/edit.h"
#include "engine/edit/lines/operation_syntax.h"
#include "platform/system/machine.h"
#include "platform/ui/application.h"

namespace {

constexpr size_t longestLine = 1023;

// Only pasted texts have characters of several bytes.
bool IsInsideCharacter(const std::string& text, size_t place) {
    return place < text.size() && (text[place] & 0xc0) == 0x80;
}

size_t CharacterStart(const std::string& text, size_t place) {
    while (place > 0 && IsInsideCharacter(text, place)) {
        place--;
    }
    return place;
}

size_t CharacterEnd(const std::string& text, size_t place) {
    do {
        place++;
    } while (IsInsideCharacter(text, place));
    return std::min(place, text.size());
}

void ReplaceText(CommandLine& line, const std::string& text) {
    line.isTextMarked = false;
    line.commandLineText = text.substr(0, CharacterStart(text, longestLine));
    line.commandLineCursor = CharacterStart(
        line.commandLineText, std::min(line.commandLineCursor, line.commandLineText.size()));
}

void Paste(CommandLine& line) {
    std::string text = ClipboardText();
    text.erase(std::min(text.find_first_of("\r\n"), text.size()));
    if (!text.empty()) {
        ReplaceText(line, text);
    }
}

void Type(CommandLine& line, char32_t typed) {
    const size_t cursor = line.isTextMarked ? 0 : line.commandLineCursor;
    const char before = cursor > 0 ? line.commandLineText[cursor - 1] : ' ';
    const bool isBehindDigit = before >= '0' && before <= '9';
    const char32_t c = typed >= 'a' && typed <= 'z'    ? typed - 'a' + 'A'
                       : typed == ',' && isBehindDigit ? '.'
                                                       : typed;
    const bool isAllowed = (c >= 'A' && c <= 'Z') || (c >= '0' && c <= '9') || c == '+' ||
                           c == '-' || c == '.' || c == '_' || (c == ' ' && cursor > 0);
    if (isAllowed && line.isTextMarked) {
        ReplaceText(line, "");
    }
    if (isAllowed && line.commandLineText.size() < longestLine) {
        line.commandLineText.insert(line.commandLineCursor++, 1, static_cast<char>(c));
    }
}

void StepRight(CommandLine& line) {
    std::string& text = line.commandLineText;
    if (line.commandLineCursor < text.size()) {
        line.commandLineCursor = CharacterEnd(text, line.commandLineCursor);
    } else if (const std::string_view syntax = FindOperationCompletion(text); !syntax.empty()) {
        text = syntax;
        line.commandLineCursor = text.size();
    }
}

// Up shows a line and then steps back; Down steps on and then shows one.
void Recall(CommandLine& line, TypedLines& typed, bool isUp) {
    for (size_t row = 0; row < line.historyFade.size(); row++) {
        line.historyFade[row] =
            1 - static_cast<float>(row) / static_cast<float>(line.historyFade.size());
    }
    if (typed.commandHistory.empty()) {
        return;
    }
    const int last = static_cast<int>(typed.commandHistory.size()) - 1;
    const int shown = std::clamp(typed.commandHistoryCursor + (isUp ? 0 : 1), 0, last);
    ReplaceText(line, typed.commandHistory[shown]);
    typed.commandHistoryCursor = std::max(shown - (isUp ? 1 : 0), 0);
    typed.commandLineError = false;
}

bool NeedsNoObject(const std::string& text) {
    constexpr std::string_view words[] = {"ADD",   "IMPORT", "LOAD", "CLOUDS",
                                          "SHAPE", "STYLE",  "UNDO"};
    return std::ranges::any_of(
        words, [&text](std::string_view word) { return text.find(word) != std::string::npos; });
}

void Enter(EditorProgram& program, CommandLine& line) {
    if (InAnyMode(program, Mode::Working)) {
        ShowStatusText(program, workInProgressTip); // the line waits for another Return
        return;
    }
    const SceneRecord& scene = CurrentScene(program);
    const std::string text = std::exchange(line.commandLineText, {});
    line.commandLineCursor = 0;
    HideStatusTip(program);
    if (CurrentObject(scene) || !Targets(scene).empty() || NeedsNoObject(text)) {
        ExecuteCommandLine(program, text);
    } else {
        program.shares.Get<TypedLines>().commandLineError = true;
        ShowStatusText(program, NothingToDo().message);
    }
}

// False: it is no letter of the line's.
bool PressCtrlLetter(CommandLine& line, int key) {
    if (key == 'A') {
        line.isTextMarked = !line.commandLineText.empty();
    } else if (key == 'V') {
        Paste(line);
    } else if (line.isTextMarked && (key == 'C' || key == 'X')) {
        SetClipboardText(line.commandLineText);
        ReplaceText(line, key == 'X' ? "" : line.commandLineText);
    } else {
        return false;
    }
    return true;
}

// False: it is no key that edits.
bool EditByKey(EditorProgram& program, CommandLine& line, int key) {
    std::string& text = line.commandLineText;
    size_t& cursor = line.commandLineCursor;
    const size_t before = cursor > 0 ? CharacterStart(text, cursor - 1) : 0;
    if (key == Key::Home || key == Key::Left) {
        cursor = key == Key::Home ? 0 : before;
    } else if (key == Key::End || (key == Key::Backspace && cursor == 0)) {
        cursor = text.size();
    } else if (key == Key::Right) {
        StepRight(line);
    } else if (key == Key::Up || key == Key::Down) {
        Recall(line, program.shares.Get<TypedLines>(), key == Key::Up);
    } else if (key == Key::Backspace) {
        text.erase(before, cursor - before);
        cursor = before;
    } else if (key == Key::Delete) {
        text.erase(cursor, CharacterEnd(text, cursor) - cursor);
    } else if (key == Key::Return) {
        Enter(program, line);
    } else {
        return false;
    }
    return true;
}

} // namespace

void ToggleCommandLine(EditorProgram& program) {
    bool& isOpen = CurrentEditor(program).modes.commandLineOpen;
    isOpen = !isOpen;
    program.shares.Get<CommandLine>().historyFade = {};
    program.shares.Get<CommandLine>().lastKeySeconds = ClockSeconds();
    program.shares.Get<TypedLines>().commandLineError = false;
}

bool HandleCommandLineKey(EditorProgram& program, const KeyEvent& event) {
    constexpr unsigned withOwnKeys = Mode::Spray | Mode::Mapper | Mode::FaceCreation |
                                     Mode::Lights | Mode::Pasting | Mode::Deforming |
                                     Mode::CodeEditor | Mode::Game | Mode::Module;
    if (event.key == Key::Escape && InAnyMode(program, Mode::Working)) {
        return false; // it ends the work
    }
    if (!event.down || !InAnyMode(program, Mode::CommandLine)) {
        return false;
    }
    if (InAnyMode(program, withOwnKeys)) {
        if (!event.text.empty() && !InAnyMode(program, Mode::Locked | Mode::CodeEditor)) {
            ShowStatusText(program, "The command line waits until this tool is off. F8 closes it.");
        }
        return false;
    }
    CommandLine& line = program.shares.Get<CommandLine>();
    line.lastKeySeconds = ClockSeconds();
    if (HeldKeysOf(Keys(program)).ctrl) {
        return PressCtrlLetter(line, event.key);
    }
    if (line.isTextMarked && (event.key == Key::Backspace || event.key == Key::Delete)) {
        ReplaceText(line, "");
        return true;
    }
    // Operations ask whether Return is held.
    Keys(program).keyStates[Key::Return] = 0;
    if (EditByKey(program, line, event.key)) {
        line.isTextMarked = false;
        return true;
    }
    for (const char32_t c : event.text) {
        Type(line, c);
    }
    return !event.text.empty();
}
