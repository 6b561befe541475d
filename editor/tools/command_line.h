#pragma once

// The strip at the foot of the view into which lines of the operation language are typed.

#include <array>
#include <string>

struct EditorProgram;
struct KeyEvent;

// The program's share. The lines that ran are in TypedLines.
struct CommandLine {
    std::string commandLineText;
    size_t commandLineCursor = 0;          // bytes
    bool isTextMarked = false;             // typing takes its place
    float commandLineAlpha = 0;            // 0 hidden to 1 shown; follows modes.commandLineOpen
    std::array<float, 8> historyFade = {}; // of the rows above the strip, from the lowest
    double lastKeySeconds = 0;
};

void ToggleCommandLine(EditorProgram& program);
// For every key event, before the shortcuts. True: the line has taken it.
bool HandleCommandLineKey(EditorProgram& program, const KeyEvent& event);
// In every frame, with the other flat drawing.
void DrawCommandLine(EditorProgram& program);
