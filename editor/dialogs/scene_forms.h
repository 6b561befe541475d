#pragma once

// Dialogs that act at once: their fields and buttons change the shown project directly.

#include "editor/dialog_kit/form.h"

struct EditorProgram;

// The view follows each change. All of them are one undo step with this id, which "Forget" takes
// back. The form must not call RunEdit, which makes steps of its own; it has CurrentEdit.
Awaited<FormAnswer> AskAtOnce(EditorProgram& program, int id, Form& form);
