#pragma once

// Folders for files that are written without a question, and so must replace none.

#include <span>
#include <string>
#include <string_view>

// The folder itself if it has none of these files yet, or else a new one in it that is called
// `newName`, with a number if need be. Empty: that one can't be made.
std::string FolderWithoutFiles(std::string_view folder, std::span<const std::string> files,
                               std::string_view newName);
