#pragma once

// What the keys of a window mean for a text that is edited.

#include <vector>

#include "engine/text/text_editing.h"
#include "platform/input/keyboard.h"

// Nothing: the event means nothing for a text.
std::vector<TextKeyPress> TextKeysOf(const KeyEvent& event, bool shift, bool ctrl);

// The desktop's clipboard, in the characters of our texts.
TextClipboard EditorClipboard();
