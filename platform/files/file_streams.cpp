#include "platform/files/file_streams.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <atomic>
#include <cerrno>
#include <cstdlib>

#include "platform/files/path_names.h"

namespace {

// The file behind links, so that saving replaces the file and not the link to it.
std::string BehindLinks(const std::string& path) {
    const std::unique_ptr<char, decltype(&std::free)> real(realpath(path.c_str(), nullptr),
                                                           &std::free);
    return real ? std::string(real.get()) : path;
}

// A new file in the target's folder, and its name. The name is short, as the target's may already
// have the greatest length, and skips what an ended process left behind.
std::FILE* OpenTemporary(const std::string& target, std::string& name) {
    static std::atomic<unsigned> number = 0;
    int file = -1;
    do {
        name = JoinPath(FolderOfPath(target), ".brackfen-" + std::to_string(number++) + ".part");
        file = open(name.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666);
    } while (file < 0 && errno == EEXIST);
    return file < 0 ? nullptr : fdopen(file, "wb");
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
    const bool closed = std::fclose(stream.release()) == 0;
    failed = failed || !synced || !closed || rename(temporary.c_str(), target.c_str()) != 0;
    if (failed) {
        unlink(temporary.c_str());
    } else if (durability == Durability::Synced) {
        SyncFolder(FolderOfPath(target));
    }
    return !failed;
}
