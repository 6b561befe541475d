#pragma once

// What a project that the user begins starts with.

#include <string>

#include "editor/dialog_kit/dialog_flow.h"

struct EditorProgram;
struct Session;

// The three functions of a game, empty.
std::string BuildScriptTemplate();
// All four texts are the template, the first one is shown, and nothing is compiled.
void ResetScriptSlots(Session& session);

// For a tab that CreateScene has made, once it is shown.
void ResetEditorForNewScene(EditorProgram& program);

// ---- A new project in the place of the shown one

// What the new project takes over from the old one.
struct NewProjectOptions {
    bool preserveWorldObjects = false;
    bool preserveAddedObjects = false;
    bool preserveVegetals = false;
    bool preserveTextures = false;
    bool preserveLights = false;
    bool preserveScriptAnimation = false;
    bool preserveInsideFiles = false;

    bool operator==(const NewProjectOptions&) const = default;
};

// Asks for the options, and about unsaved work.
DialogFlow NewSceneDialog(EditorProgram& program);

// Without questions. It can't be undone.
void StartNewProject(EditorProgram& program, const NewProjectOptions& options = {});
