#pragma once

// The files that a project's script needs beside it.

#include <string_view>

#include "platform/jobs/jobs.h"

// Copies the files that the text names between double quotes from one folder to another, as far as
// they lie in the first; with projects among them come the files that their own scripts name.
// Returns how many could be copied.
int CopyReferencedDataFiles(std::string_view text, std::string_view from, std::string_view to,
                            JobControl* control = nullptr);
