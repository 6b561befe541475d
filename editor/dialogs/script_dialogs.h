#pragma once

// The dialogs of the menu "Scripting", and the one that gives objects a line of text.

#include "editor/dialog_kit/dialog_flow.h"

struct EditorProgram;

// What was done to the project, as lines of the operation language. They can be edited, taken back
// as the project's journal, and saved as "script.txt" in its folder.
DialogFlow JournalDialog(EditorProgram& program);

// The four numbers that the project's scripts read; one undo step with this id.
DialogFlow ScriptParametersDialog(EditorProgram& program, int id);

// The chosen added objects get the line unless they have it.
DialogFlow QuickScriptDialog(EditorProgram& program, int id);
