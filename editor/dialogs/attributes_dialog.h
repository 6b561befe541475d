#pragma once

// What the current object is: its name, kind, physics shape, tags and lights.

#include "editor/dialog_kit/dialog_flow.h"

struct EditorProgram;

// The view follows each choice. All of them are one undo step with this id.
DialogFlow AttributesDialog(EditorProgram& program, int id);
