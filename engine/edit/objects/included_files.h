#pragma once

// The data files that are stored inside the project.

#include "engine/edit/core/edit.h"

// Asks first.
Outcome ClearIncludedFiles(Edit& edit);

// The project then holds the files that its scripts need, as they are in the project's folder now.
// Of the others, those stay that exist nowhere else.
Outcome IncludeScriptDataFiles(Edit& edit);

// ---- Single ones, by their paths as the project has them

// Those from elsewhere get their names without folders. Those whose names are taken already stay
// out, and the user is told.
Outcome IncludeFiles(Edit& edit, const std::vector<std::string>& paths);
Outcome RemoveIncludedFiles(Edit& edit, const std::vector<std::string>& names);
// Reads them again, as far as the folder has them under their paths or names.
Outcome UpdateIncludedFiles(Edit& edit, const std::vector<std::string>& names,
                            const std::string& folder);
