#include "platform/files/program_folders.h"

#include <fcntl.h>
#include <pwd.h>
#include <sys/file.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <optional>

#include "platform/files/files.h"
#include "platform/files/path_names.h"

namespace {

// The folder that ships with the program is found by this file in it.
constexpr const char* shippedMark = "shipped-files.txt";

std::string Environment(const char* name) {
    const char* value = std::getenv(name);
    return value ? value : "";
}

std::string HomeFolder() {
    std::string home = Environment("HOME");
    if (home.starts_with('/')) {
        return home;
    }
    const passwd* user = getpwuid(getuid());
    return user && user->pw_dir ? user->pw_dir : "/";
}

// The folder that the variable names; paths in it that are not absolute don't count.
std::string XdgFolder(const char* variable, const char* inHome) {
    const std::string folder = Environment(variable);
    return folder.starts_with('/') ? folder : JoinPath(HomeFolder(), inHome);
}

// The user's folder for pictures, from the desktop's list of lines like
// XDG_PICTURES_DIR="$HOME/Pictures"; empty: there is none.
std::string PicturesFolder(const std::string& configFolder) {
    const std::string list = ReadTextFile(JoinPath(configFolder, "user-dirs.dirs")).value_or("");
    const std::string key = "\nXDG_PICTURES_DIR=\"";
    const size_t found = ("\n" + list).find(key);
    if (found == std::string::npos) {
        return {};
    }
    const size_t start = found + key.size() - 1;
    std::string folder = list.substr(start, list.find('"', start) - start);
    if (folder.starts_with("$HOME/")) {
        folder = JoinPath(HomeFolder(), folder.substr(6));
    }
    return FolderExists(folder) ? folder : std::string();
}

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
    const std::string pictures = PicturesFolder(config);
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
