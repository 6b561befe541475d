#pragma once

// Where the program's own files lie. What ships with it is only read; what it keeps for the user
// lies in the user's folders by the XDG rules.

#include <string>
#include <string_view>

struct ProgramFolders {
    std::string program;  // ships with the program, read only
    std::string settings; // settings files
    std::string data;     // what scripts, banks and presets keep
    std::string backups;  // copies of projects
    std::string captures; // screenshots and films, where the user keeps pictures
    std::string cache;    // what can be made again
};

// Makes the user's folders where they are missing. One that can't be made is named all the same:
// saving there then fails with a message that names the file.
ProgramFolders FindProgramFolders();

// ProgramFolders::program alone: "data" beside the program or beside a folder above it.
std::string ShippedFolder();

// The absolute path of a file that was named on the command line, where relative paths start at
// the folder in which the user typed them. Call it before anything else could change that.
std::string PathFromCommandLine(std::string_view path);

// A folder for the temporary files of this process alone, removed with all that is in it. Those
// that crashed processes left behind go when the next one is made.
class TemporaryFolder {
public:
    explicit TemporaryFolder(std::string_view cacheFolder);
    TemporaryFolder(const TemporaryFolder&) = delete;
    TemporaryFolder& operator=(const TemporaryFolder&) = delete;
    ~TemporaryFolder();

    // Empty: it could not be made.
    const std::string& Path() const { return path; }

private:
    std::string path;
    int lock = -1; // the open folder, locked as long as this process lives
};
