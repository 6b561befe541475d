#pragma once

// A screen of characters that scripts write into, as old machines had it.

#include <array>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "engine/math/vectors.h"

struct BitmapFont;
struct RenderDevice;

constexpr int consoleCellCount = 512 * 512;

// Red in the lowest byte, then green, blue and alpha.
using CellColour = uint32_t;

struct ConsoleCell {
    char character = 0;
    CellColour textColour = 0, backgroundColour = 0;
};

struct ScriptConsole {
    int columns = 100, rows = 75;
    std::vector<ConsoleCell> cells = std::vector<ConsoleCell>(consoleCellCount);
    int cursorX = 0, cursorY = 0; // can lie outside
    Vec4 textColour = {0, 0, 0, 0}, backgroundColour = {0, 0, 0, 0};
    int windowLeft = 0, windowTop = 0, windowRight = 0, windowBottom = 0; // that scrolls
    int scrollOffset = -1; // the row of the buffer that is shown first; -1: the screen is all
    float blinkCounter = 0;
};

void InitConsole(ScriptConsole& console, int columns, int rows);
void ClearConsole(ScriptConsole& console);
void PrintOnConsole(ScriptConsole& console, std::string_view text);

// Of the buffer, or of the rows that are shown. Null: there is none.
const ConsoleCell* ConsoleCellAt(const ScriptConsole& console, int x, int y);
const ConsoleCell* ShownCellAt(const ScriptConsole& console, int x, int row);
// The characters of a shown row, with zeros where nothing was written.
std::string ConsoleRowText(const ScriptConsole& console, int row);

// Rows with console mode on, else the cells of the window.
void ScrollConsole(ScriptConsole& console, int dx, int dy);
// The rows that are shown, whatever the window. Turns console mode on.
void MoveConsoleView(ScriptConsole& console, int rows);

struct ConsoleLook {
    const BitmapFont* font = nullptr; // of the texts; the caller has chosen its textures
    float textScale = 1;
    float x = 0, y = 0, width = 0, height = 0;
    bool follows = true; // shows the rows from scrollOffset on
};
void DrawConsoleBackground(RenderDevice& device, const ScriptConsole& console,
                           const ConsoleLook& look);
void DrawConsoleText(const ScriptConsole& console, const ConsoleLook& look);
void DrawConsoleCursor(RenderDevice& device, const ScriptConsole& console, const ConsoleLook& look);
