#pragma once

// What scripts call on vectors, matrices and pixels: m.Rotation(0, 1, 0).

#include <string_view>

#include "engine/script/program.h"

// Any of the names.
bool IsStructureMethod(std::string_view name);

// Null: this type has no such method. Its handler gets the structure, then numbers.
const ScriptFunction* FindStructureMethod(int structIndex, std::string_view name);

// The methods that read and write the pixel's texture. Their handlers get the texture's number,
// then numbers. Null: it is none. Load is no function: it sets that number.
const ScriptFunction* FindPixelMethod(std::string_view name);
