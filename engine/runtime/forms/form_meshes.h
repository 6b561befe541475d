#pragma once

// Forms as solid meshes. A form's x and y become x and z; heights run along y. Those of outlines
// that run clockwise are seen from outside, the others from inside.

#include <memory>

#include "engine/runtime/forms/forms.h"

struct Object3D;

// A slab from y -1 to 1, at the origin or at the form's position.
std::unique_ptr<Object3D> ExtrudeForm(const Form2D& form);
// All forms in one mesh, at their positions. Null: no face was made, or far too many.
std::unique_ptr<Object3D> ExtrudeAllForms(const FormEditorState& forms);

// The section along the path, upright, and as large at each of the path's points as its `len`. An
// open path gets caps. Null: too many points.
std::unique_ptr<Object3D> SweepForm(const Form2D& section, const Form2D& path);
