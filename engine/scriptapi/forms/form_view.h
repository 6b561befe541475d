#pragma once

// The eye that looks at the forms' plane.

#include "engine/scriptapi/forms/form_arguments.h"

Mat4 FormViewMatrix(const FormEditorState& forms);

// The point of the plane under the mouse. On the whole screen, the mouse's pixels count from its
// corner in the place of the view's.
Vec2 MouseOnForms(const ScriptCall& call, bool onWholeScreen = false);
