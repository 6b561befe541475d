#pragma once

// Small dialogs that ask for the values of one operation on objects.

#include <optional>

#include "editor/dialog_kit/dialog_flow.h"

struct EditorProgram;

// Sets the first bone of one vertex of the current world object; one undo step with this id.
DialogFlow PokeIndicesDialog(EditorProgram& program, int id);

// The texture whose faces navigation meshes leave out. No value: forgotten.
Awaited<std::optional<int>> AskForEvictedTexture();

struct PaintingPreparation {
    bool calculateMapping = false;
    bool newTexture = false;
    bool newBumpMap = false;
};
Awaited<std::optional<PaintingPreparation>> AskForPaintingPreparation();
