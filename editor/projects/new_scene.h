#pragma once

// What a project that the user begins starts with.

#include <string>

struct EditorProgram;
struct Session;

// The three functions of a game, empty.
std::string BuildScriptTemplate();
// All four texts are the template, the first one is shown, and nothing is compiled.
void ResetScriptSlots(Session& session);

// For a tab that CreateScene has made, once it is shown.
void ResetEditorForNewScene(EditorProgram& program);
