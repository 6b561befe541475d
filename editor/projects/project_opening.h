#pragma once

// Opens project files in the tab that is shown.
//
// The file is read on another thread, and what is open stays until all of the new project is there.
// Meanwhile a dialog shows how far it is, keeps the user from anything else, and can stop it.

#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "editor/state/editor_program.h"
#include "engine/scene/projects/project.h"

struct ProjectOpenOptions {
    bool merge = false;            // beside what is open
    bool objectsOnly = false;      // with the textures that are open
    bool textureDowngrade = false; // large pictures are shown at half their size
};

// One after the other: a bank of textures comes before the project that uses it. Failures are
// shown. Does nothing while others are being opened.
void OpenProjectFiles(EditorProgram& program, std::vector<std::string> paths,
                      const ProjectOpenOptions& options = {});

// Whether a tab shows this file, or the user has just chosen it.
bool IsFileInUse(EditorProgram& program, const std::string& path);

// Nothing of the tab's scene may be read or drawn while it is.
bool IsSceneBusy(const EditorProgram& program);

// The same without dialogs: returns when the whole project is there, its textures included. False:
// the error says why, and what is open stays.
[[nodiscard]] bool OpenProjectNow(EditorProgram& program, std::string_view path,
                                  std::string& error);
// What was read of a file by somebody else.
[[nodiscard]] bool ShowProjectNow(EditorProgram& program, Project project, std::string_view path,
                                  const ProjectOpenOptions& options, std::string& error);

// ---- Before another project takes the place of the shown one

// The scene returns to how it was before anything played in it. The scenes of other tabs go back
// there, and so does this one if the game of another tab has it.
void StopPlaying(EditorProgram& program);
// No tool goes on in the next one, no joint stays selected, and nothing stays hidden.
void EndEditing(EditorProgram& program);

// ---- The project's file

// A session share: the file at the project's path, as this tab knows it. It is never replaced
// unasked if it differs from the project by more than the user's edits.
struct ProjectFile {
    std::optional<int64_t> changeTime; // when the tab read or wrote it; see FileChangeTime
    bool isPartial = false;            // parts were left out or made coarser then
    bool isRecovered = false;          // a crash left the edits: Return may replace the file
    // All files that the tab has saved this project in, by their paths: when it wrote them last.
    std::map<std::string, std::optional<int64_t>> written = {};
};

// By others, or it is gone: nothing but the tab has the project as it is open here.
bool HasFileChanged(Session& session);

// The project of the shown tab has this file from now on; tab and window name it.
void SetProjectFile(EditorProgram& program, std::string_view path, const ProjectFile& file);
// The window's title names the project of the shown tab.
void ShowProjectTitle(EditorProgram& program);
