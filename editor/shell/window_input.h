#pragma once

// Gathers what the user does between two frames into program.input and the key table.
//
// All of it stands in one queue and is taken in the order in which the user did it. Frames of large
// scenes take long: what would hide an earlier click or key from the next frame waits for that
// frame, and all that follows waits behind it.

#include "editor/state/editor_program.h"
#include "platform/ui/main_window.h"

void TakeMouseEvent(EditorProgram& program, const MouseEvent& event);
// Also changes the key table, and runs the key's shortcut.
void TakeKeyEvent(EditorProgram& program, const KeyEvent& event);
// Of the menu bar and the tool bar; it gets the modifiers that are held now.
void TakeMenuCommand(EditorProgram& program, int id);
void TakeDroppedFiles(EditorProgram& program, const std::vector<std::string>& paths);

// Takes what has waited for the last frame's commands, and sets the clock of program.input. After a
// rest the frame counts as a sixtieth of a second.
void StartFrameInput(EditorProgram& program);
// Once the layout is known.
void FindCursorRegion(EditorProgram& program);
// Takes what has waited for this frame. Asks for one more frame after input, as tools act when the
// view is drawn already.
void FinishFrameInput(EditorProgram& program);
