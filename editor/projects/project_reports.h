#pragma once

// Texts about the open project: what its scenes hold, and which files its scripts use. These can be
// collected in a folder to be handed on.

#include <string>
#include <string_view>
#include <vector>

#include "editor/dialog_kit/dialog_flow.h"
#include "engine/scene/projects/referenced_files.h"

struct EditorProgram;
struct SceneRecord;
struct Session;

// ---- What scenes hold

// The section of one scene.
std::string DumpSceneReport(const SceneRecord& scene, std::string_view name);
// Of the project and of all secondary scenes that are loaded.
std::string ProjectDump(const Session& session);

// For questions: the text, and below it the first of the lines. Empty without lines.
std::string WithShortList(std::string text, const std::vector<std::string>& lines);

// ---- Files that scripts use

// Before a game is given away without these files.
std::string MissingFilesQuestion(const std::vector<std::string>& missing);
// Before it is given away with these files, or to a player: in the editor, games play other
// projects as they are in their tabs. Empty: none of them has changes that aren't saved.
std::string UnsavedLevelsQuestion(EditorProgram& program, const std::vector<std::string>& paths);

struct ReleaseFiles {
    std::string report;
    std::vector<std::string> names;   // of what is copied beside the project, in its folder
    std::vector<std::string> paths;   // where these lie
    std::vector<std::string> missing; // files that the scripts need
    ReferencedFiles referenced;       // by all scripts
};
ReleaseFiles ListReleaseFiles(Session& session);
// The project, as "gameprod.ovq", and the files go into the folder "Release" in the project's
// folder. Returns the names of those that can't be copied.
std::vector<std::string> CopyReleaseFiles(const Session& session, const ReleaseFiles& files);

// ---- Commands. The texts are saved in the project's folder, under its name; what fails is shown.

void WriteProjectDump(EditorProgram& program);
DialogFlow WriteReleaseFileList(EditorProgram& program, bool copyFiles);
