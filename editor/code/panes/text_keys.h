#pragma once

// What the keys of a window mean for a text that is edited.

#include <vector>

#include "engine/text/text_editing.h"
#include "platform/input/keyboard.h"

struct EditorProgram;

// Nothing: the event means nothing for a text.
std::vector<TextKeyPress> TextKeysOf(const KeyEvent& event, bool shift, bool ctrl);

// After a key that wrote into a text, which may not be able to keep what it types.
void TellOfLostLetters(EditorProgram& program, const KeyEvent& event);

// The desktop's clipboard, in the characters of our texts.
TextClipboard EditorClipboard();
