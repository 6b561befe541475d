#pragma once

// Which project a session shows. Scripts ask for it, and find their files beside it.

#include <string>

#include "platform/files/path_names.h"

struct OpenProject {
    std::string path;         // empty: it was never saved
    std::string previousName; // file name of the one that was open before
    std::string startFolder;  // that questions for files begin with until it is saved
    std::string workFolder;   // where relative names of scripts start; empty: the project's folder
    bool isBase = false;      // the user opened it, not a script
    bool hasChanges = false;  // since it was opened or saved: every edit sets it

    // For scripts: its description has the word SPLITPAD, SPECIALPAD.
    bool splitViewPadMode = false, specialPadMode = false;
};

inline std::string ProjectFolder(const OpenProject& project) {
    return project.path.empty() ? project.startFolder : FolderOfPath(project.path);
}
inline std::string WorkFolder(const OpenProject& project) {
    return project.workFolder.empty() ? ProjectFolder(project) : project.workFolder;
}
inline std::string ProjectName(const OpenProject& project) {
    return FileNameOfPath(project.path);
}
