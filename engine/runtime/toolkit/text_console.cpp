#include "engine/runtime/toolkit/text_console.h"

#include <algorithm>

#include "engine/render/bitmap_font.h"
#include "engine/render/builtin_textures.h"
#include "engine/render/render_device.h"
#include "platform/basics/convert.h"

namespace {

constexpr int mostColumns = 512;

CellColour PackCellColour(const Vec4& colour) {
    const auto byte = [](float part) {
        return static_cast<CellColour>(TruncateToRange(part * 255, 0, 255));
    };
    return byte(colour.x) | byte(colour.y) << 8 | byte(colour.z) << 16 | byte(colour.w) << 24;
}

ConsoleCell NewCell(const ScriptConsole& console, char character = 0) {
    constexpr CellColour withoutAlpha = 0xFFFFFF;
    return {character, PackCellColour(console.textColour) & withoutAlpha,
            PackCellColour(console.backgroundColour)};
}

int LastOffset(const ScriptConsole& console) {
    return consoleCellCount / console.columns - 1;
}

// -1: outside the buffer.
int64_t PlaceInBuffer(const ScriptConsole& console, int x, int64_t y) {
    const int64_t place = y * console.columns + x;
    return x >= 0 && x < console.columns && y >= 0 && place < consoleCellCount ? place : -1;
}

int64_t ShownPlace(const ScriptConsole& console, int x, int row) {
    return PlaceInBuffer(console, x, int64_t{row} + std::max(console.scrollOffset, 0));
}

void WriteCell(ScriptConsole& console, int x, int row, const ConsoleCell& cell) {
    if (const int64_t place = ShownPlace(console, x, row); place >= 0) {
        console.cells[place] = cell;
    }
}

void ScrollConsoleUp(ScriptConsole& console) {
    const int rowsOfBuffer = consoleCellCount / console.columns;
    if (console.scrollOffset >= 0 && console.scrollOffset + console.rows < rowsOfBuffer) {
        console.scrollOffset++;
        return;
    }
    // At its end the buffer loses its oldest row.
    const int64_t rows = console.scrollOffset >= 0 ? rowsOfBuffer : console.rows;
    const auto end = console.cells.begin() + rows * console.columns;
    std::fill(std::move(console.cells.begin() + console.columns, end, console.cells.begin()), end,
              NewCell(console));
}

Vec4 ColourOfCell(CellColour colour) {
    const auto part = [colour](int shift) {
        return static_cast<float>(colour >> shift & 255) / 255;
    };
    return {part(0), part(8), part(16), part(24)};
}

} // namespace

void InitConsole(ScriptConsole& console, int columns, int rows) {
    console.columns = std::clamp(columns, 1, mostColumns);
    console.rows = std::clamp(rows, 1, mostColumns);
    std::ranges::fill(console.cells, ConsoleCell());
    console.cursorX = console.cursorY = 0;
    console.textColour = {1, 1, 1, 1};
    console.backgroundColour = {0, 0, 0, 0};
    console.windowLeft = console.windowTop = 0;
    console.windowRight = console.columns;
    console.windowBottom = console.rows;
    console.scrollOffset = -1;
}

void ClearConsole(ScriptConsole& console) {
    std::ranges::fill(console.cells, NewCell(console));
    console.cursorX = console.cursorY = 0;
    console.scrollOffset = std::min(console.scrollOffset, 0);
}

void PrintOnConsole(ScriptConsole& console, std::string_view text) {
    for (const char character : text) {
        if (console.cursorX >= 0 && console.cursorY >= 0) {
            WriteCell(console, console.cursorX, console.cursorY, NewCell(console, character));
        }
        if (console.cursorX < console.columns - 1) {
            console.cursorX++;
            continue;
        }
        console.cursorX = 0;
        if (console.cursorY < console.rows - 1) {
            console.cursorY++;
        } else {
            console.cursorY = console.rows - 1;
            ScrollConsoleUp(console);
        }
    }
}

const ConsoleCell* ConsoleCellAt(const ScriptConsole& console, int x, int y) {
    const int64_t place = PlaceInBuffer(console, x, y);
    return place >= 0 ? &console.cells[place] : nullptr;
}

const ConsoleCell* ShownCellAt(const ScriptConsole& console, int x, int row) {
    const int64_t place = ShownPlace(console, x, row);
    return place >= 0 ? &console.cells[place] : nullptr;
}

std::string ConsoleRowText(const ScriptConsole& console, int row) {
    std::string text;
    for (int x = 0; x < console.columns; x++) {
        const ConsoleCell* cell = ShownCellAt(console, x, row);
        text += cell != nullptr ? cell->character : '\0';
    }
    return text;
}

void ScrollConsole(ScriptConsole& console, int dx, int dy) {
    if (dy != 0 && console.scrollOffset >= 0) {
        MoveConsoleView(console, -dy);
        return;
    }
    const int left = std::clamp(console.windowLeft, 0, console.columns);
    const int right = std::clamp(console.windowRight, left, console.columns);
    const int top = std::clamp(console.windowTop, 0, console.rows);
    const int bottom = std::clamp(console.windowBottom, top, console.rows);
    const ConsoleCell empty = NewCell(console);
    // Against the movement, so that no cell is read after it was written.
    for (int j = 0; j < bottom - top; j++) {
        const int row = dy > 0 ? bottom - 1 - j : top + j;
        for (int i = 0; i < right - left; i++) {
            const int x = dx > 0 ? right - 1 - i : left + i;
            const int fromX = x - dx, fromRow = row - dy;
            const bool isInside =
                fromX >= left && fromX < right && fromRow >= top && fromRow < bottom;
            const ConsoleCell* from = isInside ? ShownCellAt(console, fromX, fromRow) : nullptr;
            WriteCell(console, x, row, from != nullptr ? *from : empty);
        }
    }
}

void MoveConsoleView(ScriptConsole& console, int rows) {
    console.scrollOffset = std::clamp(console.scrollOffset + rows, 0, LastOffset(console));
}

void DrawConsoleBackground(RenderDevice& device, const ScriptConsole& console,
                           const ConsoleLook& look) {
    const float w = look.width / static_cast<float>(console.columns);
    const float h = look.height / static_cast<float>(console.rows);
    SetCurrentTexture(device, whiteTexture);
    for (int row = 0; row < console.rows; row++) {
        const ConsoleCell* cells = ConsoleCellAt(console, 0, row);
        // Neighbours of one colour are one quad.
        for (int x = 0, end = 0; x < console.columns; x = end) {
            const CellColour colour = cells[x].backgroundColour;
            while (end < console.columns && cells[end].backgroundColour == colour) {
                end++;
            }
            if (colour >> 24 != 0) {
                const Vec4 c = ColourOfCell(colour);
                DrawQuad2DAlpha(device, look.x + static_cast<float>(x) * w,
                                look.y + static_cast<float>(row) * h,
                                static_cast<float>(end - x) * w, h, 0, 0, 1, 1, c.x, c.y, c.z, c.w);
            }
        }
    }
}

void DrawConsoleText(const ScriptConsole& console, const ConsoleLook& look) {
    const float w = look.width / static_cast<float>(console.columns);
    const float h = look.height / static_cast<float>(console.rows);
    for (int row = 0; row < console.rows; row++) {
        for (int x = 0; x < console.columns; x++) {
            const ConsoleCell* cell =
                look.follows ? ShownCellAt(console, x, row) : ConsoleCellAt(console, x, row);
            constexpr std::string_view unseen("\0 \t\n\r", 5);
            if (cell == nullptr || unseen.find(cell->character) != unseen.npos) {
                continue;
            }
            const Vec4 c = ColourOfCell(cell->textColour);
            DrawFontTextCentered(*look.font, look.x + (static_cast<float>(x) + 0.5f) * w,
                                 look.y + static_cast<float>(row) * h,
                                 std::string_view(&cell->character, 1), look.textScale, c.x, c.y,
                                 c.z);
        }
    }
}

void DrawConsoleCursor(RenderDevice& device, const ScriptConsole& console,
                       const ConsoleLook& look) {
    const float w = look.width / static_cast<float>(console.columns);
    const float h = look.height / static_cast<float>(console.rows);
    SetCurrentTexture(device, whiteTexture);
    DrawQuad2DAlpha(device, look.x + static_cast<float>(console.cursorX) * w,
                    look.y + static_cast<float>(console.cursorY) * h, w, h, 0, 0, 1, 1, 1, 1, 1,
                    0.5f);
}
