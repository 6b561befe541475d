#pragma once

// Dialogs with one field, for the names of objects and bones and the place of an object in its
// table. Each is one undo step with this id.

#include "editor/dialog_kit/dialog_flow.h"

struct EditorProgram;

// Of the edited table: the marked objects, or all.
DialogFlow ObjectNamesDialog(EditorProgram& program, int id);
// Of this bone of the current world object.
DialogFlow PivotNameDialog(EditorProgram& program, int id, int boneId);
DialogFlow DestinationIndexDialog(EditorProgram& program, int id);
