#pragma once

// Finding, reading and saving files. Every path that the program opens, saves or asks about goes
// through here, so that names written on other systems are found: backslashes count as slashes,
// and a name that does not exist as written is looked up without regard to letter case.
//
// Paths are absolute. The process's current folder is never used: a relative path without a base
// folder names nothing, so every operation on it fails. Paths that a user types on the command
// line go through PathFromCommandLine (program_folders.h) first.
//
// Big files are read and written in pieces with file_streams.h.

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// The path of the file or folder as it is spelt on disk, without "..", and without a slash at its
// end. What does not exist yet keeps the given spelling behind the last folder that does. A
// relative path starts at the base folder; empty: there is none.
std::string ResolvePath(std::string_view path, std::string_view baseFolder = {});

// The same for names from projects, scripts and the network, which must not lead out of the
// folder: empty when the name is absolute or climbs out with "..".
std::string ResolvePathInside(std::string_view folder, std::string_view name);

// True when the file can be opened for reading; a folder or a device can't.
bool FileExists(std::string_view path);
bool FolderExists(std::string_view path);

// In bytes; no value: there is no such file.
std::optional<int64_t> FileSize(std::string_view path);

// The whole file, or nothing when it can't be read.
[[nodiscard]] std::optional<std::vector<uint8_t>> ReadWholeFile(std::string_view path);
[[nodiscard]] std::optional<std::string> ReadTextFile(std::string_view path);

// What a power cut may take.
enum class Durability {
    Synced, // the user's work: all of it is on disk when saving returns
    Scratch // caches and temporary files: saved faster, perhaps lost or empty after a power cut
};

// Replaces the file in one step: it is complete before the old one goes. False: nothing was
// changed. A file that may not be written, a folder and a device are not replaced. One whose name
// differs in letter case only is: FileExists finds it, too, so that the user can be asked first.
[[nodiscard]] bool SaveWholeFile(std::string_view path, std::span<const uint8_t> bytes,
                                 Durability durability = Durability::Synced);
[[nodiscard]] bool SaveTextFile(std::string_view path, std::string_view text,
                                Durability durability = Durability::Synced);

// Replaces the target with a copy, in one step like SaveWholeFile.
[[nodiscard]] bool CopyFileTo(std::string_view source, std::string_view target);

// The same for a source that is about to be replaced. Where it can, the file only gets a second
// name, which takes no time.
[[nodiscard]] bool KeepFileAs(std::string_view source, std::string_view target);

[[nodiscard]] bool DeleteFileAt(std::string_view path);

// True when the folder exists afterwards. Makes the folders above it, too.
[[nodiscard]] bool MakeFolder(std::string_view path);

struct FolderEntry {
    std::string name;
    bool isFolder = false;
    int64_t size = 0; // of a file, in bytes
};

// The files and folders in a folder, ordered by name without regard to letter case. Names that
// begin with a dot are hidden ones and left out. No value: the folder can't be read.
std::optional<std::vector<FolderEntry>> ListFolder(std::string_view path);
