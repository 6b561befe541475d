#include "editor/code/panes/text_pane.h"

#include <algorithm>
#include <cmath>

#include "editor/state/editor_input.h"
#include "engine/render/render_device.h"
#include "engine/render/render_states.h"
#include "platform/basics/text_rows.h"
#include "platform/basics/utf8.h"

namespace {

constexpr int letterPoints = 13;
constexpr float rowOfLetters = 1.45f; // height of a row in heights of its letters
constexpr float barPoints = 12;
constexpr int tabColumns = 3;
constexpr int wheelLines = 5;
constexpr double blinkSeconds = 1, blinkingSeconds = 8;
constexpr float spareColumns = 16; // behind the widest line

constexpr RgbColour white = {255, 255, 255}, black = {0, 0, 0};
constexpr RgbColour selectionColour = {255, 0, 255}, numberColour = {0, 255, 0};
constexpr RgbColour errorColour = {255, 0, 0}, flashColour = {77, 77, 77};
constexpr RgbColour findText = {0, 255, 255}, findBox = {0, 102, 128}, findLabel = {26, 128, 153};

RgbColour ColourOf(const TextColour& colour) {
    const auto level = [](float part) { return static_cast<int>(std::lround(255 * part)); };
    return {level(colour.r), level(colour.g), level(colour.b)};
}

int NextColumn(int column, char character) {
    return character == '\t' ? (column / tabColumns + 1) * tabColumns : column + 1;
}

// Where the character of this index stands on its line, in cells.
int CellOf(std::string_view line, int index) {
    int cell = 0;
    for (int i = 0; i < index; i++) {
        cell = NextColumn(cell, line[i]);
    }
    return cell;
}

float WidestLine(const TextEditor& editor) {
    int widest = 0; // in cells
    for (int line = 0; line < LineCount(editor.document); line++) {
        const int length = LineLength(editor.document, line);
        if (length * tabColumns > widest) {
            widest = std::max(widest, CellOf(LineText(editor.document, line), length));
        }
    }
    return static_cast<float>(widest) + spareColumns;
}

// A track with the part of a whole that is seen.
struct ScrollBar {
    PixelBox track;
    float length = 0;          // of the track
    float first = 0, seen = 0; // in parts of the whole
};

ScrollBar VerticalBar(const TextPane& pane, const TextEditor& editor) {
    const PixelBox track = {pane.box.x + pane.box.width - pane.barWidth, pane.box.y, pane.barWidth,
                            pane.box.height - pane.barWidth};
    const auto count = static_cast<float>(LineCount(editor.document));
    const float seen = static_cast<float>(editor.visibleLines) / count;
    // Rows between the lines can move the last lines further up.
    const float first = std::min(static_cast<float>(editor.topLine) / count, 1 - seen);
    return {track, track.height, std::max(first, 0.0f), seen};
}

ScrollBar HorizontalBar(const TextPane& pane, const TextEditor& editor) {
    const PixelBox track = {pane.textBox.x, pane.box.y + pane.box.height - pane.barWidth,
                            pane.textBox.width, pane.barWidth};
    const float whole = WidestLine(editor) * pane.cellWidth;
    return {track, track.width, pane.scrollX / whole, pane.textBox.width / whole};
}

void DrawBar(Canvas& canvas, const ScrollBar& bar, float alpha) {
    FillBox(canvas, bar.track, white, 0, 0.2f * alpha);
    if (bar.seen >= 1) {
        return;
    }
    PixelBox thumb = bar.track;
    const bool isVertical = thumb.height > thumb.width;
    (isVertical ? thumb.y : thumb.x) += bar.first * bar.length;
    (isVertical ? thumb.height : thumb.width) = std::max(bar.seen * bar.length, bar.length / 40);
    FillBox(canvas, thumb, AccentColour(), 3, 0.7f * alpha);
}

void ScrollTo(TextPane& pane, TextEditor& editor, float x, float y) {
    if (pane.drag == PaneDrag::VerticalBar) {
        const ScrollBar bar = VerticalBar(pane, editor);
        const float part = (y - bar.track.y - pane.grabbedAt) / bar.length;
        editor.topLine = static_cast<int>(part * static_cast<float>(LineCount(editor.document)));
        KeepViewInText(editor);
    } else if (pane.drag == PaneDrag::HorizontalBar) {
        const ScrollBar bar = HorizontalBar(pane, editor);
        const float whole = WidestLine(editor) * pane.cellWidth;
        const float place = (x - bar.track.x - pane.grabbedAt) / bar.length * whole;
        pane.scrollX = std::clamp(place, 0.0f, std::max(whole - pane.textBox.width, 0.0f));
    }
}

// A press beside the thumb brings its start there.
bool GrabBar(TextPane& pane, const TextEditor& editor, float x, float y) {
    const ScrollBar vertical = VerticalBar(pane, editor);
    const ScrollBar horizontal = HorizontalBar(pane, editor);
    const auto grab = [&](const ScrollBar& bar, float place, PaneDrag drag) {
        const float offset = place - bar.first * bar.length;
        pane.grabbedAt = offset >= 0 && offset < bar.seen * bar.length ? offset : 0;
        pane.drag = drag;
        return true;
    };
    if (Contains(vertical.track, x, y)) {
        return grab(vertical, y - vertical.track.y, PaneDrag::VerticalBar);
    }
    return Contains(horizontal.track, x, y) &&
           grab(horizontal, x - horizontal.track.x, PaneDrag::HorizontalBar);
}

const TextPaneRow* RowAt(const TextPane& pane, float y) {
    const auto index = static_cast<int>(std::floor((y - pane.textBox.y) / pane.rowHeight));
    return index >= 0 && index < std::ssize(pane.rows) ? &pane.rows[index] : nullptr;
}

struct RowPainter {
    const TextPane& pane;
    Canvas& canvas;
    const TextEditor& editor;
    float alpha;
    std::vector<TextColour> colours = {};

    PixelBox CellBox(int cell, float y) const {
        const float x = pane.textBox.x - pane.scrollX + static_cast<float>(cell) * pane.cellWidth;
        return {x, y, pane.cellWidth, pane.rowHeight};
    }

    // Glyphs are a little wider than their cells.
    void DrawCharacter(int cell, float y, char character, RgbColour colour, bool isSlanted) const {
        PixelBox box = CellBox(cell, y);
        if (character == ' ' || character == '\t' || box.x + box.width < pane.textBox.x ||
            box.x > pane.textBox.x + pane.textBox.width) {
            return;
        }
        box = Inset(box, -pane.cellWidth, 0);
        TextStyle style = pane.style;
        style.face = isSlanted ? Typeface::CodeSlanted : Typeface::Code;
        const std::string text = Utf8FromWindows1252({&character, 1});
        DrawLabel(canvas, box, text, style, colour, TextAlign::Centre, alpha);
    }

    void DrawGutter(int line, float y) const {
        const PixelBox gutter = {pane.box.x, y, pane.gutterWidth, pane.rowHeight};
        if (pane.content.hasError && pane.content.hasError(line)) {
            FillBox(canvas, gutter, errorColour, 0, 0.6f * alpha);
        }
        DrawLabel(canvas, Inset(gutter, pane.cellWidth / 2, 0),
                  std::to_string(line + pane.content.firstNumber), pane.style, numberColour,
                  TextAlign::Right, alpha);
    }

    void DrawLine(int line, float y, bool isCursorShown) {
        const std::string_view text = LineText(editor.document, line);
        const int start = LineStart(editor.document, line);
        const PixelBox row = {pane.textBox.x, y, pane.textBox.width, pane.rowHeight};
        if (pane.content.bandBehind) {
            const PaneBand band = pane.content.bandBehind(line);
            FillBox(canvas, row, band.colour, 0, band.alpha * alpha);
            DrawLabel(canvas, Inset(row, pane.cellWidth, 0), band.mark, pane.style, band.markColour,
                      TextAlign::Right, alpha);
        }
        colours.assign(text.size(), {});
        if (pane.content.colourLine) {
            pane.content.colourLine(line, colours);
        }

        size_t titleStart = text.npos;
        if (pane.content.titleStart && pane.content.titleStart(line) >= 0) {
            titleStart = pane.content.titleStart(line);
            DrawLabel(canvas, Inset(row, 2 * pane.cellWidth, 0),
                      Utf8FromWindows1252(text.substr(titleStart)), pane.style, white,
                      TextAlign::Right, alpha);
        }

        const auto selection = GetSelectionRange(editor);
        int cell = 0;
        for (size_t i = 0; i <= text.size(); i++) {
            const int place = start + static_cast<int>(i);
            const char character = i < text.size() ? text[i] : ' ';
            const int next = NextColumn(cell, character);
            if (selection && place >= selection->start && place < selection->end) {
                PixelBox mark = CellBox(cell, y);
                mark.width *= i < text.size() ? static_cast<float>(next - cell) : 0.3f;
                FillBox(canvas, mark, selectionColour, 0, 0.5f * alpha);
            }
            if (place == editor.cursor && isCursorShown) {
                DrawCursor(cell, y);
            }
            if (i < std::min(titleStart, text.size())) {
                DrawCharacter(cell, y, character, ColourOf(colours[i]), colours[i].isSlanted);
            }
            cell = i < text.size() ? next : cell;
        }
        if (line == CursorLine(editor)) {
            for (const char character : pane.content.completion) {
                DrawCharacter(cell++, y, character, pane.content.completionColour, false);
            }
        }
    }

    void DrawCursor(int cell, float y) const {
        PixelBox bar = CellBox(cell, y);
        bar.width = editor.insertMode ? std::max(pane.cellWidth / 6, 1.0f) : bar.width;
        FillBox(canvas, bar, white, 0, (editor.insertMode ? 1 : 0.5f) * alpha);
    }

    void DrawNote(const PaneNote& note, float y) const {
        const PixelBox row = {pane.textBox.x, y, pane.textBox.width, pane.rowHeight};
        FillBox(canvas, row, note.band, 0, note.bandAlpha * alpha);
        DrawLabel(canvas, Inset(row, pane.cellWidth, 0), note.text, pane.style, note.colour,
                  note.isAtRight ? TextAlign::Right : TextAlign::Left, alpha);
    }
};

// Long ones go on in further rows.
std::vector<PaneNote> NotesBelow(const TextPane& pane, int line) {
    constexpr int margins = 2, fewestColumns = 10;
    const auto columns = static_cast<size_t>(
        std::max(static_cast<int>(pane.textBox.width / pane.cellWidth) - margins, fewestColumns));
    std::vector<PaneNote> notes, rows;
    if (pane.content.notesBelow) {
        pane.content.notesBelow(line, notes);
    }
    for (PaneNote& note : notes) {
        const std::string text = ToUtf8(note.text);
        for (const std::string_view row : BreakIntoRows(text, columns)) {
            note.text = row;
            rows.push_back(note);
        }
    }
    return rows;
}

// Notes above the cursor's line push it down.
void ShowCursorRow(const TextPane& pane, TextEditor& editor) {
    const int cursorLine = CursorLine(editor);
    if (cursorLine < editor.topLine || !pane.content.notesBelow) {
        return;
    }
    int rows = 1;
    for (int line = cursorLine - 1; line >= editor.topLine; line--) {
        rows += 1 + static_cast<int>(NotesBelow(pane, line).size());
        if (rows > editor.visibleLines) {
            editor.topLine = line + 1;
        }
    }
}

// What is said about the line that is being typed is seen, too, also at the text's end.
void ShowNotesBelowCursor(const TextPane& pane, TextEditor& editor) {
    const std::vector<PaneNote> notes = NotesBelow(pane, CursorLine(editor));
    const int rows =
        std::min({static_cast<int>(notes.size()), editor.spareRows, editor.visibleLines - 1});
    const int lastRow = editor.topLine + editor.visibleLines - 1;
    editor.topLine += std::max(CursorLine(editor) + rows - lastRow, 0);
}

// A text that has come in the place of another begins at its left edge, and the cursor stays in
// view wherever it has gone.
void FollowCursor(TextPane& pane, TextEditor& editor) {
    const bool isSameText = pane.shownEditor == &editor &&
                            LineEditsSince(editor.document, pane.shownRevision).has_value();
    if (!isSameText) {
        pane.scrollX = 0;
    }
    if (!isSameText || pane.shownCursor != editor.cursor) {
        ShowCursorColumn(pane, editor);
        ShowCursorRow(pane, editor);
    }
    if (isSameText && pane.shownRevision != editor.document.revision) {
        ShowNotesBelowCursor(pane, editor);
    }
    pane.shownEditor = &editor;
    pane.shownRevision = editor.document.revision;
    pane.shownCursor = editor.cursor;
}

} // namespace

float RowHeightOfText(float zoom, float pixelsPerPoint) {
    return std::round(letterPoints * zoom * pixelsPerPoint * rowOfLetters);
}

float BarWidthOfText(float pixelsPerPoint) {
    return std::round(barPoints * pixelsPerPoint);
}

void LayoutTextPane(TextPane& pane, Canvas& canvas, TextEditor& editor, const PixelBox& box,
                    float zoom, float pixelsPerPoint) {
    const float letters = letterPoints * zoom * pixelsPerPoint;
    pane.box = box;
    pane.style = {static_cast<int>(std::lround(letters)), Typeface::Code};
    pane.rowHeight = RowHeightOfText(zoom, pixelsPerPoint);
    pane.cellWidth = std::max(std::round(TextWidth(canvas, "0", pane.style)), 1.0f);
    pane.barWidth = BarWidthOfText(pixelsPerPoint);
    constexpr float gutterColumns = 6;
    pane.gutterWidth = editor.rules.isReadOnly ? 0 : gutterColumns * pane.cellWidth;
    const float margin = pane.cellWidth / 2;
    pane.textBox = {box.x + pane.gutterWidth + margin, box.y,
                    box.width - pane.gutterWidth - pane.barWidth - margin,
                    box.height - pane.barWidth};
    editor.visibleLines = std::max(static_cast<int>(pane.textBox.height / pane.rowHeight), 1);
    constexpr int spareRows = 5;
    editor.spareRows = pane.content.notesBelow ? spareRows : 0;
    KeepViewInText(editor);
    FollowCursor(pane, editor);

    pane.rows.clear();
    editor.extraRows = 0;
    for (int line = editor.topLine; std::ssize(pane.rows) <= editor.visibleLines; line++) {
        if (line >= LineCount(editor.document)) {
            break;
        }
        pane.rows.push_back({line});
        for (PaneNote& note : NotesBelow(pane, line)) {
            if (std::ssize(pane.rows) < editor.visibleLines) {
                pane.rows.push_back({-1, std::move(note)});
                editor.extraRows++;
            }
        }
    }
}

const TextPaneRow* RowUnderPointer(const TextPane& pane, const EditorInput& input) {
    const auto x = static_cast<float>(input.mouseX), y = static_cast<float>(input.mouseY);
    return Contains(pane.textBox, x, y) ? RowAt(pane, y) : nullptr;
}

float TopOfLine(const TextPane& pane, int line) {
    int row = 0, shownLine = line; // the nearest line before it that is seen, or else the first one
    for (int i = 0; i < std::ssize(pane.rows); i++) {
        if (pane.rows[i].line >= 0 && (pane.rows[i].line <= line || i == 0)) {
            row = i;
            shownLine = pane.rows[i].line;
        }
    }
    return pane.textBox.y + static_cast<float>(row + line - shownLine) * pane.rowHeight;
}

bool ZoomText(float& zoom, const TextPane& pane, EditorInput& input, bool ctrl) {
    if (input.wheelStep == 0 || !ctrl ||
        !Contains(pane.box, static_cast<float>(input.mouseX), static_cast<float>(input.mouseY))) {
        return false;
    }
    constexpr float larger = 1.05f, smaller = 0.95f;
    const float notches = std::exchange(input.wheelStep, 0.0f);
    zoom =
        std::clamp(zoom * std::pow(notches > 0 ? larger : smaller, std::abs(notches)), 1.0f, 2.0f);
    return true;
}

std::optional<int> PositionAt(const TextPane& pane, const TextEditor& editor, float x, float y,
                              PaneTarget target) {
    const TextPaneRow* row = RowAt(pane, y);
    if (row == nullptr || row->line < 0 || row->line >= LineCount(editor.document)) {
        return std::nullopt;
    }
    const std::string_view line = LineText(editor.document, row->line);
    const float place = (x - pane.textBox.x + pane.scrollX) / pane.cellWidth;
    int cell = 0, index = 0;
    for (; index < std::ssize(line); index++) {
        const int next = NextColumn(cell, line[index]);
        const float middle = static_cast<float>(cell + next) / 2;
        if (place < (target == PaneTarget::Gap ? middle : static_cast<float>(next))) {
            break;
        }
        cell = next;
    }
    return LineStart(editor.document, row->line) + index;
}

int UseMouseInTextPane(TextPane& pane, TextEditor& editor, EditorInput& input) {
    const auto x = static_cast<float>(input.mouseX), y = static_cast<float>(input.mouseY);
    int clickedNote = -1;
    const bool isOver = Contains(pane.box, x, y);
    if (isOver && input.wheelStep != 0) {
        editor.topLine += TakeWheelSteps(input, wheelLines);
        KeepViewInText(editor);
    }

    // Keys may have moved the cursor since the press.
    const bool hasMoved = input.mouseX != pane.dragX || input.mouseY != pane.dragY;
    pane.dragX = input.mouseX;
    pane.dragY = input.mouseY;
    const std::optional<int> place = PositionAt(pane, editor, x, y);
    if (isOver && input.pressed[leftButton]) {
        input.pressed[leftButton] = false;
        const TextPaneRow* row = RowAt(pane, y);
        const int pressedBefore = std::exchange(pane.pressedCharacter, -1);
        if (GrabBar(pane, editor, x, y)) {
            clickedNote = -1;
        } else if (input.doubleClicked) {
            // The first press may have brought notes, which move the rows.
            SelectWordAt(editor, pressedBefore);
        } else if (row != nullptr && row->line < 0) {
            clickedNote = row->note.id;
        } else if (place && !editor.rules.isReadOnly) {
            pane.drag = PaneDrag::Text;
            pane.lastKeySeconds = input.seconds;
            SelectText(editor, *place, *place);
            pane.pressedCharacter =
                PositionAt(pane, editor, x, y, PaneTarget::Character).value_or(-1);
        }
    } else if (pane.drag == PaneDrag::Text && place && hasMoved && !input.doubleClicked) {
        editor.selectionEnd = *place;
    }
    ScrollTo(pane, editor, x, y);
    if (!input.mouseButtons[leftButton]) {
        // A click moves the cursor, and a drag only selects.
        // A key may have ended the selection meanwhile.
        if (pane.drag == PaneDrag::Text && !GetSelectionRange(editor) && editor.selectionEnd >= 0) {
            editor.cursor = pane.shownCursor = editor.selectionEnd; // it is seen there
            ClearSelection(editor);
        }
        pane.drag = PaneDrag::None;
    }
    input.panelMouseCapture = input.panelMouseCapture || isOver || pane.drag != PaneDrag::None;
    return clickedNote;
}

void ShowCursorColumn(TextPane& pane, const TextEditor& editor) {
    const std::string_view line = LineText(editor.document, CursorLine(editor));
    const float place = static_cast<float>(CellOf(line, CursorColumn(editor))) * pane.cellWidth;
    const float room = pane.textBox.width - 2 * pane.cellWidth;
    if (place < pane.scrollX) {
        pane.scrollX = std::max(place - pane.cellWidth, 0.0f);
    } else if (place > pane.scrollX + room) {
        constexpr float spare = 0.3f; // of the width, so that it doesn't move with each letter
        pane.scrollX = place - room + spare * room;
    }
}

bool IsCursorBlinking(const TextPane& pane, double seconds) {
    return seconds - pane.lastKeySeconds < blinkingSeconds;
}

void DrawTextPane(const TextPane& pane, Canvas& canvas, const TextEditor& editor, double seconds,
                  float alpha) {
    FillBox(canvas, pane.box, black, 0, 0.75f * alpha);
    FillBox(canvas, {pane.box.x, pane.box.y, pane.gutterWidth, pane.box.height}, white, 0,
            0.12f * alpha);

    const double age = seconds - pane.lastKeySeconds;
    const bool isCursorShown =
        !editor.rules.isReadOnly &&
        (!IsCursorBlinking(pane, seconds) || std::fmod(age, blinkSeconds) < blinkSeconds / 2);
    RowPainter painter = {pane, canvas, editor, alpha};
    float y = pane.textBox.y;
    if (!editor.rules.isReadOnly) {
        for (const TextPaneRow& row : pane.rows) {
            if (row.line >= 0) {
                painter.DrawGutter(row.line, y);
            }
            y += pane.rowHeight;
        }
    }
    RenderDevice& device = *canvas.device;
    Flush2DBatch(device);
    {
        const PixelBox& box = pane.textBox;
        const GpuRect inside = {static_cast<int>(box.x), static_cast<int>(box.y),
                                static_cast<int>(box.width), static_cast<int>(box.height)};
        const ScopedValue clip(device.activeScissor, inside);
        y = box.y;
        for (const TextPaneRow& row : pane.rows) {
            if (row.line >= 0) {
                painter.DrawLine(row.line, y, isCursorShown && !editor.findActive);
            } else {
                painter.DrawNote(row.note, y);
            }
            y += pane.rowHeight;
        }
        Flush2DBatch(device);
    }
    DrawBar(canvas, VerticalBar(pane, editor), alpha);
    DrawBar(canvas, HorizontalBar(pane, editor), alpha);
}

void DrawFindBar(const TextPane& pane, Canvas& canvas, const TextEditor& editor,
                 std::string_view completion, float alpha) {
    constexpr float part = 0.6f; // of the text's width
    const float width = pane.textBox.width * part;
    const PixelBox bar = {pane.textBox.x + pane.textBox.width - width, pane.box.y, width,
                          pane.rowHeight + 4};
    const PixelBox label = {bar.x - 6 * pane.cellWidth, bar.y, 6 * pane.cellWidth, bar.height};
    FillBox(canvas, bar, findBox, 0, 0.9f * alpha);
    if (editor.rules.searchCounts) {
        FillBox(canvas, label, findLabel, 0, alpha);
        DrawLabel(canvas, label, "FIND>", pane.style, findText, TextAlign::Centre, alpha);
    }

    RowPainter painter = {pane, canvas, editor, alpha};
    PixelBox text = Inset(bar, pane.cellWidth / 2, 0);
    if (editor.rules.searchCounts && !editor.findText.empty()) {
        const std::string count = "x" + std::to_string(editor.findMatchCount);
        DrawLabel(canvas, text, count, pane.style, findText, TextAlign::Right, alpha);
        text.width -= TextWidth(canvas, count, pane.style) + pane.cellWidth;
    }
    const std::string whole = Utf8FromWindows1252(editor.findText);
    const size_t cursor =
        Utf8FromWindows1252(std::string_view(editor.findText).substr(0, editor.findCursor)).size();
    const size_t first = FirstSeenByte(whole, cursor, pane.style, text.width);
    const std::string_view shown = std::string_view(whole).substr(first);
    const float behind = std::min(TextWidth(canvas, shown, pane.style), text.width);
    if (editor.isFindTextMarked) {
        FillBox(canvas, {text.x, text.y, behind, text.height}, selectionColour, 0, 0.5f * alpha);
    }
    DrawLabel(canvas, text, shown, pane.style, findText, TextAlign::Left, alpha);
    FillBox(canvas,
            {text.x + TextWidth(canvas, shown.substr(0, cursor - first), pane.style), text.y + 2,
             std::max(pane.cellWidth / 6, 1.0f), text.height - 4},
            white, 0, alpha);
    DrawLabel(canvas, {text.x + behind, text.y, text.width - behind, text.height}, completion,
              pane.style, findText, TextAlign::Left, 0.4f * alpha);
}

void DrawPaneFlash(const TextPane& pane, Canvas& canvas, float strength) {
    SetRenderState(*canvas.device, renderBlend, blendAlphaAdd);
    FillBox(canvas, pane.box, flashColour, 0, strength);
    SetRenderState(*canvas.device, renderBlend, blendAlpha);
}
