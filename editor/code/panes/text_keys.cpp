#include "editor/code/panes/text_keys.h"

#include "platform/basics/utf8.h"
#include "platform/ui/application.h"
#include "platform/ui/messages.h"

namespace {

std::string PastedText() {
    const std::string text = ClipboardText();
    std::string western = Windows1252FromUtf8(text);
    if (Utf8FromWindows1252(western) != text) {
        ShowMessage({.text =
                         "These texts keep the letters of Western European languages only. Each "
                         "other one has become a \"?\"."});
    }
    return western;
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
        std::string text;
        for (const char32_t character : event.text) {
            AppendUtf8(text, character);
        }
        for (const char character : CleanPastedText(Windows1252FromUtf8(text))) {
            presses.push_back({TextKey::Character, character, shift});
        }
    }
    return presses;
}
