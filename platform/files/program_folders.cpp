#include "platform/files/program_folders.h"

#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <tuple>

#include "platform/files/files.h"
#include "platform/files/locked_folder.h"
#include "platform/files/path_names.h"
#include "platform/files/places.h"

namespace {

// The folder that ships with the program is found by this file in it.
constexpr const char* shippedMark = "shipped-files.txt";

} // namespace

std::string ShippedFolder() {
    std::error_code error;
    const std::string program = std::filesystem::read_symlink("/proc/self/exe", error).string();
    std::string folder = program;
    do {
        folder = FolderOfPath(folder);
        if (FileExists(JoinPath(folder, "data/") + shippedMark)) {
            return JoinPath(folder, "data");
        }
    } while (folder.size() > 1);
    return JoinPath(FolderOfPath(program), "data");
}

ProgramFolders FindProgramFolders() {
    const std::string config = XdgFolder("XDG_CONFIG_HOME", ".config");
    const std::string pictures = DesktopFolder("PICTURES");
    ProgramFolders folders;
    folders.program = ShippedFolder();
    folders.settings = JoinPath(config, "brackfen");
    folders.data = JoinPath(XdgFolder("XDG_DATA_HOME", ".local/share"), "brackfen");
    folders.backups = JoinPath(folders.data, "backups");
    folders.captures =
        pictures.empty() ? JoinPath(folders.data, "captures") : JoinPath(pictures, "Brackfen");
    folders.cache = JoinPath(XdgFolder("XDG_CACHE_HOME", ".cache"), "brackfen");
    for (const std::string& folder :
         {folders.settings, folders.data, folders.backups, folders.captures, folders.cache}) {
        static_cast<void>(MakeFolder(folder));
    }
    return folders;
}

std::string PathFromCommandLine(std::string_view path) {
    std::error_code error;
    return ResolvePath(path, std::filesystem::current_path(error).string());
}

TemporaryFolder::TemporaryFolder(std::string_view cacheFolder) {
    // Tests of several users share a cache folder.
    const std::string name = "temporary-" + std::to_string(getuid());
    const std::string parent = ResolvePath(name, cacheFolder);
    LockedFolder::TakeLeftIn(parent); // and lets them go
    std::tie(path, lock) = LockedFolder::MakeIn(parent).Release();
}

TemporaryFolder::~TemporaryFolder() {
    if (!path.empty()) {
        std::error_code error;
        std::filesystem::remove_all(path, error);
        close(lock);
    }
}
