#include "engine/io/old_versions.h"

#include <algorithm>
#include <ctime>
#include <optional>
#include <vector>

#include "platform/basics/hash.h"
#include "platform/basics/joined_text.h"
#include "platform/basics/utf8.h"
#include "platform/files/files.h"
#include "platform/files/growing_files.h"
#include "platform/files/path_names.h"
#include "platform/system/machine.h"

namespace {

// Where the ending of the file's name begins.
size_t EndingOf(std::string_view path) {
    const size_t dot = path.rfind('.');
    return dot != path.npos && path.find('/', dot) == path.npos ? dot : path.size();
}

std::string VersionPath(const std::string& backup, int64_t seconds) {
    const size_t ending = EndingOf(backup);
    return Joined(backup.substr(0, ending), " ", TimeText(LocalTimeOf(seconds)),
                  backup.substr(ending));
}

bool IsNamedAfter(const std::string& name, const std::string& backup) {
    return name.size() == FileNameOfPath(VersionPath(backup, 0)).size() &&
           name.starts_with(FileNameOfPath(backup.substr(0, EndingOf(backup))) + " ") &&
           name.ends_with(backup.substr(EndingOf(backup)));
}

// Several saves within a second are dated ahead; what lies further ahead comes from a wrong clock.
std::string LatestName(const std::string& backup) {
    constexpr int hour = 3600;
    return FileNameOfPath(VersionPath(backup, std::time(nullptr) + hour));
}

// The newest first, and those of a wrong clock last: they would push out all others.
std::vector<FolderEntry> FindVersions(const std::string& backup) {
    const std::string latest = LatestName(backup);
    std::vector<FolderEntry> versions =
        ListFolder(FolderOfPath(backup)).value_or(std::vector<FolderEntry>()); // by name
    std::erase_if(versions, [&](const FolderEntry& entry) {
        return entry.isFolder || !IsNamedAfter(entry.name, backup);
    });
    std::ranges::reverse(versions);
    std::ranges::stable_partition(versions,
                                  [&](const FolderEntry& entry) { return entry.name <= latest; });
    return versions;
}

} // namespace

std::string BackupPath(std::string_view path, const std::string& folder) {
    constexpr size_t longestStem = 150, longestEnding = 50; // bytes; a name may have 255
    // New files get names in UTF-8, and lists of folders leave out those that begin with a dot.
    const std::string name = ToUtf8(FileNameOfPath(path));
    const std::string_view shown = std::string_view(name).substr(name.starts_with('.') ? 1 : 0);
    const std::string stem(CutUtf8(shown.substr(0, EndingOf(shown)), longestStem));
    const std::string ending(CutUtf8(shown.substr(EndingOf(shown)), longestEnding));
    const bool isCut = stem.size() + ending.size() < name.size();
    const std::string origin = isCut ? std::string(path) : FolderOfPath(path);
    const uint64_t hash =
        HashBytes({reinterpret_cast<const uint8_t*>(origin.data()), origin.size()});
    return JoinPath(folder, Joined(stem, " (", hash % 1000000, ")", ending));
}

bool IsVersionOf(std::string_view version, std::string_view path) {
    return IsNamedAfter(FileNameOfPath(version), BackupPath(path, {}));
}

std::string NewVersionPath(std::string_view path, const std::string& folder, int64_t seconds) {
    const std::string backup = BackupPath(path, folder), latest = LatestName(backup);
    const std::vector<FolderEntry> others = FindVersions(backup);
    const std::string newest =
        others.empty() || others.front().name > latest ? "" : others.front().name;
    int64_t now = std::time(nullptr);
    std::string version = VersionPath(backup, std::min(seconds, now));
    while (FileNameOfPath(version) <= newest) {
        version = VersionPath(backup, now++);
    }
    return version;
}

std::string KeepOldVersion(std::string_view path, const std::string& folder) {
    constexpr int64_t nanoseconds = 1'000'000'000;
    const std::optional<int64_t> time = FileChangeTime(path);
    if (!time || !MakeFolder(folder)) {
        return {};
    }
    const std::string version = NewVersionPath(path, folder, *time / nanoseconds);
    return KeepFileAs(path, version) ? version : std::string();
}

void RemoveOldVersions(std::string_view path, const std::string& folder,
                       const std::function<bool(const std::string& version)>& isNeeded) {
    constexpr int most = 10, fewest = 3;
    constexpr int64_t mostBytes = int64_t{1} << 30;
    int count = 0;
    int64_t bytes = 0;
    for (const FolderEntry& entry : FindVersions(BackupPath(path, folder))) {
        bytes += entry.size;
        const bool isOld = ++count > most || (count > fewest && bytes > mostBytes);
        const std::string version = JoinPath(folder, entry.name);
        if (isOld && !isNeeded(version)) {
            static_cast<void>(DeleteFileAt(version));
        }
    }
}
