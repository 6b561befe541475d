#pragma once

// Files that are read and written in pieces. Small ones are simpler with files.h.

#include <cstdint>
#include <cstdio>
#include <memory>
#include <string>
#include <string_view>

#include "platform/files/files.h"

struct CloseStream {
    void operator()(std::FILE* stream) const { std::fclose(stream); }
};

class FileReader {
public:
    explicit FileReader(std::string_view path);

    bool IsOpen() const { return stream != nullptr; }
    // In bytes, as it was when the file was opened.
    int64_t Size() const { return size; }
    int64_t Position() const { return position; }

    // False, and nothing moves, when the position lies outside the file.
    [[nodiscard]] bool Seek(int64_t newPosition);
    // Reads exactly this many bytes. False: fewer are left, and the position stays, or the disk
    // failed.
    [[nodiscard]] bool Read(void* target, size_t byteCount);
    // Reads up to this many bytes; 0 at the end of the file.
    size_t ReadSome(void* target, size_t byteCount);
    // Reads exactly this many bytes from that place on; the position stays. Several threads may do
    // so at once.
    [[nodiscard]] bool ReadAt(int64_t place, void* target, size_t byteCount) const;
    // The disk failed.
    bool Failed() const;

private:
    std::unique_ptr<std::FILE, CloseStream> stream;
    int64_t size = 0;
    int64_t position = 0;
};

// Writes a new file beside the old one, which Commit then replaces in one step. Without a Commit
// that returned true, the old file stays as it was.
class FileWriter {
public:
    explicit FileWriter(std::string_view path, Durability durability = Durability::Synced);
    FileWriter(const FileWriter&) = delete;
    FileWriter& operator=(const FileWriter&) = delete;
    ~FileWriter();

    // A failure is kept: Failed lets long work stop early, and Commit tells it in any case.
    void Write(const void* bytes, size_t byteCount);
    // To write over earlier bytes, such as a count in the header.
    void Seek(int64_t newPosition);
    bool Failed() const { return failed; }
    // All of Commit that can run out of room, for callers that must know before the old file goes.
    bool Sync();
    [[nodiscard]] bool Commit();

private:
    std::string target;    // what is replaced
    std::string temporary; // what is written; empty when there is nothing to remove
    std::unique_ptr<std::FILE, CloseStream> stream;
    Durability durability;
    size_t bytesWaiting = 0; // written since the disk was last set to work
    bool failed = true;
};
