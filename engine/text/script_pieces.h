#pragma once

// The scripts and pieces of scripts that ship with the program, in data/script-templates and
// data/script-pieces. A file of pieces looks like this:
//
//     ==== Foggy = FOGGY        its name in the menus, and that of the sections around its parts
//     ---- OPEN                 a part: what follows goes to the end of OPEN
//     	petalsInit(0, 100);
//     ---- declarations         before OPEN
//     int frame;
//
// The other parts are LOOP, CLOSE, functions (behind OPEN), cursor (at the cursor) and inline (the
// same without the last line's end).

#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "engine/text/script_templates.h"

struct ScriptPiece {
    std::string name;
    std::string sectionName; // empty: its parts become no sections
    ScriptTemplate parts;
};

std::vector<ScriptPiece> ParseScriptPieces(std::string_view text);

// Those of all files, in the program's folder. A name that no file has gives nothing.
std::vector<ScriptPiece> ReadScriptPieces(std::string_view programFolder);
std::optional<ScriptPiece> ReadScriptPiece(std::string_view programFolder, std::string_view name);

// The whole script of data/script-templates/NAME.txt.
std::optional<std::string> ReadScriptTemplate(std::string_view programFolder,
                                              std::string_view name);
