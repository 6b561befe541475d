#include "platform/files/files.h"

#include <fcntl.h>
#include <strings.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cstdio>
#include <filesystem>

namespace {

// The entry of the folder with this name in another letter case, or the name itself.
std::string SpellingInFolder(const std::string& folder, const std::string& name) {
    std::error_code error;
    std::string found;
    for (const auto& entry : std::filesystem::directory_iterator(folder, error)) {
        const std::string candidate = entry.path().filename().string();
        // The first in alphabetical order, so that the result is the same everywhere.
        if (strcasecmp(candidate.c_str(), name.c_str()) == 0 &&
            (found.empty() || candidate < found)) {
            found = candidate;
        }
    }
    return found.empty() ? name : found;
}

bool Exists(const std::string& path) {
    struct stat status;
    return stat(path.c_str(), &status) == 0;
}

} // namespace

std::string ResolvePath(std::string_view path, std::string_view baseFolder) {
    std::string given(path);
    std::replace(given.begin(), given.end(), '\\', '/');
    if (!given.empty() && given[0] != '/' && !baseFolder.empty()) {
        given = std::string(baseFolder) + "/" + given;
    }
    if (given.empty() || Exists(given)) {
        return given;
    }
    std::string resolved = given[0] == '/' ? "/" : "";
    size_t start = 0;
    while (start < given.size()) {
        const size_t end = std::min(given.find('/', start), given.size());
        const std::string name = given.substr(start, end - start);
        if (!name.empty()) {
            const std::string folder = resolved.empty() ? "." : resolved;
            if (!Exists(resolved + name)) {
                resolved += SpellingInFolder(folder, name);
            } else {
                resolved += name;
            }
            if (end < given.size()) {
                resolved += '/';
            }
        }
        start = end + 1;
    }
    return resolved;
}

bool FileExists(std::string_view path) {
    const std::string resolved = ResolvePath(path);
    struct stat status;
    return stat(resolved.c_str(), &status) == 0 && !S_ISDIR(status.st_mode) &&
           access(resolved.c_str(), R_OK) == 0;
}

std::optional<std::vector<uint8_t>> ReadWholeFile(std::string_view path) {
    const int file = open(ResolvePath(path).c_str(), O_RDONLY | O_CLOEXEC);
    if (file < 0) {
        return std::nullopt;
    }
    struct stat status;
    std::vector<uint8_t> bytes;
    if (fstat(file, &status) == 0 && status.st_size > 0) {
        bytes.reserve(static_cast<size_t>(status.st_size));
    }
    // Read to the end rather than by size: devices and growing files tell no size.
    constexpr size_t step = 1 << 16;
    size_t used = 0;
    ssize_t got = 0;
    do {
        bytes.resize(std::max(used + step, bytes.capacity()));
        got = read(file, bytes.data() + used, bytes.size() - used);
        used += got > 0 ? static_cast<size_t>(got) : 0;
    } while (got > 0);
    close(file);
    if (got < 0) {
        return std::nullopt;
    }
    bytes.resize(used);
    return bytes;
}

bool SaveWholeFile(std::string_view path, std::span<const uint8_t> bytes) {
    const std::string resolved = ResolvePath(path);
    std::string temporary = resolved + ".XXXXXX";
    const int file = mkstemp(temporary.data());
    if (file < 0) {
        return false;
    }
    size_t written = 0;
    while (written < bytes.size()) {
        const ssize_t step = write(file, bytes.data() + written, bytes.size() - written);
        if (step <= 0) {
            break;
        }
        written += static_cast<size_t>(step);
    }
    struct stat status;
    const mode_t mode = stat(resolved.c_str(), &status) == 0 ? status.st_mode & 07777 : 0644;
    const bool complete = written == bytes.size() && fchmod(file, mode) == 0 && fsync(file) == 0;
    if ((close(file) == 0) && complete && rename(temporary.c_str(), resolved.c_str()) == 0) {
        return true;
    }
    unlink(temporary.c_str());
    return false;
}

bool DeleteFileAt(std::string_view path) {
    return unlink(ResolvePath(path).c_str()) == 0;
}
