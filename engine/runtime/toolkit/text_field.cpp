#include "engine/runtime/toolkit/text_field.h"

#include <algorithm>
#include <cmath>

#include "engine/render/builtin_textures.h"
#include "engine/render/render_device.h"
#include "platform/basics/utf8.h"

namespace {

constexpr std::string_view typedSigns = ":;,.!? $*%^|&+-/\\()[]{}_=$<>#\"'@";
constexpr std::string_view signsInRows = " !\"$%&'()*+,-./:;<=>?[]\\";
constexpr int mostLines = 511;

struct FieldKey {
    int key;
    TextKey press;
};

constexpr FieldKey fieldKeys[] = {{Key::Left, TextKey::Left},
                                  {Key::Right, TextKey::Right},
                                  {Key::Backspace, TextKey::Backspace},
                                  {Key::Delete, TextKey::Delete},
                                  {Key::End, TextKey::End},
                                  {Key::Home, TextKey::Home}};

bool IsTyped(int character, TextFieldKind kind) {
    constexpr int firstPrintable = 32, deletion = 127;
    const bool isLetterOrDigit = (character >= 'a' && character <= 'z') ||
                                 (character >= 'A' && character <= 'Z') ||
                                 (character >= '0' && character <= '9');
    // Accented letters and the other signs behind ASCII are in the fonts.
    if (kind == TextFieldKind::FileName || character > deletion) {
        return character >= firstPrintable && character != deletion;
    }
    const std::string_view signs = kind == TextFieldKind::Row ? signsInRows : typedSigns;
    return isLetterOrDigit ||
           (character > 0 && signs.find(static_cast<char>(character)) != signs.npos);
}

// What may be pasted: no more than there is room for, and nothing that can't be typed.
TextClipboard FieldClipboard(const Toolkit& toolkit, const TextEditor& editor, TextFieldKind kind) {
    TextClipboard clipboard = toolkit.clipboard;
    clipboard.read = [&editor, kind, read = toolkit.clipboard.read] {
        const bool hasLines = kind == TextFieldKind::ManyLines;
        int lines = mostLines - LineCount(editor.document);
        std::string kept;
        for (const char c : ToFontText(read())) {
            const bool isLineEnd = c == '\n' && hasLines && lines-- > 0;
            if (isLineEnd || IsTyped(static_cast<unsigned char>(c), kind)) {
                kept += c;
            }
        }
        const size_t length = editor.document.text.size() - SelectedText(editor).size();
        return kept.substr(0, textControlLength - std::min<size_t>(length, textControlLength));
    };
    return clipboard;
}

void PressCtrlLetters(Toolkit& toolkit, TextEditor& editor, TextFieldKind kind) {
    for (const char letter : std::string_view("acvxz")) {
        if (TakeToolkitKey(toolkit, letter - 'a' + 'A')) {
            PressTextKey(editor, {.character = letter, .ctrl = true},
                         FieldClipboard(toolkit, editor, kind));
        }
    }
}

void MoveToOtherLine(TextEditor& editor, bool up, bool shift) {
    const int last = LineCount(editor.document) - 1;
    const bool isAtEnd = CursorLine(editor) == (up ? 0 : last);
    if (isAtEnd && !shift) {
        MoveCursor(editor, up ? 0 : static_cast<int>(editor.document.text.size()));
    } else {
        PressTextKey(editor, {.key = up ? TextKey::Up : TextKey::Down, .shift = shift}, {});
    }
}

} // namespace

bool TakeToolkitKey(Toolkit& toolkit, int key) {
    return std::exchange(toolkit.input->keys->keyStates[key], 0) != 0;
}

bool IsCaretShown(const Toolkit& toolkit) {
    constexpr float radiansOfClock = 0.94247705f;
    return std::sin(toolkit.windowing.caretClock * radiansOfClock) >= 0;
}

void FocusTextItem(Toolkit& toolkit, const DialogItem& item) {
    constexpr float slideIn = 0.05f;
    WindowingContext& windowing = toolkit.windowing;
    windowing.clickTaken = true;
    windowing.focusedItem = item.serial;
    ForgetTypedText(*toolkit.input);
    windowing.avoidSlide = windowing.keyboardShown = 0;
    windowing.caretClock = 0;
    windowing.keyboardRequested = true;
    windowing.keyboardSpeed = windowing.keyboardEnabled ? slideIn : windowing.keyboardSpeed;
}

void HideFocusKeyboard(Toolkit& toolkit) {
    constexpr float slideOut = -0.05f;
    if (toolkit.windowing.keyboardEnabled) {
        toolkit.windowing.keyboardSpeed = slideOut;
    }
}

void DrawTextField(Toolkit& toolkit, TextEditor& editor, const TextFieldView& view) {
    constexpr float barWidth = 16, caretTop = 0.2f, caretHeight = 0.7f;
    const Vec4 selectionColour = {0.2f, 0.5f, 1, 0.5f};
    const bool hasLines = view.kind == TextFieldKind::ManyLines;
    WidgetArea area = view.area;
    float lineHeight = LineHeight(toolkit, view.scale), scale = view.scale;
    if (!hasLines) { // in the middle, and never cut
        scale *= std::min(area.h / lineHeight, 1.0f);
        lineHeight = LineHeight(toolkit, scale);
        area.y = std::floor(area.y + (area.h - lineHeight) / 2);
        area.h = lineHeight;
    }
    const float textWidth = std::max(area.w - (hasLines ? barWidth : 0), 1.0f);
    editor.visibleLines = hasLines ? std::max(static_cast<int>(area.h / lineHeight), 1) : 1;
    KeepViewInText(editor);

    const BitmapFont& font = toolkit.windowing.mainFont;
    const auto widthTo = [&](int line, int column) {
        return MeasureFontTextScaled(font, LineText(editor.document, line).substr(0, column),
                                     scale);
    };
    const int cursorLine = CursorLine(editor);
    const float caretX = widthTo(cursorLine, CursorColumn(editor));
    // The cursor, or else the end of a name, stays in sight.
    const float shownEnd = view.focused || hasLines ? (view.focused ? caretX : 0)
                                                    : widthTo(0, LineLength(editor.document, 0));
    const float shift = std::max(std::ceil(shownEnd - textWidth + 4), 0.0f);

    const int endLine = std::min(editor.topLine + editor.visibleLines, LineCount(editor.document));
    const std::optional<TextRange> selection =
        view.focused ? GetSelectionRange(editor) : std::nullopt;
    ClipToArea(toolkit, {area.x, area.y, textWidth, area.h});
    for (int line = editor.topLine; line < endLine; line++) {
        const float top = area.y + static_cast<float>(line - editor.topLine) * lineHeight;
        const int start = LineStart(editor.document, line);
        const int length = LineLength(editor.document, line);
        if (selection && selection->start <= start + length && selection->end > start) {
            const float from = widthTo(line, std::max(selection->start - start, 0));
            const float to = widthTo(line, std::min(selection->end - start, length));
            SetCurrentTexture(*toolkit.device, whiteTexture);
            FillArea(toolkit, {area.x + from - shift, top, to - from, lineHeight}, selectionColour);
        }
        DrawFontText(font, area.x - shift, std::floor(top), LineText(editor.document, line), scale,
                     1, 1, 1);
        if (view.caretVisible && line == cursorLine) {
            SetCurrentTexture(*toolkit.device, whiteTexture);
            FillArea(toolkit,
                     {std::floor(area.x + caretX - shift), std::floor(top + lineHeight * caretTop),
                      std::max(std::round(scale), 1.0f), std::round(lineHeight * caretHeight)},
                     {1, 1, 1, 1});
        }
        if (view.focused && ClickInside(toolkit, {area.x - 2, top, textWidth + 2, lineHeight})) {
            ConsumeToolkitClick(toolkit);
            const float x = toolkit.pointer.x - area.x + shift;
            int column = 0;
            while (column < length && (widthTo(line, column) + widthTo(line, column + 1)) / 2 < x) {
                column++;
            }
            ClearSelection(editor);
            MoveCursorTo(editor, line, column);
        }
    }
    ClipToView(toolkit);
    if (hasLines) {
        SetCurrentTexture(*toolkit.device, toolkit.windowing.dialogTexture);
        editor.topLine =
            RunScrollBar(toolkit, {area.x + area.w - barWidth, area.y, barWidth, area.h},
                         {.first = editor.topLine,
                          .last = LineCount(editor.document) - editor.visibleLines,
                          .scrolled = area});
    }
}

void EditTextField(Toolkit& toolkit, TextEditor& editor, TextFieldKind kind) {
    GameInput& input = *toolkit.input;
    const std::array<int, 512>& keys = input.keys->keyStates;
    const bool shift = keys[Key::Shift] != 0, ctrl = keys[Key::Ctrl] != 0;
    const bool isAltGr = ctrl && keys[Key::Alt] != 0;
    const bool hasLines = kind == TextFieldKind::ManyLines;
    const auto hasRoom = [&] {
        return editor.document.text.size() - SelectedText(editor).size() < textControlLength;
    };
    if (hasLines && TakeToolkitKey(toolkit, Key::Return)) {
        if (hasRoom() && LineCount(editor.document) <= mostLines) {
            InsertTextAtCursor(editor, "\n");
        }
    }
    for (const int key : {Key::Up, Key::Down}) {
        if (hasLines && TakeToolkitKey(toolkit, key)) {
            MoveToOtherLine(editor, key == Key::Up, shift);
        }
    }
    for (const FieldKey& key : fieldKeys) {
        if (TakeToolkitKey(toolkit, key.key)) {
            PressTextKey(editor, {.key = key.press, .shift = shift}, {});
        }
    }
    if (ctrl && !isAltGr) {
        PressCtrlLetters(toolkit, editor, kind);
    }
    if (std::exchange(input.charAvailable, false) && IsTyped(input.lastChar, kind) && hasRoom()) {
        const char typed = static_cast<char>(input.lastChar);
        if (GetSelectionRange(editor)) {
            InsertTextAtCursor(editor, {&typed, 1}); // in its place
        } else {
            TypeCharacter(editor, typed);
        }
    }
}
