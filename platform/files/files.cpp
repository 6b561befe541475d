#include "platform/files/files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <filesystem>
#include <new>
#include <stdexcept>

#include "platform/basics/utf8.h"
#include "platform/files/file_streams.h"
#include "platform/files/path_names.h"

namespace {

std::optional<struct stat> Status(const std::string& path) {
    struct stat status;
    if (path.empty() || stat(path.c_str(), &status) != 0) {
        return std::nullopt;
    }
    return status;
}

bool IsAbsolute(std::string_view path) {
    return path.starts_with('/') || path.starts_with('\\');
}

// Adds the path's names to those given, leaving out "." and letting ".." take the last one away.
// False: there was none left to take away.
bool AppendNames(std::vector<std::string>& names, std::string_view path) {
    bool inside = true;
    while (!path.empty()) {
        const size_t end = std::min(path.find_first_of("/\\"), path.size());
        const std::string_view name = path.substr(0, end);
        path.remove_prefix(std::min(end + 1, path.size()));
        if (name != ".." && !name.empty() && name != ".") {
            names.emplace_back(name);
        } else if (name == ".." && names.empty()) {
            inside = false;
        } else if (name == "..") {
            names.pop_back();
        }
    }
    return inside;
}

// The name of the folder's entry that differs only in letter case, or the name itself.
std::string SpellingInFolder(const std::string& folder, const std::string& name) {
    const std::string folded = FoldCase(name);
    std::string found;
    std::error_code error;
    std::filesystem::directory_iterator entry(folder, error);
    for (; !error && entry != std::filesystem::directory_iterator(); entry.increment(error)) {
        const std::string candidate = entry->path().filename().string();
        // The first in alphabetical order, so that the result is the same everywhere.
        if (FoldCase(candidate) == folded && (found.empty() || candidate < found)) {
            found = candidate;
        }
    }
    return found.empty() ? name : found;
}

// The absolute path of the names as they are spelt on disk.
std::string SpellingOnDisk(const std::vector<std::string>& names) {
    if (names.empty()) {
        return "/";
    }
    std::string path;
    for (const std::string& name : names) {
        path += "/" + name;
    }
    if (Status(path)) {
        return path;
    }
    std::string resolved;
    for (const std::string& name : names) {
        resolved += "/";
        if (Status(resolved + name)) {
            resolved += name;
        } else {
            // Names in scripts and older projects are in the Windows code page.
            resolved += SpellingInFolder(resolved, ToUtf8(name));
        }
    }
    return resolved;
}

template <typename Bytes>
std::optional<Bytes> ReadAll(std::string_view path) {
    FileReader reader(path);
    if (!reader.IsOpen()) {
        return std::nullopt;
    }
    try {
        // One byte more than the file has, to see its end. Files of the system tell a wrong size.
        Bytes bytes(static_cast<size_t>(reader.Size()) + 1, 0);
        size_t used = 0;
        while (const size_t got = reader.ReadSome(bytes.data() + used, bytes.size() - used)) {
            used += got;
            if (used == bytes.size()) {
                bytes.resize(used * 2 + 4096);
            }
        }
        if (reader.Failed()) {
            return std::nullopt;
        }
        bytes.resize(used);
        return bytes;
    } catch (const std::bad_alloc&) {
        return std::nullopt;
    } catch (const std::length_error&) {
        return std::nullopt;
    }
}

} // namespace

std::string ResolvePath(std::string_view path, std::string_view baseFolder) {
    std::vector<std::string> names;
    if (!IsAbsolute(path)) {
        if (path.empty() || !IsAbsolute(baseFolder)) {
            return {};
        }
        AppendNames(names, baseFolder);
    }
    AppendNames(names, path);
    return SpellingOnDisk(names);
}

std::string ResolvePathInside(std::string_view folder, std::string_view name) {
    std::vector<std::string> names;
    const bool inside = !IsAbsolute(name) && AppendNames(names, name) && !names.empty();
    return inside ? ResolvePath(name, folder) : std::string();
}

bool FileExists(std::string_view path) {
    const std::string resolved = ResolvePath(path);
    const std::optional<struct stat> status = Status(resolved);
    return status && S_ISREG(status->st_mode) && access(resolved.c_str(), R_OK) == 0;
}

bool FolderExists(std::string_view path) {
    const std::optional<struct stat> status = Status(ResolvePath(path));
    return status && S_ISDIR(status->st_mode);
}

std::optional<int64_t> FileSize(std::string_view path) {
    const std::optional<struct stat> status = Status(ResolvePath(path));
    if (!status || !S_ISREG(status->st_mode)) {
        return std::nullopt;
    }
    return status->st_size;
}

std::optional<std::vector<uint8_t>> ReadWholeFile(std::string_view path) {
    return ReadAll<std::vector<uint8_t>>(path);
}

std::optional<std::string> ReadTextFile(std::string_view path) {
    return ReadAll<std::string>(path);
}

bool SaveWholeFile(std::string_view path, std::span<const uint8_t> bytes, Durability durability) {
    FileWriter writer(path, durability);
    writer.Write(bytes.data(), bytes.size());
    return writer.Commit();
}

bool SaveTextFile(std::string_view path, std::string_view text, Durability durability) {
    return SaveWholeFile(path, {reinterpret_cast<const uint8_t*>(text.data()), text.size()},
                         durability);
}

bool CopyFileTo(std::string_view source, std::string_view target) {
    FileReader reader(source);
    if (!reader.IsOpen()) {
        return false;
    }
    FileWriter writer(target);
    std::vector<uint8_t> piece(1 << 20);
    while (const size_t got = reader.ReadSome(piece.data(), piece.size())) {
        writer.Write(piece.data(), got);
    }
    return !reader.Failed() && writer.Commit();
}

bool KeepFileAs(std::string_view source, std::string_view target) {
    const std::string old = ResolvePath(source), kept = ResolvePath(target);
    struct stat status;
    if (kept.empty() || stat(old.c_str(), &status) != 0) {
        return false;
    }
    const std::string link = kept + ".part";
    unlink(link.c_str());
    // A file with more names is copied: it could still be changed through them.
    const bool isLinked =
        S_ISREG(status.st_mode) && status.st_nlink == 1 &&
        linkat(AT_FDCWD, old.c_str(), AT_FDCWD, link.c_str(), AT_SYMLINK_FOLLOW) == 0 &&
        rename(link.c_str(), kept.c_str()) == 0;
    unlink(link.c_str());
    return isLinked || CopyFileTo(source, target);
}

bool DeleteFileAt(std::string_view path) {
    return unlink(ResolvePath(path).c_str()) == 0;
}

bool MakeFolder(std::string_view path) {
    const std::string resolved = ResolvePath(path);
    if (resolved.empty()) {
        return false;
    }
    std::error_code error;
    std::filesystem::create_directories(resolved, error);
    return std::filesystem::is_directory(resolved, error);
}

std::optional<std::vector<FolderEntry>> ListFolder(std::string_view path) {
    const std::string resolved = ResolvePath(path);
    std::error_code error;
    std::filesystem::directory_iterator entry(resolved, error);
    std::vector<FolderEntry> entries;
    for (; !error && entry != std::filesystem::directory_iterator(); entry.increment(error)) {
        const std::string name = entry->path().filename().string();
        const std::optional<struct stat> status = Status(JoinPath(resolved, name));
        if (name.starts_with('.') || !status) {
            continue;
        }
        if (S_ISDIR(status->st_mode)) {
            entries.push_back({name, true, 0});
        } else if (S_ISREG(status->st_mode)) {
            entries.push_back({name, false, status->st_size});
        }
    }
    if (error) {
        return std::nullopt;
    }
    std::sort(entries.begin(), entries.end(), [](const FolderEntry& a, const FolderEntry& b) {
        const int order = FoldCase(a.name).compare(FoldCase(b.name));
        return order != 0 ? order < 0 : a.name < b.name;
    });
    return entries;
}
