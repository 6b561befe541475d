#pragma once

// The quick way to the four banks of the workbench, which are counted from 0.

#include "engine/edit/core/edit.h"

// A copy of the current object takes the place of the bank's.
Outcome StoreIntoBank(Edit& edit, int bank);
// A new world object, where a primitive would go.
Outcome CreateFromBank(Edit& edit, int bank);
