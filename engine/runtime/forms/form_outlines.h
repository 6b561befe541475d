#pragma once

// Two forms made one.

#include "engine/runtime/forms/forms.h"

// Removes points within 0.01 of the next one, and points where the outline turns by less than 8
// degrees or back on itself.
void CleanFormOutline(Form2D& form);

// The points of both, one form after the other. Positions don't count.
Form2D JoinedForms(const Form2D& a, const Form2D& b);

enum class FormsOperation {
    Merge,   // what lies in either
    Subtract // what lies in the first but not in the second
};

// Both forms count as closed, stand at their positions, and may run either way round. The result is
// always one outline, which runs as the first form does: the largest one that has a part of it.
// Empty: nothing is left.
Form2D CombineForms(const Form2D& a, const Form2D& b, FormsOperation operation);
