#include "editor/code/panes/text_keys.h"

#include "editor/state/requests.h"
#include "platform/basics/utf8.h"
#include "platform/ui/application.h"
#include "platform/ui/messages.h"

namespace {

constexpr const char* lostLettersMessage =
    "These texts keep the letters of Western European languages only. Each other one has become a "
    "\"?\".";

bool KeepsLetters(const std::string& text) {
    return Utf8FromWindows1252(Windows1252FromUtf8(text)) == text;
}

std::string TypedText(const KeyEvent& event) {
    std::string text;
    for (const char32_t character : event.text) {
        AppendUtf8(text, character);
    }
    return text;
}

std::string PastedText() {
    const std::string text = ClipboardText();
    if (!KeepsLetters(text)) {
        ShowMessage({.text = lostLettersMessage});
    }
    return Windows1252FromUtf8(text);
}

} // namespace

TextClipboard EditorClipboard() {
    return {PastedText, [](std::string_view text) { SetClipboardText(Utf8FromWindows1252(text)); }};
}

std::vector<TextKeyPress> TextKeysOf(const KeyEvent& event, bool shift, bool ctrl) {
    struct Row {
        int key;
        TextKey meaning;
    };
    constexpr Row rows[] = {
        {Key::Return, TextKey::Return}, {Key::Backspace, TextKey::Backspace},
        {Key::Delete, TextKey::Delete}, {Key::Tab, TextKey::Tab},
        {Key::Insert, TextKey::Insert}, {Key::Escape, TextKey::Escape},
        {Key::Left, TextKey::Left},     {Key::Right, TextKey::Right},
        {Key::Up, TextKey::Up},         {Key::Down, TextKey::Down},
        {Key::Home, TextKey::Home},     {Key::End, TextKey::End},
        {Key::PageUp, TextKey::PageUp}, {Key::PageDown, TextKey::PageDown},
    };
    if (!event.down) {
        return {};
    }
    for (const Row& row : rows) {
        if (row.key == event.key) {
            return {{row.meaning, 0, shift, ctrl}};
        }
    }
    std::vector<TextKeyPress> presses;
    if (ctrl && event.key >= 'A' && event.key <= 'Z') {
        presses.push_back(
            {TextKey::Character, static_cast<char>(event.key - 'A' + 'a'), shift, true});
    } else if (!ctrl) {
        for (const char character : CleanPastedText(Windows1252FromUtf8(TypedText(event)))) {
            presses.push_back({TextKey::Character, character, shift});
        }
    }
    return presses;
}

void TellOfLostLetters(EditorProgram& program, const KeyEvent& event) {
    if (!KeepsLetters(TypedText(event))) {
        ShowStatusText(program, lostLettersMessage);
    }
}
