#pragma once

// The files that a game has open. Scripts name them by their place in the table.

#include <set>

#include "engine/io/memory_stream.h"
#include "engine/scriptapi/arguments/script_paths.h"
#include "platform/files/file_streams.h"

constexpr int maximumScriptFiles = 16;

// It is either read or written.
struct FileOrMemoryStream {
    MemoryReadStream reading;            // all of the file, from the disk or from the project
    std::unique_ptr<FileWriter> writing; // replaces the old file only when it is closed
    std::string path;                    // of the file that is written
    std::shared_ptr<const void> writer;  // the thread that opened it; see MarkOfWriter
    bool isBelowOlder = false;           // it took a free place; see ScriptFiles
    bool isLog = false;                  // see MarkLogs
    bool isHalfWritten = false;          // perhaps
};

// A run share. Files that a game leaves open are closed when it stops. Closing one lowers the
// numbers of later ones; but while threads run, which may hold these, its place stays free for the
// next. When that is closed, those above it are older, and keep their numbers, too.
struct ScriptFiles {
    ScriptFiles() = default;
    ScriptFiles(const ScriptFiles&) = delete;
    ScriptFiles& operator=(const ScriptFiles&) = delete;
    ~ScriptFiles();

    std::vector<std::unique_ptr<FileOrMemoryStream>> scriptFileTable; // null: the place is free
    std::string scriptTemporaryFolder;  // empty: the work folder serves
    std::set<std::string> halfReplaced; // whose last whole version got another name
};

// The first argument numbers it. "Problem accessing file."
FileOrMemoryStream* FindFile(const ScriptCall& call);

// False: it couldn't be saved, and an old file is as it was.
bool FinishFile(FileOrMemoryStream& file);
// Nothing happens to a file that is read.
void WriteToFile(FileOrMemoryStream& file, std::span<const uint8_t> bytes);
// As many as are left.
void FileOrMemoryRead(FileOrMemoryStream& file, std::span<uint8_t> target);

// Each also passes all separators that follow. At the file's end they give an empty text.
std::string_view ScriptFileGets(FileOrMemoryStream& file);
std::string_view ScriptFileScan(FileOrMemoryStream& file);
// Up to the next zero byte.
std::string_view ScriptFileReadString(FileOrMemoryStream& file);

// With a zero behind it. What doesn't fit is cut.
void PutText(std::span<char> room, std::string_view text);

// The file that the first argument names.
using FileFinder = GameFile (*)(const ScriptCall&);
GameFile FileAtPath(const ScriptCall& call);
GameFile FileInWorkFolder(const ScriptCall& call);
GameFile FileInTemporaryFolder(const ScriptCall& call);
