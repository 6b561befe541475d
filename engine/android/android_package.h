#pragma once

// Makes an Android package of a game: two programs unpack a ready player and pack it again, and
// between them the player gets the game's files, names and icons.

#include <functional>
#include <string>
#include <string_view>
#include <vector>

#include "platform/jobs/jobs.h"

struct AndroidPackage {
    std::string name, company = "BrackfenProds"; // letters, digits and '_'
    std::string startingProject;                 // "level1", of level1.ovq
    std::string splashPicture, iconPicture;      // paths; empty: none
    bool isPortrait = false;
    int versionCode = 1;
    std::string versionName = "1.0";
    std::vector<std::string> files; // paths; no two of one name
};

struct PackagingFolders {
    std::string tools;  // holds the programs "get" and "set"
    std::string work;   // the user's: holds the base package, gets the log
    std::string output; // gets the package
};

// "my.level" of "my.level.ovq", and all of a name that begins with a point.
std::string StartingProjectName(std::string_view fileName);

// Without a base package there is nothing to build from.
bool HasBasePackage(const PackagingFolders& folders);

// Why it can't be built; empty: it can.
std::string PackageProblem(const AndroidPackage& package);

using PackageProgress = std::function<void(std::string_view step, float part)>;

// For a job. False: the error says why there is no package; without one it was cancelled.
[[nodiscard]] bool BuildAndroidPackage(const AndroidPackage& package,
                                       const PackagingFolders& folders,
                                       const PackageProgress& progress, JobControl& control,
                                       std::string& error);
