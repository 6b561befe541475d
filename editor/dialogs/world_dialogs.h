#pragma once

// The parameters of what generates worlds: copies of objects, grass, fur, plants and landscapes.
// Each dialog opens with the values of its last use, and generates with "Ok".

#include "editor/dialog_kit/dialog_flow.h"
#include "engine/edit/worlds/scattered_copies.h"

struct EditorProgram;

// Of a bank's object or, with the bank -1, of the current one.
DialogFlow FractalDialog(EditorProgram& program, int id, int bank);
DialogFlow GridDialog(EditorProgram& program, int id, int bank);
DialogFlow PopulatedDialog(EditorProgram& program, int id, int bank);
DialogFlow ShapedDialog(EditorProgram& program, int id, int bank);

DialogFlow GrassDialog(EditorProgram& program, int id);
DialogFlow ScatterDialog(EditorProgram& program, int id, int bank, CopyStance stance);
DialogFlow OrientedFurDialog(EditorProgram& program, int id);

DialogFlow PlantDialog(EditorProgram& program, int id);
DialogFlow LandscapeDialog(EditorProgram& program, int id);
