#pragma once

// Moves the eye of the 3D view. It stands on a sphere around the current object, unless a game's
// script says otherwise. The results are in the tab's EditorCamera and in its main scene.

#include "engine/math/vectors.h"
#include "engine/scene/object_ref.h"

struct EditorProgram;

// Takes the wheel if the pointer is over the view, lets the zoom glide on for one frame, and puts
// the eye on its orbit. Once in a frame, after the tools that want the wheel. True: it still
// glides, so another frame has to follow.
bool UpdateEditorCamera(EditorProgram& program);

// Before a frame is drawn: settles eye and target by the orbit and by what scripts let the camera
// follow, and builds frameCameraMatrix.
void UpdateFrameCamera(EditorProgram& program);

// Turns the view to what is seen of the object, whose origin may lie far away, and returns how far
// that reaches.
float LookAtShown(EditorProgram& program, ObjectRef object);
// The same with a point that lies so far from the current object.
void LookBeside(EditorProgram& program, const Vec3& offset);
// Once in a frame: when another object has become the current one, the view goes to its origin,
// unless the user has moved it meanwhile.
void LookAtNewCurrentObject(EditorProgram& program);
