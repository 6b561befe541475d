#pragma once

// What the command line program does with project files.

#include <optional>
#include <string>
#include <string_view>

#include "engine/scene/projects/project.h"
#include "engine/scene/projects/project_writer.h"

// "a.ovq: 3 world objects, 1 added object, 36 faces, 2 textures, scripts" for lists.
std::string DescribeProject(std::string_view name, const Project& project);

// Reads all of the file, and decodes its pictures. Empty: it is sound; else a line for each fault.
std::string CheckProjectFile(std::string_view path);

// Sets what an option like "--16-bit" stands for. False: there is no such option.
[[nodiscard]] bool SetSaveOption(ProjectSaveOptions& options, std::string_view option);
// A line for each option.
std::string SaveOptionsHelp();

// Empty: the new file holds the project. With ignoreSeal it also holds the damage that the blocks
// themselves don't show. Damaged pictures, and what the new file has no room for, are named though
// it was written.
std::string ConvertProjectFile(std::string_view source, std::string_view target,
                               const ProjectSaveOptions& options, bool ignoreSeal = false);
