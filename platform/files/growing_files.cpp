#include "platform/files/growing_files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include "platform/basics/hash.h"
#include "platform/files/files.h"

std::optional<int64_t> AppendToFile(std::string_view path, std::span<const uint8_t> bytes) {
    constexpr mode_t readableByAll = 0644;
    const int file =
        open(ResolvePath(path).c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, readableByAll);
    if (file < 0) {
        return std::nullopt;
    }
    const ssize_t written = write(file, bytes.data(), bytes.size());
    const off_t end = lseek(file, 0, SEEK_CUR);
    close(file);
    if (written != std::ssize(bytes) || end < written) {
        return std::nullopt;
    }
    return end - written;
}

std::optional<int64_t> FileChangeTime(std::string_view path) {
    constexpr int64_t nanoseconds = 1'000'000'000;
    struct stat status;
    if (stat(ResolvePath(path).c_str(), &status) != 0) {
        return std::nullopt;
    }
    return status.st_mtim.tv_sec * nanoseconds + status.st_mtim.tv_nsec;
}

std::optional<uint64_t> FileStamp(std::string_view path) {
    struct stat status;
    if (stat(ResolvePath(path).c_str(), &status) != 0) {
        return std::nullopt;
    }
    // Nobody can set the time of the last change of any kind.
    return HashNumbers(status.st_dev, status.st_ino, status.st_size, status.st_ctim.tv_sec,
                       status.st_ctim.tv_nsec);
}
