#include "platform/files/program_folders.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <optional>

#include "platform/files/files.h"
#include "platform/files/path_names.h"
#include "platform/files/places.h"

namespace {

// The folder that ships with the program is found by this file in it.
constexpr const char* shippedMark = "shipped-files.txt";

int OpenFolder(const std::string& folder) {
    return open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
}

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
    const int parentLock = MakeFolder(parent) ? OpenFolder(parent) : -1;
    if (parentLock < 0) {
        return;
    }
    flock(parentLock, LOCK_EX);
    // While the parent is locked, a folder without a lock belongs to a process that has ended.
    for (const FolderEntry& entry : ListFolder(parent).value_or(std::vector<FolderEntry>())) {
        const std::string folder = JoinPath(parent, entry.name);
        const int other = OpenFolder(folder);
        if (other >= 0 && flock(other, LOCK_EX | LOCK_NB) == 0) {
            std::error_code error;
            std::filesystem::remove_all(folder, error);
        }
        close(other);
    }
    std::string made = JoinPath(parent, "XXXXXX");
    if (mkdtemp(made.data())) {
        path = made;
        lock = OpenFolder(path);
        flock(lock, LOCK_EX);
    }
    close(parentLock);
}

TemporaryFolder::~TemporaryFolder() {
    if (!path.empty()) {
        std::error_code error;
        std::filesystem::remove_all(path, error);
        close(lock);
    }
}
