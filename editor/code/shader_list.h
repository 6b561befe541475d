#pragma once

// The effect files that the project's scripts load, as a column at the right edge of the editors of
// code. A click opens one.

#include <string>
#include <vector>

#include "editor/canvas/canvas.h"

struct EditorProgram;

struct ShaderListEntry {
    std::string name;
    std::string source; // the script that names it first
};

// The tab's share.
struct ShaderList {
    std::vector<ShaderListEntry> entries;
    int top = 0;
};

// Reads the scripts anew.
void FindScriptShaders(EditorProgram& program);

// The column takes what it needs at the box's right edge. It draws and serves the mouse; nothing is
// there when the scripts name no file.
void RunShaderList(EditorProgram& program, Canvas& canvas, const PixelBox& box, TextStyle style,
                   float alpha = 1);
float ShaderListWidth(Canvas& canvas, TextStyle style);
