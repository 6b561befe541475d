#pragma once

// The data files that are stored inside the project.

#include "engine/edit/core/edit.h"

// Asks first.
Outcome ClearIncludedFiles(Edit& edit);

// The project then holds the files that its main script names between double quotes, as they are in
// the project's folder now. Of the others, those stay that exist nowhere else.
Outcome IncludeScriptDataFiles(Edit& edit);
