#pragma once

struct EditorProgram;

// After edits: what is calculated of the current scene follows them, and the box "Informations"
// tells how long full normals took.
void UpdateEditedScene(EditorProgram& program);
