#pragma once

#include "editor/dialog_kit/dialog_flow.h"

struct EditorProgram;

// "Procedural Mesh": the relief of this bank's object in the surface of the current one.
DialogFlow ProceduralMeshDialog(EditorProgram& program, int id, int bank);
