#pragma once

// The files that a game needs beside its project. Scripts name them between double quotes, and so
// do the files that they include and the scripts of other projects among them.

#include <string>
#include <string_view>
#include <vector>

#include "platform/jobs/jobs.h"

struct SceneProject;

struct ReferencedFile {
    std::string name;       // below the folder, in UTF-8
    std::string path;       // where it lies
    bool isWritten = false; // by the game itself: others start without it
};

struct ReferencedFiles {
    std::vector<ReferencedFile> files; // each once, in the order of their names in the scripts
    std::vector<std::string> missing;  // included ones, pictures, sounds and what else is only read
    std::vector<std::string> written;  // by the game itself, whether they exist or not
};

struct ReferencedFileSearch {
    std::vector<std::string> folders;     // the first one that has a file counts
    const SceneProject* packed = nullptr; // what it holds isn't missing; or null
    std::vector<std::string> own = {};    // its project, which a game may name to start anew
};

// The project's four texts as one.
std::string AllScripts(const SceneProject& scene);

// Names that lead out of the folders name nothing.
ReferencedFiles FindReferencedFiles(std::string_view script, const ReferencedFileSearch& search);
std::vector<std::string> PathsOf(const ReferencedFiles& referenced);

// Earlier versions packed best scores, too, and all files without their folders: takes out those
// that the game writes, and returns their names.
std::vector<std::string> UnpackWrittenFiles(SceneProject& scene, const ReferencedFiles& referenced);
// Takes out those that have grown too large to be packed anew: players would read the old ones in
// the place of the files beside the project. False: there are none.
bool UnpackOutgrownFiles(SceneProject& scene, const ReferencedFiles& referenced);
// Packs them, save for those that the game writes. What is packed already stays as it is, unless it
// is to be renewed. Returns the names of those for which ReadFileToPack gives nothing.
std::vector<std::string> PackQuotedFiles(SceneProject& scene, const ReferencedFiles& referenced,
                                         bool renewsPacked = false);
// The names of those whose packed copies are different.
std::vector<std::string> FindDifferentFiles(const SceneProject& scene,
                                            const ReferencedFiles& referenced);

// Copies them under their names into a folder, and returns how many could be copied.
int CopyReferencedDataFiles(const ReferencedFiles& referenced, std::string_view folder,
                            JobControl* control = nullptr);
