#pragma once

// The editor of effect files, which lies over the 3D view: the source, a bar with the file's name,
// and what the compiler says. The text and the file belong to EffectEditor.

#include <string>

#include "editor/code/panes/text_pane.h"
#include "editor/dialog_kit/dialog_flow.h"

struct EditorProgram;
struct KeyEvent;

// The tab's share.
struct ShaderEditor {
    TextEditor source, message;
    int savedRevision = -1; // that EffectEditor has
    int fileRevision = -1;  // as it is in the file
    size_t savedSteps = 0;  // of its undo
    std::string shownMessage;
    size_t nameCursor = 0;     // in the file's name
    bool isNameMarked = false; // typing takes its place
    bool isNameEdited = false; // from a click on it until the pointer leaves it
    double checkAtSeconds = 0; // 0: the text was checked as it is
};

// Also while it slides.
bool IsShaderEditorSeen(EditorProgram& program);
void ToggleShaderEditor(EditorProgram& program);

// Tells the result in the message pane.
void CompileShownShader(EditorProgram& program);
// Asks before another effect is replaced.
DialogFlow SaveShownShader(EditorProgram& program);
// Opens the file that scripts name so; for one that doesn't exist, the user chooses what it begins
// with. He is asked before changes are lost.
DialogFlow OpenShader(EditorProgram& program, std::string name);
// Opens the effect that the script names after this one, or before.
DialogFlow StepShownShader(EditorProgram& program, int direction);

// The source pane's, for menus.
TextEditor& ShownShader(EditorProgram& program);

// As for the editor of scripts.
bool HandleShaderEditorKey(EditorProgram& program, const KeyEvent& event);
void DrawShaderEditor(EditorProgram& program);
