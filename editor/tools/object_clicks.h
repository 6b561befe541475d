#pragma once

// A click on an object selects it. With Shift the camera turns around the clicked point of the
// current object; with Ctrl and Shift the selection moves there; with W the camera comes near.

#include "editor/tools/mouse_tools.h"
#include "engine/scene/object_ref.h"

struct SceneRecord;

bool IsObjectClick(const MousePass& pass);
PassGoes ApplyObjectClick(MousePass& pass);
PassGoes ApplyVegetalClick(MousePass& pass);

// Tells the user when the object under the pointer names a texture that doesn't exist. For a
// pointer that rests, after the view is drawn.
void CheckHoveredTextures(EditorProgram& program);

// ---- For all that selects by a click. The first two write the journal.

// It becomes the current one. Leaving the other table ends the multiple selection there.
void ChooseObject(EditorProgram& program, ObjectRef object);
void ToggleMark(EditorProgram& program, ObjectRef object);
