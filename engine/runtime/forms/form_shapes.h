#pragma once

// New forms, and changes to the points of one.

#include "engine/runtime/forms/forms.h"

Form2D CircleForm(int points, float radius);
Form2D SquareForm(float halfSize);
Form2D SpiralForm(int points, int turns, float radius); // open
Form2D TriangleForm(float side);
Form2D CopyOfPoints(const Form2D& form);
// Two points a third apart in the place of each segment.
Form2D SubdividedForm(const Form2D& form);

void RotateForm(Form2D& form, float degrees); // around its own origin
void ScaleForm(Form2D& form, Vec2 factors);
void InvertForm(Form2D& form); // the points' order
