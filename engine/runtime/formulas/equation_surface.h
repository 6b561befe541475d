#pragma once

// The surface of all points for which a formula of x, y and z has a certain value. It is looked for
// up to 16 units from the origin along each axis.

#include <memory>
#include <string>

#include "engine/runtime/formulas/formula_language.h"

struct JobControl;
struct Object3D;

struct EquationSurface {
    std::string equation = "x*x+y*y+z*z-25";
    std::string declarations = {}; // variables and functions that the equation uses
    int divisions = 5;             // the higher, the coarser
    int threshold = 50;            // hundredths of the value
};

float CellSizeOfDivisions(int divisions);

// The reasons why the texts are no formula; none: they are one.
std::vector<std::string> FindFormulaErrors(const EquationSurface& surface);

// Named "Surfaces". It looks towards lower values, as world objects and those of scripts are
// stored. Null: there are errors, the formula fails somewhere, or it was cancelled.
std::unique_ptr<Object3D> BuildEquationSurface(const EquationSurface& surface,
                                               const FormulaSubjects& subjects,
                                               JobControl* control = nullptr);
