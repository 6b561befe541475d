#pragma once

// A gesture is what the user does from a press to its release. It is one undo step.
//
// A drag holds its step open. It applies its whole way to the project as that was at the press, so
// that there and back changes nothing:
//
//     drag.gesture = BeginGesture(program, CommandId::BendX); // at the press
//     if (!GoesOn(program, drag.gesture)) { drag = {}; }      // in each frame
//     ReturnToPress(program);
//     ... change the scene by the whole way ...
//     EndGesture(program);                                    // at the release
//
// Whatever comes between ends it, and it waits for the next press: another edit or selection, undo,
// a game, saving, another tab. Escape takes it back.
//
// Held keys, steppers and sliders run one edit after the other instead. program.input.press tells
// which press they come from, and RunEdit makes one step of those that come from the same.

struct EditorProgram;

// Its number, or 0: nothing may be changed now.
int BeginGesture(EditorProgram& program, int undoStep);
// False: it has ended, or the number is 0.
bool GoesOn(EditorProgram& program, int gesture);
// The project is as it was at the press, but for what the user looks at.
void ReturnToPress(EditorProgram& program);
// Also for whoever needs a finished project. False: there is none, or it has changed nothing.
bool EndGesture(EditorProgram& program);
// Also takes a stroke of paint back while its button is held. False: there is neither.
bool CancelGesture(EditorProgram& program);
