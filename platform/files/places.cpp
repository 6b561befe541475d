#include "platform/files/places.h"

#include <mntent.h>
#include <pwd.h>
#include <unistd.h>

#include <algorithm>
#include <cstdlib>

#include "platform/files/files.h"
#include "platform/files/path_names.h"

namespace {

std::string Environment(const char* name) {
    const char* value = std::getenv(name);
    return value ? value : "";
}

// Where desktops mount disks and sticks.
std::vector<std::string> MountedDrives() {
    std::vector<std::string> folders;
    if (std::FILE* table = setmntent("/proc/self/mounts", "r")) {
        while (const mntent* mount = getmntent(table)) {
            const std::string folder = mount->mnt_dir;
            if (folder.starts_with("/media/") || folder.starts_with("/run/media/") ||
                folder.starts_with("/mnt/")) {
                folders.push_back(folder);
            }
        }
        endmntent(table);
    }
    return folders;
}

} // namespace

std::string HomeFolder() {
    std::string home = Environment("HOME");
    if (home.starts_with('/')) {
        return home;
    }
    const passwd* user = getpwuid(getuid());
    return user && user->pw_dir ? user->pw_dir : "/";
}

std::string XdgFolder(const char* variable, const char* inHome) {
    const std::string folder = Environment(variable);
    return folder.starts_with('/') ? folder : JoinPath(HomeFolder(), inHome);
}

std::string DesktopFolder(std::string_view key) {
    // The desktop's list has lines like XDG_PICTURES_DIR="$HOME/Pictures".
    const std::string path = JoinPath(XdgFolder("XDG_CONFIG_HOME", ".config"), "user-dirs.dirs");
    const std::string list = "\n" + ReadTextFile(path).value_or("");
    const std::string opening = "\nXDG_" + std::string(key) + "_DIR=\"";
    const size_t found = list.find(opening);
    if (found == std::string::npos) {
        return {};
    }
    const size_t start = found + opening.size();
    std::string folder = list.substr(start, list.find('"', start) - start);
    if (folder.starts_with("$HOME/")) {
        folder = JoinPath(HomeFolder(), folder.substr(6));
    }
    return FolderExists(folder) ? folder : std::string();
}

std::vector<FolderPlace> ListPlaces(std::string_view startFolder) {
    std::vector<FolderPlace> places = {{FolderPlaceKind::Home, "Home", ResolvePath(HomeFolder())}};
    const auto isNew = [&places](const std::string& folder) {
        return !folder.empty() && std::ranges::count(places, folder, &FolderPlace::folder) == 0;
    };
    for (const auto& [kind, key] : {std::pair{FolderPlaceKind::Desktop, "DESKTOP"},
                                    {FolderPlaceKind::Documents, "DOCUMENTS"},
                                    {FolderPlaceKind::Downloads, "DOWNLOAD"},
                                    {FolderPlaceKind::Pictures, "PICTURES"}}) {
        if (const std::string folder = ResolvePath(DesktopFolder(key)); isNew(folder)) {
            places.push_back({kind, FileNameOfPath(folder), folder});
        }
    }
    places.push_back({FolderPlaceKind::Drive, "Computer", "/"});
    for (const std::string& folder : MountedDrives()) {
        if (isNew(folder)) {
            places.push_back({FolderPlaceKind::Drive, FileNameOfPath(folder), folder});
        }
    }
    if (const std::string folder = ResolvePath(startFolder); isNew(folder)) {
        places.insert(places.begin(), {FolderPlaceKind::Start, FileNameOfPath(folder), folder});
    }
    return places;
}
