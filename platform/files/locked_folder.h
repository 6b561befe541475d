#pragma once

// A folder of this process alone. Others see by its lock whether the process still runs.

#include <string>
#include <string_view>
#include <utility>
#include <vector>

class LockedFolder {
public:
    static LockedFolder MakeIn(std::string_view parent);
    // Those that crashed processes left there are this one's then.
    static std::vector<LockedFolder> TakeLeftIn(std::string_view parent);

    LockedFolder(LockedFolder&& other) noexcept;
    LockedFolder& operator=(LockedFolder&& other) noexcept;
    // Removes it with all that is in it.
    ~LockedFolder();

    // Empty: it could not be made.
    const std::string& Path() const { return path; }
    // It stays on disk instead, for the next process that takes those left.
    void KeepOnDisk(bool isKept) { staysOnDisk = isKept; }
    // Its path and its lock, a file to be closed, belong to the caller from then on.
    std::pair<std::string, int> Release();

private:
    LockedFolder() = default;

    std::string path;
    int lock = -1; // the open folder, locked as long as this process lives
    bool staysOnDisk = false;
};
