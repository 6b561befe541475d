#pragma once

// A text that is edited in place: its lines, its changes, and the way back.
//
// Lines end with '\n' alone. A text has one line more than line ends, so the last one may be empty.
// Each byte is a character.

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

struct TextChange {
    int position = 0;
    std::string removed;
    int insertedLength = 0;
};

// Where an undo goes back to.
struct TextUndoMark {
    size_t changeCount = 0; // of the changes that were made before it
    int cursor = 0;
};

// A change as whoever keeps something for each line sees it: new lines in the place of old ones.
struct LineEdit {
    int firstLine = 0, oldCount = 1, newCount = 1;
    bool isAtLineStart = false; // the first line went on behind the new text
};

struct TextDocument {
    std::string text;
    std::vector<int> lineStarts = {0};
    int revision = 0; // grows by 1 with each change: what is calculated from the text follows it
    std::vector<LineEdit> lineEdits; // of the last revisions

    std::vector<TextChange> changes; // since the first mark
    std::vector<TextUndoMark> undoMarks;
};

// Without carriage returns, and without a way back.
void SetDocumentText(TextDocument& document, std::string_view text);

// Puts `inserted` in the place of `removedLength` characters. Both ends are kept inside the text.
void ReplaceText(TextDocument& document, int position, int removedLength,
                 std::string_view inserted);

int LineCount(const TextDocument& document);
int LineOfPosition(const TextDocument& document, int position);
int LineStart(const TextDocument& document, int line); // of a line that exists
int LineLength(const TextDocument& document, int line);
// Without its end; empty for a line that doesn't exist.
std::string_view LineText(const TextDocument& document, int line);

// ---- Following changes

// Those since a revision, oldest first. No value: all may have changed.
std::optional<std::span<const LineEdit>> LineEditsSince(const TextDocument& document, int revision);
// Where the line stands now; -1: it is gone.
int FollowLine(std::span<const LineEdit> edits, int line);

// ---- Undo

// Before an edit.
void MarkUndo(TextDocument& document, int cursor);
// Goes back to the last mark and forgets it, unless it is the only one. Gives the cursor that
// belongs to it; -1: there is no mark, and nothing changes.
int UndoToMark(TextDocument& document);
void ClearUndo(TextDocument& document);
