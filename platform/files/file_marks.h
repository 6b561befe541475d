#pragma once

// Marks that a file carries beside its contents. They go along when it is moved, and are lost when
// it is replaced. Some disks, such as memory sticks, can't keep them.

#include <string_view>

void MarkFile(std::string_view path, std::string_view mark);
bool HasFileMark(std::string_view path, std::string_view mark);
