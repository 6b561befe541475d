#pragma once

// A text that is typed into a control of the toolkit.

#include "engine/runtime/toolkit/toolkit_drawing.h"

enum class TextFieldKind {
    OneLine,
    ManyLines,
    Row,      // of a simple list: without '#', '@', '_' and braces, among others
    FileName, // takes all characters that a path can have
};

struct TextFieldView {
    WidgetArea area; // of the text
    float scale = 1;
    TextFieldKind kind = TextFieldKind::OneLine;
    bool focused = false; // it has the keys
    bool caretVisible = false;
};

// Draws the text with its cursor and selection, clipped to its area, and with a scroll bar right of
// it if it has many lines. A click in the focused text moves the cursor.
void DrawTextField(Toolkit& toolkit, TextEditor& editor, const TextFieldView& view);

// Takes the keys that were pressed since the last frame. Enter stays for others in a field of one
// line.
void EditTextField(Toolkit& toolkit, TextEditor& editor, TextFieldKind kind);

// Whether it was down; it is up from now on.
bool TakeToolkitKey(Toolkit& toolkit, int key);

// Half of the time.
bool IsCaretShown(const Toolkit& toolkit);
// Gives the item the keys and, if scripts allow it, shows the keyboard on the screen.
void FocusTextItem(Toolkit& toolkit, const DialogItem& item);
// The keyboard goes, if the focus showed it.
void HideFocusKeyboard(Toolkit& toolkit);
