#pragma once

// Three tools that keys start while faces are selected: until the next click the mouse turns,
// scales or moves the texture on these faces. Each use is one undo step, which Escape takes back.

struct EditorProgram;

void StartMapRotation(EditorProgram& program);
void StartMapScaling(EditorProgram& program);
void StartMapMove(EditorProgram& program);

// With each frame, before other tools get the mouse.
void ApplyMapKeyTool(EditorProgram& program);
