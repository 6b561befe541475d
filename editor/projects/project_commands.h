#pragma once

// The commands of the Files menu that work on whole projects.

#include "editor/projects/project_opening.h"

struct ProjectSaveOptions;

// Asks for the file.
void DoLoadProject(EditorProgram& program, const ProjectOpenOptions& options = {});
// The first bank of textures among them, and then the first project, which may use it.
void DoOpenDroppedFiles(EditorProgram& program, const std::vector<std::string>& paths);

// Under its own name; a new project gets one first, and so does one that began as a bank.
void DoSaveProject(EditorProgram& program);
void DoSaveProjectAs(EditorProgram& program);

// Tells first what the file has no room for. The project then has this path.
void SaveProjectTo(EditorProgram& program, std::string_view path);

// Without questions; baked light only while it is shown. False: the error says why, and an old
// file is as it was.
[[nodiscard]] bool SaveProjectNow(EditorProgram& program, std::string_view path,
                                  const ProjectSaveOptions& options, std::string& error);
