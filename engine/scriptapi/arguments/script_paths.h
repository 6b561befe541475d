#pragma once

// Arguments that name a file. A game is a program: it may open whatever its user may.

#include <optional>
#include <string>
#include <vector>

#include "engine/game/game_files.h"
#include "engine/image/picture_files.h"
#include "engine/scriptapi/arguments/handlers.h"
#include "platform/basics/utf8.h"

// Relative names start at the work folder; backslashes and any letter case are fine.
GameFile ScriptPath(const ScriptCall& call, int argument);
GameFile ScriptPathOf(const ScriptCall& call, std::string_view name);
// Relative names start at the project's folder, wherever the game works.
GameFile ProjectFilePath(const ScriptCall& call, int argument);
// Pictures and sounds: there, too, until setCurrentPath names another folder.
GameFile LoadPath(const ScriptCall& call, int argument);
// The path is where the name leads on disk.
GameFile ScriptFileAt(const ScriptCall& call, std::string_view name, std::string path);

// No value: it can't be read.
std::optional<std::vector<uint8_t>> ReadScriptBytes(const GameFile& file);
// The file is that of the argument. Reports "Error file ... not found."
std::optional<std::vector<uint8_t>> FindFileBytes(const ScriptCall& call, int argument,
                                                  const GameFile& file);

// A picture of any format. What isn't packed is read from its path with the given function.
[[nodiscard]] bool ReadScriptPicture(const GameFile& file, ImageBuffer& picture,
                                     bool (*load)(std::string_view, ImageBuffer&, int));
