#include "engine/text/text_document.h"

#include <algorithm>

namespace {

int SizeOf(const TextDocument& document) {
    return static_cast<int>(document.text.size());
}

void FindLines(std::string_view text, int offset, std::vector<int>& starts) {
    for (size_t end = text.find('\n'); end != text.npos; end = text.find('\n', end + 1)) {
        starts.push_back(offset + static_cast<int>(end) + 1);
    }
}

void KeepLineEdit(TextDocument& document, const LineEdit& edit) {
    constexpr size_t mostEdits = 8192;
    std::vector<LineEdit>& edits = document.lineEdits;
    if (edits.size() == mostEdits) {
        edits.erase(edits.begin(), edits.begin() + mostEdits / 2);
    }
    edits.push_back(edit);
}

// Of the text alone.
void Splice(TextDocument& document, int position, int removedLength, std::string_view inserted) {
    std::vector<int>& starts = document.lineStarts;
    const auto first = std::upper_bound(starts.begin(), starts.end(), position);
    const auto last = std::upper_bound(first, starts.end(), position + removedLength);
    const int growth = static_cast<int>(inserted.size()) - removedLength;
    for (auto start = last; start != starts.end(); ++start) {
        *start += growth;
    }
    std::vector<int> newStarts;
    FindLines(inserted, position, newStarts);
    const auto firstLine = static_cast<int>(first - starts.begin()) - 1;
    KeepLineEdit(document, {firstLine, static_cast<int>(last - first) + 1,
                            static_cast<int>(newStarts.size()) + 1, starts[firstLine] == position});
    const auto place = starts.erase(first, last);
    starts.insert(place, newStarts.begin(), newStarts.end());

    document.text.replace(position, removedLength, inserted);
    document.revision++;
}

} // namespace

void SetDocumentText(TextDocument& document, std::string_view text) {
    document.text = text;
    std::erase(document.text, '\r');
    document.lineStarts = {0};
    FindLines(document.text, 0, document.lineStarts);
    document.revision++;
    document.lineEdits.clear();
    ClearUndo(document);
}

void ReplaceText(TextDocument& document, int position, int removedLength,
                 std::string_view inserted) {
    position = std::clamp(position, 0, SizeOf(document));
    removedLength = std::clamp(removedLength, 0, SizeOf(document) - position);
    if (removedLength == 0 && inserted.empty()) {
        return;
    }
    if (!document.undoMarks.empty()) {
        TextChange* last = document.changes.empty() ? nullptr : &document.changes.back();
        const bool isNewMark = document.undoMarks.back().changeCount == document.changes.size();
        if (last != nullptr && !isNewMark && removedLength == 0 &&
            last->position + last->insertedLength == position) {
            last->insertedLength += static_cast<int>(inserted.size()); // typing goes on
        } else {
            document.changes.push_back({position, document.text.substr(position, removedLength),
                                        static_cast<int>(inserted.size())});
        }
    }
    Splice(document, position, removedLength, inserted);
}

int LineCount(const TextDocument& document) {
    return static_cast<int>(document.lineStarts.size());
}

int LineOfPosition(const TextDocument& document, int position) {
    const std::vector<int>& starts = document.lineStarts;
    const auto next = std::upper_bound(starts.begin(), starts.end(), std::max(position, 0));
    return static_cast<int>(next - starts.begin()) - 1;
}

int LineStart(const TextDocument& document, int line) {
    return document.lineStarts[line];
}

int LineLength(const TextDocument& document, int line) {
    const int end =
        line + 1 < LineCount(document) ? document.lineStarts[line + 1] - 1 : SizeOf(document);
    return end - document.lineStarts[line];
}

std::string_view LineText(const TextDocument& document, int line) {
    if (line < 0 || line >= LineCount(document)) {
        return {};
    }
    return std::string_view(document.text)
        .substr(LineStart(document, line), LineLength(document, line));
}

std::optional<std::span<const LineEdit>> LineEditsSince(const TextDocument& document,
                                                        int revision) {
    const int count = document.revision - revision;
    if (revision < 0 || count < 0 || count > std::ssize(document.lineEdits)) {
        return std::nullopt;
    }
    return std::span(document.lineEdits).last(count);
}

int FollowLine(std::span<const LineEdit> edits, int line) {
    for (const LineEdit& edit : edits) {
        const int behind = edit.firstLine + edit.oldCount;
        if (line >= behind) {
            line += edit.newCount - edit.oldCount;
        } else if (line == edit.firstLine && !edit.isAtLineStart) {
            continue; // its beginning is still there
        } else if (line == behind - 1) {
            line = edit.firstLine + edit.newCount - 1; // and here its end
        } else if (line >= edit.firstLine) {
            return -1;
        }
    }
    return line;
}

void MarkUndo(TextDocument& document, int cursor) {
    document.undoMarks.push_back({document.changes.size(), cursor});
}

int UndoToMark(TextDocument& document) {
    if (document.undoMarks.empty()) {
        return -1;
    }
    const TextUndoMark mark = document.undoMarks.back();
    while (document.changes.size() > mark.changeCount) {
        const TextChange change = std::move(document.changes.back());
        document.changes.pop_back();
        Splice(document, change.position, change.insertedLength, change.removed);
    }
    if (document.undoMarks.size() > 1) {
        document.undoMarks.pop_back();
    }
    return mark.cursor;
}

void ClearUndo(TextDocument& document) {
    document.changes.clear();
    document.undoMarks.clear();
}
