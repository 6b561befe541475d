#pragma once

// Gathers what the user does between two frames into program.input and the key table.

#include "editor/state/editor_program.h"
#include "platform/ui/main_window.h"

void TakeMouseEvent(EditorProgram& program, const MouseEvent& event);
// The key table has it already. Runs its shortcut. A key that goes down and up between two frames
// stays down for the next one, so that tools and games see it.
void TakeKeyEvent(EditorProgram& program, const KeyEvent& event);

// Sets the clock of program.input. After a rest the frame counts as a sixtieth of a second.
void StartFrameClock(EditorProgram& program);
// Once the layout is known.
void FindCursorRegion(EditorProgram& program);
// Asks for one more frame after input, as tools act when the view is drawn already.
void FinishFrameInput(EditorProgram& program);
