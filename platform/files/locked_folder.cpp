#include "platform/files/locked_folder.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <cerrno>
#include <cstdlib>
#include <filesystem>
#include <utility>

#include "platform/files/files.h"
#include "platform/files/path_names.h"

namespace {

// Negative: there is no such folder.
int OpenFolder(const std::string& folder) {
    return open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
}

// False: another process has locked it, or this disk can't lock. Nobody takes folders there.
bool Lock(int opened, int kind) {
    int result = flock(opened, kind);
    while (result != 0 && errno == EINTR) {
        result = flock(opened, kind);
    }
    return result == 0;
}

void CloseLocked(int opened) {
    if (opened >= 0) {
        close(opened);
    }
}

} // namespace

LockedFolder LockedFolder::MakeIn(std::string_view parent) {
    LockedFolder folder;
    const int parentLock = MakeFolder(parent) ? OpenFolder(std::string(parent)) : -1;
    std::string made = JoinPath(parent, "XXXXXX");
    if (parentLock >= 0) {
        Lock(parentLock, LOCK_EX);
        folder.lock = mkdtemp(made.data()) ? OpenFolder(made) : -1;
    }
    // The next process takes one that can't be opened, as it has no lock.
    if (folder.lock >= 0) {
        Lock(folder.lock, LOCK_EX);
        folder.path = made;
    }
    CloseLocked(parentLock);
    return folder;
}

std::vector<LockedFolder> LockedFolder::TakeLeftIn(std::string_view parent) {
    std::vector<LockedFolder> left;
    // While the parent is locked, a folder without a lock belongs to a process that has ended.
    const int parentLock = OpenFolder(std::string(parent));
    if (parentLock < 0 || !Lock(parentLock, LOCK_EX)) {
        CloseLocked(parentLock);
        return left;
    }
    for (const FolderEntry& entry : ListFolder(parent).value_or(std::vector<FolderEntry>())) {
        LockedFolder folder;
        folder.lock = OpenFolder(JoinPath(parent, entry.name));
        if (folder.lock >= 0 && Lock(folder.lock, LOCK_EX | LOCK_NB)) {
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
