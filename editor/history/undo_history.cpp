#include "editor/history/undo_history.h"

#include <deque>
#include <optional>

#include "editor/state/editor_program.h"

namespace {

struct UndoSlot {
    int id = 0;
    size_t journalLength = 0;
};

struct UndoHistory {
    std::deque<UndoSlot> slots; // the newest first
    std::optional<UndoSlot> open;
};

UndoHistory& HistoryOf(EditorProgram& program) {
    return CurrentEditor(program).shares.Get<UndoHistory>();
}

void GoBackTo(EditorProgram& program, const UndoSlot& slot) {
    std::vector<std::string>& journal = CurrentEditor(program).operationJournal;
    journal.resize(std::min(journal.size(), slot.journalLength));
    RequestFrame(program);
}

} // namespace

void RecordUndoStep(EditorProgram& program, int id) {
    CloseUndoStep(program);
    HistoryOf(program).open = {id, CurrentEditor(program).operationJournal.size()};
}

bool CloseUndoStep(EditorProgram& program) {
    UndoHistory& history = HistoryOf(program);
    if (!history.open) {
        return false;
    }
    history.slots.push_front(*std::exchange(history.open, std::nullopt));
    if (history.slots.size() > maximumUndoDepth) {
        history.slots.pop_back();
    }
    CurrentSession(program).project.hasChanges = true;
    RequestFrame(program);
    return true;
}

void RevokeUndoStep(EditorProgram& program) {
    if (const std::optional<UndoSlot> slot = std::exchange(HistoryOf(program).open, std::nullopt)) {
        GoBackTo(program, *slot);
    }
}

bool IsUndoStepOpen(EditorProgram& program) {
    return HistoryOf(program).open.has_value();
}

bool UndoLastStep(EditorProgram& program) {
    CloseUndoStep(program);
    UndoHistory& history = HistoryOf(program);
    if (history.slots.empty()) {
        return false;
    }
    GoBackTo(program, history.slots.front());
    history.slots.pop_front();
    return true;
}

void ResetUndoHistory(EditorProgram& program) {
    HistoryOf(program) = {};
}

std::vector<int> UndoStepIds(EditorProgram& program) {
    std::vector<int> ids;
    for (const UndoSlot& slot : HistoryOf(program).slots) {
        ids.push_back(slot.id);
    }
    return ids;
}
