#pragma once

// The dialog "Directories & Other Stuffs Configuration".

#include "editor/dialog_kit/dialog_flow.h"

struct EditorProgram;

// What it changes of the open project is one undo step with this id. The skin and the colour of the
// panels show at once; "Forget" brings all back.
DialogFlow ShowSettingsDialog(EditorProgram& program, int id);
