#pragma once

// What the file browser lists of a folder.

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/files/files.h"
#include "platform/ui/dialog.h"

constexpr std::string_view parentEntry = "..";

// The parent, unless this is the topmost folder; the folders; then the files of each pattern in the
// patterns' order. Patterns such as "*.png *.jpg" match in any letter case; none match every file.
// No value: the folder can't be read.
std::optional<std::vector<FolderEntry>> ListFolderEntries(std::string_view folder,
                                                          std::string_view patterns);
bool FitsPatterns(std::string_view name, std::string_view patterns);

// The name of its icon (icons.h).
std::string_view FileTypeLabel(const FolderEntry& entry);
constexpr std::string_view unknownFileType = "file-document";

// "999o", "1.50Ko", "12.5Mo".
std::string FormatFileSize(int64_t bytes);

// Where the icon tells the kind, the extension is left out: "level" for "level.3d".
std::string ShownFileName(std::string_view name);

// A row with the icon, the name and, in the second column, the size of a file.
ListItem FileListItem(const FolderEntry& entry);
