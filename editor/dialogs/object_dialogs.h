#pragma once

// Small dialogs that ask for the values of one operation on objects.

#include <optional>
#include <string>

#include "editor/dialog_kit/dialog_flow.h"

struct EditorProgram;

// Sets the first bone of one vertex of the current world object; one undo step with this id.
DialogFlow PokeIndicesDialog(EditorProgram& program, int id);

// Joins close vertices of the current object; one undo step with this id.
DialogFlow MergeVerticesDialog(EditorProgram& program, int id);

// How opaque reflecting faces are; see SetReflection. One undo step with this id.
DialogFlow ReflectionDialog(EditorProgram& program, int id, bool isWater);

// All objects in two lists. A click makes one current, and several rows of a list are a multiple
// selection.
DialogFlow GeneralViewDialog(EditorProgram& program, int id);

// ---- Values for an operation of the caller. No value: forgotten. They start as they were left.

Awaited<std::optional<int>> AskForBreakIterations(EditorProgram& program);

// With a title such as "Choose Length !". Zero and negative numbers are no value, either.
Awaited<std::optional<float>> AskForValue(std::string title, float value = 1);

// Of the cut of the current object into nine parts.
struct CuttingSizes {
    float borderX = 0, borderZ = 0;
    float dimensionX = 0, dimensionZ = 0;
};
Awaited<std::optional<CuttingSizes>> AskForCuttingSizes(EditorProgram& program);

enum class SculptTarget { NewObject, CurrentObject };
Awaited<SculptTarget> AskForSculptTarget();
