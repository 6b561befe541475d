#pragma once

// Draws a text that is edited, with line numbers, colours and scroll bars, and moves its cursor and
// selection with the mouse. Editors of scripts and effects fill in what they show besides.
//
//     LayoutTextPane(pane, canvas, editor, box, zoom, pixelsPerPoint);
//     UseMouseInTextPane(pane, editor, input);
//     DrawTextPane(pane, canvas, editor, content);

#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "editor/canvas/canvas.h"
#include "engine/text/script_colouring.h"
#include "engine/text/text_editing.h"

struct EditorInput;

// A row that belongs to no line, such as an error below the line that it speaks of.
struct PaneNote {
    std::string text;
    RgbColour colour, band;
    float bandAlpha = 0.3f;
    bool isAtRight = true;
    int id = -1; // tells the pane's owner which one is clicked; -1: it can't be
};

struct PaneBand {
    RgbColour colour;
    float alpha = 0;
    std::string_view mark = {}; // a word at its right end
    RgbColour markColour = {};
};

// What the pane asks its owner while it lays out and draws. Those that aren't set add nothing.
struct TextPaneContent {
    std::function<void(int line, std::vector<TextColour>& colours)> colourLine; // each character
    std::function<void(int line, std::vector<PaneNote>& notes)> notesBelow;
    std::function<PaneBand(int line)> bandBehind;
    std::function<bool(int line)> hasError; // marks the number
    // From this character on the line is a title, in white at the right edge. -1: it is none.
    std::function<int(int line)> titleStart;
    int firstNumber = 1;    // of the lines, as the compiler counts them
    std::string completion; // faint text behind the line of the cursor
    RgbColour completionColour = {77, 77, 77};
};

struct TextPaneRow {
    int line = -1; // -1: a note
    PaneNote note;
};

enum class PaneDrag { None, Text, VerticalBar, HorizontalBar };

struct TextPane {
    TextPaneContent content;
    float scrollX = 0;
    double lastKeySeconds = 0; // the cursor blinks for a while after it
    bool isShiftHeld = false;  // in this frame
    PaneDrag drag = PaneDrag::None;
    float grabbedAt = 0; // of the thumb that is dragged
    int dragX = 0, dragY = 0;
    int pressedCharacter = -1; // by the last single press; -1: something else was

    // What was last laid out: see FollowCursor. The editor is only compared.
    const TextEditor* shownEditor = nullptr;
    int shownRevision = -1, shownCursor = -1;

    // Calculated by LayoutTextPane.
    PixelBox box, textBox;
    float rowHeight = 16, cellWidth = 8, gutterWidth = 0, barWidth = 0;
    TextStyle style;
    std::vector<TextPaneRow> rows; // that are seen
};

float RowHeightOfText(float zoom, float pixelsPerPoint);
float BarWidthOfText(float pixelsPerPoint);
// Keeps the editor's view within what the box can show.
void LayoutTextPane(TextPane& pane, Canvas& canvas, TextEditor& editor, const PixelBox& box,
                    float zoom, float pixelsPerPoint);

// With Ctrl the wheel over the pane changes the size of the letters. True: it has.
bool ZoomText(float& zoom, const TextPane& pane, EditorInput& input, bool ctrl);

// Takes the presses and the wheel over the pane. Gives the id of a clicked note, or -1.
int UseMouseInTextPane(TextPane& pane, TextEditor& editor, EditorInput& input);
// A line or a note; null: the pointer is beside the text.
const TextPaneRow* RowUnderPointer(const TextPane& pane, const EditorInput& input);
// The top of a line on the screen, or where it would be.
float TopOfLine(const TextPane& pane, int line);
enum class PaneTarget { Gap, Character }; // between characters, as for the cursor, or one of them
// What of the text is under a point; none beside it.
std::optional<int> PositionAt(const TextPane& pane, const TextEditor& editor, float x, float y,
                              PaneTarget target = PaneTarget::Gap);

// Also scrolls sideways to the cursor after keys.
void ShowCursorColumn(TextPane& pane, const TextEditor& editor);

// Within BeginCanvas. `seconds` is the clock of the frame.
void DrawTextPane(const TextPane& pane, Canvas& canvas, const TextEditor& editor, double seconds,
                  float alpha = 1);
// Until then the pane needs frames for its cursor.
bool IsCursorBlinking(const TextPane& pane, double seconds);

// The bar that edits the searched text, at the pane's top.
void DrawFindBar(const TextPane& pane, Canvas& canvas, const TextEditor& editor,
                 std::string_view completion, float alpha = 1);

// Adds light to the pane, since another text has come. `strength` falls from 1 to 0.
void DrawPaneFlash(const TextPane& pane, Canvas& canvas, float strength);
