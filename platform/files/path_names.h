#pragma once

// The pieces of a path, taken from its text alone. Slashes and backslashes both separate names, as
// paths stored in projects and models come from several systems.

#include <string>
#include <string_view>

// "folder/name", or the name alone when there is no folder.
std::string JoinPath(std::string_view folder, std::string_view name);

// "level.ovq" of "C:\games\level.ovq".
std::string FileNameOfPath(std::string_view path);

// "/games" of "/games/level.ovq"; empty without a folder, "/" for a name in the topmost one.
std::string FolderOfPath(std::string_view path);

// The text behind the last dot of the file name with a to z in upper case: "OVQ"; "XXX" when the
// name has no dot.
std::string FileExtensionUpper(std::string_view path);

// The path with what stands behind the last dot of its file name replaced, or added.
std::string WithExtension(std::string_view path, std::string_view extension);
