#pragma once

// Arguments that name a file. A game is a program: it may open whatever its user may.

#include <optional>
#include <string>
#include <vector>

#include "engine/scriptapi/arguments/handlers.h"
#include "platform/basics/utf8.h"

struct PackedFile;

struct ScriptFile {
    const PackedFile* packed = nullptr; // of the current scene; whoever reads takes it first
    std::string path;                   // on disk, whether it exists or not; empty: it has none
};

// Relative names start at the work folder; backslashes and any letter case are fine.
ScriptFile ScriptPath(const ScriptCall& call, int argument);
ScriptFile ScriptPathOf(const ScriptCall& call, std::string_view name);
// Relative names start at the project's folder, wherever the game works.
ScriptFile ProjectFilePath(const ScriptCall& call, int argument);
// Pictures and sounds: there, too, until setCurrentPath names another folder.
ScriptFile LoadPath(const ScriptCall& call, int argument);
// The path is where the name leads on disk. If it names a folder, what is there comes before a
// packed file of another folder.
ScriptFile ScriptFileAt(const ScriptCall& call, std::string_view name, std::string path);

// No value: it can't be read.
std::optional<std::vector<uint8_t>> ReadScriptBytes(const ScriptFile& file);
// The file is that of the argument. Reports "Error file ... not found."
std::optional<std::vector<uint8_t>> FindFileBytes(const ScriptCall& call, int argument,
                                                  const ScriptFile& file);
