#include "platform/files/locked_folder.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <cstdlib>
#include <filesystem>
#include <utility>

#include "platform/files/files.h"
#include "platform/files/path_names.h"

namespace {

// Negative: there is no such folder, or another process has locked it.
int OpenLocked(const std::string& folder, int kind) {
    const int opened = open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (opened >= 0 && flock(opened, kind) != 0) {
        close(opened);
        return -1;
    }
    return opened;
}

void CloseLocked(int opened) {
    if (opened >= 0) {
        close(opened);
    }
}

} // namespace

LockedFolder LockedFolder::MakeIn(std::string_view parent) {
    LockedFolder folder;
    const int parentLock = MakeFolder(parent) ? OpenLocked(std::string(parent), LOCK_EX) : -1;
    std::string made = JoinPath(parent, "XXXXXX");
    if (parentLock >= 0 && mkdtemp(made.data())) {
        folder.path = made;
        folder.lock = OpenLocked(made, LOCK_EX);
    }
    CloseLocked(parentLock);
    return folder;
}

std::vector<LockedFolder> LockedFolder::TakeLeftIn(std::string_view parent) {
    std::vector<LockedFolder> left;
    // While the parent is locked, a folder without a lock belongs to a process that has ended.
    const int parentLock = OpenLocked(std::string(parent), LOCK_EX);
    for (const FolderEntry& entry : ListFolder(parent).value_or(std::vector<FolderEntry>())) {
        LockedFolder folder;
        folder.lock = OpenLocked(JoinPath(parent, entry.name), LOCK_EX | LOCK_NB);
        if (folder.lock >= 0) {
            folder.path = JoinPath(parent, entry.name);
            left.push_back(std::move(folder));
        }
    }
    CloseLocked(parentLock);
    return left;
}

LockedFolder::LockedFolder(LockedFolder&& other) noexcept
    : path(std::exchange(other.path, {})),
      lock(std::exchange(other.lock, -1)),
      staysOnDisk(other.staysOnDisk) {}

LockedFolder& LockedFolder::operator=(LockedFolder&& other) noexcept {
    std::swap(path, other.path);
    std::swap(lock, other.lock);
    std::swap(staysOnDisk, other.staysOnDisk);
    return *this;
}

LockedFolder::~LockedFolder() {
    if (!path.empty() && !staysOnDisk) {
        std::error_code error;
        std::filesystem::remove_all(path, error);
    }
    CloseLocked(lock);
}

std::pair<std::string, int> LockedFolder::Release() {
    return {std::exchange(path, {}), std::exchange(lock, -1)};
}
