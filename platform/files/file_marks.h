#pragma once

// Marks that a file carries beside its contents, until another program writes it anew. The file
// itself keeps them where the disk can, and a hidden list beside it, for memory sticks, archives
// and plain copies of the folder.

#include <string_view>

void MarkFile(std::string_view path, std::string_view mark);
bool HasFileMark(std::string_view path, std::string_view mark);
