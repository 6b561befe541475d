#include "engine/text/text_editing.h"

#include <algorithm>

#include "engine/text/text_words.h"
#include "platform/files/path_names.h"

namespace {

constexpr int pageLines = 16;
constexpr size_t longestHistory = 128;
constexpr size_t longestFindText = 1026;

int TextLength(const TextEditor& editor) {
    return static_cast<int>(editor.document.text.size());
}

// What is behind the edit moves with it.
void ReplaceAt(TextEditor& editor, int position, int removedLength, std::string_view inserted) {
    ReplaceText(editor.document, position, removedLength, inserted);
    for (int* place : {&editor.cursor, &editor.selectionStart, &editor.selectionEnd}) {
        if (*place >= position + removedLength) {
            *place += static_cast<int>(inserted.size()) - removedLength;
        } else if (*place > position) {
            *place = position;
        }
    }
}

void ShowCursorLine(TextEditor& editor) {
    const int line = CursorLine(editor);
    if (line < editor.topLine) {
        editor.topLine = line;
    } else if (line >= editor.topLine + editor.visibleLines) {
        editor.topLine = line - editor.visibleLines + 1;
    }
    KeepViewInText(editor);
}

void EditFindText(TextEditor& editor, int removedLength, std::string_view inserted) {
    if (std::exchange(editor.isFindTextMarked, false)) {
        editor.findText.clear();
        editor.findCursor = removedLength = 0;
    }
    if (editor.findText.size() + inserted.size() > longestFindText) {
        return;
    }
    editor.findText.replace(editor.findCursor, removedLength, inserted);
    editor.findCursor += static_cast<int>(inserted.size());
    ShowMatch(editor);
}

void BeginStep(TextEditor& editor, TextStep kind) {
    const LastTextStep& last = editor.lastStep;
    if (editor.document.undoMarks.empty() || last.kind != kind || last.cursor != editor.cursor ||
        last.revision != editor.document.revision) {
        PushUndoSnapshot(editor);
    }
}

void EndStep(TextEditor& editor, TextStep kind) {
    editor.lastStep = {kind, editor.cursor, editor.document.revision};
}

void RemoveSelection(TextEditor& editor) {
    if (const auto range = GetSelectionRange(editor)) {
        ReplaceAt(editor, range->start, range->end - range->start, "");
        editor.cursor = range->start;
    }
    ClearSelection(editor);
}

// From this position on; -1: there is none.
int FindMatch(const TextEditor& editor, int from) {
    const std::string& text = editor.document.text;
    const std::string& word = editor.findText;
    const auto start = text.begin() + std::clamp(from, 0, TextLength(editor));
    const auto match =
        editor.rules.searchMindsCase
            ? std::search(start, text.end(), word.begin(), word.end())
            : std::search(start, text.end(), word.begin(), word.end(), EqualIgnoringCase);
    return match == text.end() ? -1 : static_cast<int>(match - text.begin());
}

int PositionIn(const TextDocument& document, int line, int column) {
    line = std::clamp(line, 0, LineCount(document) - 1);
    return LineStart(document, line) + std::min(column, LineLength(document, line));
}

void MoveByLines(TextEditor& editor, int lines) {
    MoveCursor(editor,
               PositionIn(editor.document, CursorLine(editor) + lines, CursorColumn(editor)));
}

// Of the searched text, while it has the keys.
bool MoveInFindText(TextEditor& editor, const TextKeyPress& press) {
    const int end = static_cast<int>(editor.findText.size());
    const auto moveTo = [&editor](int place) {
        editor.findCursor = place;
        editor.isFindTextMarked = false;
        return true;
    };
    switch (press.key) {
        case TextKey::Home:
            return moveTo(0);
        case TextKey::End:
            return moveTo(end);
        case TextKey::Left:
            return moveTo(press.ctrl ? 0 : std::max(editor.findCursor - 1, 0));
        case TextKey::Right:
            return moveTo(press.ctrl ? end : std::min(editor.findCursor + 1, end));
        case TextKey::Up:
        case TextKey::Down:
        case TextKey::PageUp:
        case TextKey::PageDown:
            return !press.ctrl || !editor.rules.ctrlNavigates;
        default:
            return false;
    }
}

bool MoveWithCtrl(TextEditor& editor, TextKey key) {
    const int line = CursorLine(editor);
    switch (key) {
        case TextKey::Home:
            MoveCursor(editor, 0);
            return true;
        case TextKey::End:
            MoveCursor(editor, TextLength(editor));
            return true;
        case TextKey::PageUp:
        case TextKey::PageDown:
            if (editor.rules.ctrlNavigates) {
                NavigatePositionHistory(editor, key == TextKey::PageUp);
            } else {
                MoveByLines(editor, key == TextKey::PageUp ? -pageLines : pageLines);
            }
            return true;
        case TextKey::Left:
        case TextKey::Right:
        case TextKey::Up:
        case TextKey::Down:
            break;
        default:
            return false;
    }
    if (editor.rules.ctrlNavigates) {
        if (key == TextKey::Left) {
            MoveCursor(editor, PositionIn(editor.document, line, 0));
        } else if (key == TextKey::Right) {
            MoveCursor(editor, PositionIn(editor.document, line, TextLength(editor)));
        } else {
            MoveByLines(editor, key == TextKey::Up ? -1 : 1);
        }
    }
    return true;
}

bool Move(TextEditor& editor, const TextKeyPress& press) {
    if (press.ctrl) {
        return MoveWithCtrl(editor, press.key);
    }
    const int line = CursorLine(editor);
    switch (press.key) {
        case TextKey::Left:
            MoveCursor(editor, editor.cursor - 1);
            return true;
        case TextKey::Right:
            MoveCursor(editor, editor.cursor + 1);
            return true;
        case TextKey::Up:
            MoveByLines(editor, -1);
            return true;
        case TextKey::Down:
            MoveByLines(editor, 1);
            return true;
        case TextKey::PageUp:
            MoveByLines(editor, -pageLines);
            return true;
        case TextKey::PageDown:
            MoveByLines(editor, pageLines);
            return true;
        case TextKey::Home:
            MoveCursor(editor, PositionIn(editor.document, line, 0));
            return true;
        case TextKey::End:
            MoveCursor(editor, PositionIn(editor.document, line, TextLength(editor)));
            return true;
        default:
            return false;
    }
}

// With Shift the selection goes from where the cursor was to where it is.
bool MoveAndSelect(TextEditor& editor, const TextKeyPress& press) {
    if (editor.findActive && MoveInFindText(editor, press)) {
        return true;
    }
    const int before = editor.cursor;
    if (!Move(editor, press)) {
        return false;
    }
    if (editor.findActive) {
        ShowMatch(editor);
        return true;
    }
    if (!press.shift) {
        ClearSelection(editor);
        return true;
    }
    if (!editor.isExtending && GetSelectionRange(editor)) {
        return true; // what the mouse or the search has selected stays
    }
    if (!editor.isExtending) {
        editor.isExtending = true;
        editor.selectionStart = before;
    }
    editor.selectionEnd = editor.cursor;
    return true;
}

bool PressWithCtrl(TextEditor& editor, char letter, const TextClipboard& clipboard) {
    switch (letter) {
        case 'a':
            if (editor.findActive) {
                editor.isFindTextMarked = !editor.findText.empty();
                editor.findCursor = static_cast<int>(editor.findText.size());
            } else {
                SelectText(editor, 0, TextLength(editor));
            }
            return true;
        case 'c':
            CopySelection(editor, clipboard);
            return true;
        case 'f':
            ToggleFind(editor);
            return true;
        case 'v':
            PasteClipboard(editor, clipboard);
            return true;
        case 'x':
            CutSelection(editor, clipboard);
            SearchAgain(editor);
            return true;
        case 'z':
            UndoEdit(editor);
            SearchAgain(editor);
            return true;
        default:
            return false;
    }
}

} // namespace

void SetEditorText(TextEditor& editor, std::string_view text) {
    SetDocumentText(editor.document, text);
    editor.cursor = 0;
    editor.topLine = 0;
    ClearSelection(editor);
    editor.positionHistory.clear();
    editor.positionHistoryIndex = 0;
    PushUndoSnapshot(editor);
}

int CursorLine(const TextEditor& editor) {
    return LineOfPosition(editor.document, editor.cursor);
}

int CursorColumn(const TextEditor& editor) {
    return editor.cursor - LineStart(editor.document, CursorLine(editor));
}

void MoveCursor(TextEditor& editor, int position) {
    editor.cursor = std::clamp(position, 0, TextLength(editor));
    ShowCursorLine(editor);
}

void MoveCursorTo(TextEditor& editor, int line, int column) {
    ClearSelection(editor); // else typing would take its place from afar
    MoveCursor(editor, PositionIn(editor.document, line, column));
}

void KeepViewInText(TextEditor& editor) {
    const int last = LineCount(editor.document) - editor.visibleLines +
                     std::max(editor.extraRows, editor.spareRows);
    editor.topLine = std::clamp(editor.topLine, 0, std::max(last, 0));
}

std::optional<TextRange> GetSelectionRange(const TextEditor& editor) {
    const auto [start, end] = std::minmax(editor.selectionStart, editor.selectionEnd);
    if (start < 0 || start == end) {
        return std::nullopt;
    }
    return TextRange{start, end};
}

std::string_view SelectedText(const TextEditor& editor) {
    const auto range = GetSelectionRange(editor);
    const std::string_view text = editor.document.text;
    return range ? text.substr(range->start, range->end - range->start) : std::string_view();
}

void SelectText(TextEditor& editor, int start, int end) {
    editor.selectionStart = std::clamp(start, 0, TextLength(editor));
    editor.selectionEnd = std::clamp(end, 0, TextLength(editor));
    editor.isExtending = false;
}

void SelectWordAt(TextEditor& editor, int position) {
    const std::string_view text = editor.document.text;
    std::string_view word = IdentifierAtIndex(text, position);
    if (word.empty()) {
        return;
    }
    const size_t quote = text.find_last_of("\"\n", position);
    const size_t end = text.find_first_of("\"\n", position);
    if (quote != text.npos && end != text.npos && text[quote] == '"' && text[end] == '"') {
        const std::string_view name = text.substr(quote + 1, end - quote - 1);
        word = FileExtensionUpper(name) == "SHD" ? name : word;
    }
    const int start = static_cast<int>(word.data() - text.data());
    SelectText(editor, start, start + static_cast<int>(word.size()));
}

void ClearSelection(TextEditor& editor) {
    editor.selectionStart = -1;
    editor.selectionEnd = -1;
    editor.isExtending = false;
}

void PushUndoSnapshot(TextEditor& editor) {
    TextDocument& document = editor.document;
    if (!document.undoMarks.empty() &&
        document.undoMarks.back().changeCount == document.changes.size()) {
        document.undoMarks.back().cursor = editor.cursor; // a step that changed nothing is none
    } else {
        MarkUndo(document, editor.cursor);
    }
}

void UndoEdit(TextEditor& editor) {
    const int cursor = UndoToMark(editor.document);
    if (cursor >= 0) {
        ClearSelection(editor);
        MoveCursor(editor, cursor);
    }
}

bool IsTypingEnd(const TextEditor& editor) {
    return editor.lastStep.cursor == editor.cursor &&
           editor.lastStep.revision == editor.document.revision;
}

void TypeCharacter(TextEditor& editor, char character) {
    const std::string_view typed(&character, 1);
    if (editor.findActive) {
        const bool isInside = editor.findCursor < static_cast<int>(editor.findText.size());
        EditFindText(editor, !editor.insertMode && isInside ? 1 : 0, typed);
        return;
    }
    if (character == ' ' || GetSelectionRange(editor)) {
        PushUndoSnapshot(editor);
    } else {
        BeginStep(editor, TextStep::Typing);
    }
    // At the end of a line there is nothing to write over.
    const bool isInside = CursorColumn(editor) < LineLength(editor.document, CursorLine(editor));
    const bool overwrites = !editor.insertMode && isInside && !GetSelectionRange(editor);
    RemoveSelection(editor);
    const int place = editor.cursor;
    ReplaceAt(editor, place, overwrites ? 1 : 0, typed);
    MoveCursor(editor, place + 1);
    EndStep(editor, TextStep::Typing);
}

void TypeLineEnd(TextEditor& editor) {
    InsertTextAtCursor(editor, "\n");
}

void DeleteAtCursor(TextEditor& editor, bool isBackward) {
    if (editor.findActive) {
        const int place = editor.findCursor - (isBackward ? 1 : 0);
        if (editor.isFindTextMarked) {
            EditFindText(editor, 0, "");
        } else if (place >= 0 && place < static_cast<int>(editor.findText.size())) {
            editor.findCursor = place;
            EditFindText(editor, 1, "");
        }
        return;
    }
    if (GetSelectionRange(editor)) {
        PushUndoSnapshot(editor);
        RemoveSelection(editor);
        ShowCursorLine(editor);
        return;
    }
    const int place = editor.cursor - (isBackward ? 1 : 0);
    if (place < 0 || place >= TextLength(editor)) {
        return;
    }
    const TextStep kind = isBackward ? TextStep::Backspace : TextStep::Delete;
    BeginStep(editor, kind);
    ReplaceAt(editor, place, 1, "");
    MoveCursor(editor, place);
    EndStep(editor, kind);
}

void InsertTextAtCursor(TextEditor& editor, std::string_view text) {
    PushUndoSnapshot(editor);
    RemoveSelection(editor);
    ReplaceAt(editor, editor.cursor, 0, text);
    ShowCursorLine(editor);
}

void IndentSelection(TextEditor& editor, bool isBackward) {
    const auto range = GetSelectionRange(editor);
    if (editor.findActive || !range) {
        if (editor.findActive) {
            EditFindText(editor, 0, "\t");
        } else {
            InsertTextAtCursor(editor, "\t");
        }
        return;
    }
    PushUndoSnapshot(editor);
    // A line that is selected only up to its start is left alone.
    const TextDocument& document = editor.document;
    const int last = LineOfPosition(document, range->end - 1);
    for (int line = LineOfPosition(document, range->start); line <= last; line++) {
        const int start = LineStart(document, line);
        if (!isBackward) {
            // A selection that begins there takes the tab in.
            const auto [first, second] = std::pair(editor.selectionStart, editor.selectionEnd);
            ReplaceAt(editor, start, 0, "\t");
            editor.selectionStart = first == start ? first : editor.selectionStart;
            editor.selectionEnd = second == start ? second : editor.selectionEnd;
        } else if (LineText(document, line).starts_with('\t')) {
            ReplaceAt(editor, start, 1, "");
        }
    }
}

void CompleteWord(TextEditor& editor, std::string_view name) {
    const std::string_view text = editor.document.text;
    int start = editor.cursor, end = editor.cursor;
    while (start > 0 && IsWordCharacter(text[start - 1])) {
        start--;
    }
    while (end < TextLength(editor) && IsWordCharacter(text[end])) {
        end++;
    }
    PushUndoSnapshot(editor);
    ReplaceAt(editor, start, end - start, name);
    ClearSelection(editor); // a double click may have marked the word
    MoveCursor(editor, start + static_cast<int>(name.size()));
}

void CopySelection(TextEditor& editor, const TextClipboard& clipboard) {
    if (GetSelectionRange(editor)) {
        editor.copyBuffer = SelectedText(editor);
    }
    clipboard.write(editor.copyBuffer);
}

void CutSelection(TextEditor& editor, const TextClipboard& clipboard) {
    CopySelection(editor, clipboard);
    if (GetSelectionRange(editor) && !editor.rules.isReadOnly) {
        const bool findActive = std::exchange(editor.findActive, false);
        DeleteAtCursor(editor, true);
        editor.findActive = findActive;
    }
}

void PasteClipboard(TextEditor& editor, const TextClipboard& clipboard) {
    const std::string text = CleanPastedText(clipboard.read());
    if (editor.findActive) {
        EditFindText(editor, 0, text.substr(0, text.find('\n')));
    } else if (!text.empty()) {
        editor.copyBuffer = text;
        InsertTextAtCursor(editor, text);
    }
}

std::string CleanPastedText(std::string_view text) {
    constexpr char firstPrintable = ' ', deletion = 127;
    std::string kept;
    for (const char c : text) {
        const bool isPrintable = static_cast<unsigned char>(c) >= firstPrintable && c != deletion;
        if (isPrintable || c == '\t' || c == '\n') {
            kept += c;
        }
    }
    return kept;
}

void ToggleFind(TextEditor& editor) {
    PushPosition(editor);
    editor.findActive = !editor.findActive;
    if (!editor.findActive) {
        return;
    }
    const std::string_view text = editor.document.text;
    const std::string_view word = editor.rules.searchTakesLetters
                                      ? LetterWordAt(text, editor.cursor)
                                      : IdentifierAtIndex(text, editor.cursor);
    // The last search has left the cursor in what it found, which may be a part of a longer word.
    const bool isAtMatch =
        !editor.findText.empty() &&
        std::ranges::equal(SelectedText(editor), editor.findText, EqualIgnoringCase);
    const bool takesWord =
        !isAtMatch && static_cast<int>(word.size()) >= editor.rules.shortestFoundWord;
    if (takesWord) {
        editor.findText = word.substr(0, longestFindText);
    }
    editor.isFindTextMarked = !takesWord && !editor.findText.empty();
    editor.findCursor = static_cast<int>(editor.findText.size());
    ShowMatch(editor);
}

void ShowMatch(TextEditor& editor) {
    editor.findMatchCount = 0;
    if (editor.findText.empty()) {
        return;
    }
    for (int match = FindMatch(editor, 0); match >= 0; match = FindMatch(editor, match + 1)) {
        editor.findMatchCount++;
    }
    const int length = static_cast<int>(editor.findText.size());
    int match = FindMatch(editor, editor.cursor - length);
    if (match < 0) {
        match = FindMatch(editor, 0);
    }
    if (match >= 0) {
        SelectText(editor, match, match + length);
        editor.topLine = LineOfPosition(editor.document, match) - 2;
        MoveCursor(editor, match + length);
    }
}

void ShowNextMatch(TextEditor& editor) {
    // The search begins a match's length before the cursor.
    editor.cursor += static_cast<int>(editor.findText.size());
    if (editor.cursor > TextLength(editor)) {
        editor.cursor = 0;
    }
    ShowMatch(editor);
}

void SearchAgain(TextEditor& editor) {
    if (editor.findActive) {
        ShowMatch(editor);
    }
}

void PushPosition(TextEditor& editor) {
    auto& history = editor.positionHistory;
    const int newer = std::min(editor.positionHistoryIndex, static_cast<int>(history.size()));
    history.erase(history.begin(), history.begin() + newer);
    history.push_front({editor.cursor, editor.topLine});
    if (history.size() > longestHistory) {
        history.pop_back();
    }
    editor.positionHistoryIndex = 0;
}

void NavigatePositionHistory(TextEditor& editor, bool isBack) {
    if (isBack && editor.positionHistoryIndex == 0) {
        PushPosition(editor); // where the way forward leads back to
    }
    const int index = editor.positionHistoryIndex + (isBack ? 1 : -1);
    if (index < 0 || index >= static_cast<int>(editor.positionHistory.size())) {
        return;
    }
    editor.positionHistoryIndex = index;
    const TextPosition position = editor.positionHistory[index];
    editor.topLine = position.topLine;
    ClearSelection(editor);
    MoveCursor(editor, position.cursor);
}

int FindDefinition(const TextEditor& editor, std::string_view name) {
    const std::string_view text = editor.document.text;
    int first = -1;
    for (size_t i = text.find(name); i != text.npos && !name.empty(); i = text.find(name, i + 1)) {
        const size_t before = text.substr(0, i).find_last_not_of(" \t");
        const std::string_view head = text.substr(0, before == text.npos ? 0 : before + 1);
        const bool hasType =
            head.ends_with("void") || head.ends_with("int") || head.ends_with("float");
        if (hasType && head.size() < i && text.substr(i + name.size()).starts_with('(')) {
            const int place = static_cast<int>(i);
            if (place >= editor.cursor) {
                return place;
            }
            first = first < 0 ? place : first;
        }
    }
    return first;
}

void GoToDefinition(TextEditor& editor, std::string_view name) {
    PushPosition(editor);
    const int place = FindDefinition(editor, name);
    if (place >= 0) {
        const int line = LineOfPosition(editor.document, place);
        editor.topLine = line - 2;
        MoveCursorTo(editor, line, 0);
    }
}

bool PressTextKey(TextEditor& editor, const TextKeyPress& press, const TextClipboard& clipboard) {
    if (press.key == TextKey::Escape) {
        return std::exchange(editor.findActive, false);
    }
    if (editor.rules.isReadOnly) {
        return false;
    }
    if (MoveAndSelect(editor, press)) {
        return true;
    }
    const bool isEditingKey = press.key == TextKey::Return || press.key == TextKey::Backspace ||
                              press.key == TextKey::Delete;
    if (press.ctrl && isEditingKey) {
        return false;
    }
    switch (press.key) {
        case TextKey::Insert:
            editor.insertMode = !editor.insertMode;
            return true;
        case TextKey::Tab:
            IndentSelection(editor, press.shift);
            return true;
        case TextKey::Return:
            if (editor.findActive) {
                ShowNextMatch(editor);
            } else {
                TypeLineEnd(editor);
            }
            return true;
        case TextKey::Backspace:
        case TextKey::Delete:
            DeleteAtCursor(editor, press.key == TextKey::Backspace);
            return true;
        case TextKey::Character:
            if (press.ctrl) {
                return PressWithCtrl(editor, press.character, clipboard);
            }
            TypeCharacter(editor, press.character);
            return true;
        default:
            return false;
    }
}
