#pragma once

// A text with its cursor, selection, view and search, as the editors of scripts and effects share
// them. Whoever draws it fills visibleLines, and maps its keys and clicks to the operations below.

#include <array>
#include <deque>
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "engine/text/text_document.h"

// What the editors do differently.
struct TextEditorRules {
    bool isReadOnly = false;
    bool searchMindsCase = false;
    bool searchTakesLetters = false; // from the cursor, and no digits or '_'
    int shortestFoundWord = 1;       // that Ctrl+F takes from there; 0: also none
    bool searchCounts = true;        // and shows how often it finds its text
    // With Ctrl the arrows move by lines and to their ends, and the page keys through the places
    // where the cursor has been.
    bool ctrlNavigates = true;
};

struct TextPosition {
    int cursor = 0, topLine = 0;
};

enum class TextStep { Typing, Backspace, Delete };

// The edit that the next one may go on with, as one step of undo.
struct LastTextStep {
    TextStep kind = TextStep::Typing;
    int cursor = -1, revision = -1; // as it left them
};

struct TextEditor {
    TextDocument document;
    TextEditorRules rules;
    LastTextStep lastStep;

    int cursor = 0;
    int selectionStart = -1, selectionEnd = -1; // not in order; -1: nothing is selected
    bool isExtending = false; // the selection follows the cursor while Shift is held
    bool insertMode = true;   // false: typing writes over what is there

    int topLine = 0;
    int visibleLines = 1;
    int extraRows = 0; // that the view shows between the lines
    int spareRows = 0; // that may stay free below the text, for such rows

    bool findActive = false; // keys edit the searched text
    std::string findText;
    bool isFindTextMarked = false; // typing takes its place
    int findCursor = 0;
    int findMatchCount = 0;

    std::deque<TextPosition> positionHistory; // the newest first
    int positionHistoryIndex = 0;             // 0: at the present

    std::string copyBuffer; // the last copied or cut text
};

// What the user's clipboard holds, and how to change it.
struct TextClipboard {
    std::function<std::string()> read = [] { return std::string(); };
    std::function<void(std::string_view)> write = [](std::string_view) {};
};

// The text, the cursor and the view start anew, and so does undo.
void SetEditorText(TextEditor& editor, std::string_view text);

int CursorLine(const TextEditor& editor);
int CursorColumn(const TextEditor& editor);
// Stays in the text, and scrolls so that the line is seen.
void MoveCursor(TextEditor& editor, int position);
// The same for a jump, which takes the selection away.
void MoveCursorTo(TextEditor& editor, int line, int column);
// After the view or the text has changed. Both ends of the text stay within the view.
void KeepViewInText(TextEditor& editor);

struct TextRange {
    int start = 0, end = 0;
};
std::optional<TextRange> GetSelectionRange(const TextEditor& editor);
std::string_view SelectedText(const TextEditor& editor);
void SelectText(TextEditor& editor, int start, int end);
// Also the whole name of an effect's file, between its quotes.
void SelectWordAt(TextEditor& editor, int position);
void ClearSelection(TextEditor& editor);

// ---- Editing. While the search is open, it gets the characters.

void PushUndoSnapshot(TextEditor& editor);
void UndoEdit(TextEditor& editor);
// The cursor stands where the user has just typed or deleted a character.
bool IsTypingEnd(const TextEditor& editor);
// In the place of the selection. A step of undo begins with a blank, and where something else was
// done before.
void TypeCharacter(TextEditor& editor, char character);
void TypeLineEnd(TextEditor& editor);
// The selection, or else the character before the cursor or at it. A row of them is one step.
void DeleteAtCursor(TextEditor& editor, bool isBackward);
// In the place of the selection; one step of undo.
void InsertTextAtCursor(TextEditor& editor, std::string_view text);
// A tab at the start of each selected line, or one taken away. Without a selection, a tab.
void IndentSelection(TextEditor& editor, bool isBackward);
// Puts the name in the place of the word at the cursor.
void CompleteWord(TextEditor& editor, std::string_view name);

// Without a selection the last copied text goes to the clipboard again.
void CopySelection(TextEditor& editor, const TextClipboard& clipboard);
void CutSelection(TextEditor& editor, const TextClipboard& clipboard);
void PasteClipboard(TextEditor& editor, const TextClipboard& clipboard);
// Keeps tabs, line ends and all that can be typed.
std::string CleanPastedText(std::string_view text);

// ---- Search and places

// With the word at the cursor, or else with the last one, marked; closes it when it is open.
void ToggleFind(TextEditor& editor);
// Selects the match at the cursor or the next one, from the text's end on from its start. Call it
// whenever the searched text or the cursor has changed.
void ShowMatch(TextEditor& editor);
void ShowNextMatch(TextEditor& editor);
void SearchAgain(TextEditor& editor); // in a text that has changed, while the search is open

void PushPosition(TextEditor& editor);
void NavigatePositionHistory(TextEditor& editor, bool isBack);

// Where a script defines the function; -1: nowhere. The nearest one behind the cursor comes first.
int FindDefinition(const TextEditor& editor, std::string_view name);
void GoToDefinition(TextEditor& editor, std::string_view name);

// ---- Keys

enum class TextKey {
    Character,
    Return,
    Backspace,
    Delete,
    Tab,
    Insert,
    Escape,
    Left,
    Right,
    Up,
    Down,
    Home,
    End,
    PageUp,
    PageDown,
};

struct TextKeyPress {
    TextKey key = TextKey::Character;
    char character = 0; // with Ctrl, its letter in lower case
    bool shift = false, ctrl = false;
};

// False: the key means nothing here.
bool PressTextKey(TextEditor& editor, const TextKeyPress& press, const TextClipboard& clipboard);
