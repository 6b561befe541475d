#include "platform/files/file_streams.h"

#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <chrono>
#include <cstdlib>

#include "platform/files/last_write.h"
#include "platform/files/path_names.h"

namespace {

using Clock = std::chrono::steady_clock;

std::atomic<Clock::time_point> lastWrite = Clock::time_point();

// The file behind links, so that saving replaces the file and not the link to it.
std::string BehindLinks(const std::string& path) {
    const std::unique_ptr<char, decltype(&std::free)> real(realpath(path.c_str(), nullptr),
                                                           &std::free);
    return real ? std::string(real.get()) : path;
}

// The name is short, as the target's may already have the greatest length.
std::string TemporaryName(const std::string& folder, int number) {
    return JoinPath(folder, ".brackfen-" + std::to_string(number) + ".part");
}

// Whether the name leads to this open file.
bool HasName(int file, const std::string& name) {
    struct stat opened, named;
    return fstat(file, &opened) == 0 && lstat(name.c_str(), &named) == 0 &&
           opened.st_dev == named.st_dev && opened.st_ino == named.st_ino;
}

// Writers lock their files, and take the lowest free number. So a file that nobody has locked was
// left by a program that was killed, and is found without reading the whole folder.
void RemoveLeftovers(const std::string& folder) {
    constexpr int longestGap = 8; // of numbers that writers beside the killed one gave back
    for (int number = 0, gap = 0; gap < longestGap; number++) {
        const std::string name = TemporaryName(folder, number);
        const int file = open(name.c_str(), O_WRONLY | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK);
        gap = file < 0 ? gap + 1 : 0;
        if (file < 0) {
            continue;
        }
        if (flock(file, LOCK_EX | LOCK_NB) == 0 && HasName(file, name)) {
            unlink(name.c_str());
        }
        close(file);
    }
}

// A new, locked file in the target's folder, and its name.
std::FILE* OpenTemporary(const std::string& target, std::string& name) {
    const std::string folder = FolderOfPath(target);
    RemoveLeftovers(folder);
    for (int number = 0;; number++) {
        name = TemporaryName(folder, number);
        const int file = open(name.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
        if (file < 0 && errno != EEXIST) {
            return nullptr;
        }
        if (file < 0) {
            continue;
        }
        // Until it is locked another writer may take it for a leftover. Where files can't be
        // locked, nobody removes any.
        const bool isLocked = flock(file, LOCK_EX | LOCK_NB) == 0;
        if (isLocked ? HasName(file, name) : errno != EWOULDBLOCK) {
            return fdopen(file, "wb");
        }
        close(file);
    }
}

// Makes the folder remember a rename.
void SyncFolder(const std::string& folder) {
    const int file = open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (file >= 0) {
        fsync(file);
        close(file);
    }
}

} // namespace

FileReader::FileReader(std::string_view path) {
    // Not blocking: opening a pipe would wait for its other end.
    const int file = open(ResolvePath(path).c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK | O_NOCTTY);
    struct stat status;
    if (file < 0) {
        return;
    }
    if (fstat(file, &status) != 0 || !S_ISREG(status.st_mode)) {
        close(file);
        return;
    }
    stream.reset(fdopen(file, "rb"));
    size = status.st_size;
}

bool FileReader::Seek(int64_t newPosition) {
    if (!stream || newPosition < 0 || newPosition > size ||
        fseeko(stream.get(), newPosition, SEEK_SET) != 0) {
        return false;
    }
    position = newPosition;
    return true;
}

bool FileReader::Read(void* target, size_t byteCount) {
    if (!stream || byteCount > static_cast<uint64_t>(size - position)) {
        return false;
    }
    return ReadSome(target, byteCount) == byteCount;
}

size_t FileReader::ReadSome(void* target, size_t byteCount) {
    const size_t got = stream ? std::fread(target, 1, byteCount, stream.get()) : 0;
    position += static_cast<int64_t>(got);
    return got;
}

bool FileReader::ReadAt(int64_t place, void* target, size_t byteCount) const {
    size_t done = 0;
    while (stream && done < byteCount) {
        const ssize_t got = pread(fileno(stream.get()), static_cast<char*>(target) + done,
                                  byteCount - done, place + static_cast<int64_t>(done));
        if (got > 0) {
            done += static_cast<size_t>(got);
        } else if (got == 0 || errno != EINTR) {
            break;
        }
    }
    return done == byteCount;
}

bool FileReader::Failed() const {
    return !stream || std::ferror(stream.get()) != 0;
}

FileWriter::FileWriter(std::string_view path, Durability durability) : durability(durability) {
    target = BehindLinks(ResolvePath(path));
    struct stat old;
    const bool exists = stat(target.c_str(), &old) == 0;
    if (target.empty() || (exists && (!S_ISREG(old.st_mode) || access(target.c_str(), W_OK)))) {
        return;
    }
    stream.reset(OpenTemporary(target, temporary));
    failed = !stream || (exists && fchmod(fileno(stream.get()), old.st_mode & 0777) != 0);
}

FileWriter::~FileWriter() {
    if (stream) {
        unlink(temporary.c_str());
    }
}

void FileWriter::Write(const void* bytes, size_t byteCount) {
    failed = failed || std::fwrite(bytes, 1, byteCount, stream.get()) != byteCount;
    lastWrite = Clock::now();
    // The disk works while the rest is made, and not only in Commit, which learns of its failures.
    constexpr size_t mostWaiting = 8 << 20;
    bytesWaiting += byteCount;
    if (!failed && durability == Durability::Synced && bytesWaiting >= mostWaiting) {
        sync_file_range(fileno(stream.get()), 0, 0, SYNC_FILE_RANGE_WRITE);
        bytesWaiting = 0;
    }
}

void FileWriter::Seek(int64_t newPosition) {
    failed = failed || fseeko(stream.get(), newPosition, SEEK_SET) != 0;
}

bool FileWriter::Sync() {
    failed = failed || !stream || std::fflush(stream.get()) != 0 ||
             (durability == Durability::Synced && fsync(fileno(stream.get())) != 0);
    return !failed;
}

bool FileWriter::Commit() {
    if (!stream) {
        return false;
    }
    const bool synced = Sync();
    // A second descriptor keeps the lock for as long as the file has its temporary name.
    const int lock = fcntl(fileno(stream.get()), F_DUPFD_CLOEXEC, 0);
    if (lock < 0) {
        failed = true;
        return false; // the destructor removes it
    }
    const bool closed = std::fclose(stream.release()) == 0;
    failed = failed || !synced || !closed || rename(temporary.c_str(), target.c_str()) != 0;
    if (failed) {
        unlink(temporary.c_str());
    } else if (durability == Durability::Synced) {
        SyncFolder(FolderOfPath(target));
    }
    close(lock);
    lastWrite = Clock::now();
    return !failed;
}

double SecondsSinceLastWrite() {
    return std::chrono::duration<double>(Clock::now() - lastWrite.load()).count();
}
