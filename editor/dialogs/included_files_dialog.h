#pragma once

// The data files that travel inside the project.

#include "editor/dialog_kit/dialog_flow.h"

struct EditorProgram;

// Each of its actions is an undo step with this id; "Forget" takes none of them back.
DialogFlow IncludedFilesDialog(EditorProgram& program, int id);
