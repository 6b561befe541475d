#include "editor/history/undo_memory.h"

#include "editor/history/done_steps.h"
#include "editor/history/undo_history.h"
#include "editor/state/editor_program.h"
#include "engine/mesh/object3d.h"
#include "engine/scene/scene_record.h"
#include "platform/basics/free_memory.h"
#include "platform/jobs/run_in_memory.h"

namespace {

void DropOldestStep(EditorProgram& program, UndoHistory& history) {
    program.shares.Get<UndoMemory>().dropped += history.slots.back().ownBytes;
    history.slots.pop_back();
}

size_t BytesOf(const UndoHistory& history) {
    size_t bytes = 0;
    for (const UndoSlot& slot : history.slots) {
        bytes += slot.ownBytes;
    }
    return bytes;
}

// The oldest ones go until those of all tabs take no more than this. Each tab keeps its last one.
bool DropOldSteps(EditorProgram& program, size_t limit) {
    for (bool isAnyGone = false;; isAnyGone = true) {
        UndoHistory* largest = nullptr; // of those that can spare one
        size_t all = 0, most = 0;
        for (const auto& tab : program.tabs.tabs) {
            UndoHistory& history = tab->session->editor->shares.Get<UndoHistory>();
            const size_t bytes = BytesOf(history);
            all += bytes;
            if (history.slots.size() > 1 && bytes > most) {
                largest = &history;
                most = bytes;
            }
        }
        if (largest == nullptr || all <= limit) {
            return isAnyGone;
        }
        DropOldestStep(program, *largest);
    }
}

} // namespace

void LimitUndoSteps(EditorProgram& program) {
    UndoHistory& shown = CurrentEditor(program).shares.Get<UndoHistory>();
    if (shown.slots.size() > maximumUndoDepth) {
        DropOldestStep(program, shown);
    }
    UndoMemory& memory = program.shares.Get<UndoMemory>();
    DropOldSteps(program, memory.limit);
    if (memory.dropped > memory.limit / 8) { // it takes a while
        ReturnFreedMemory();
        memory.dropped = 0;
    }
}

bool DropHalfOfTheSteps(EditorProgram& program) {
    size_t all = 0;
    for (const auto& tab : program.tabs.tabs) {
        all += BytesOf(tab->session->editor->shares.Get<UndoHistory>());
    }
    return DropOldSteps(program, all / 2);
}

void GoBackInMemory(EditorProgram& program, const std::function<void()>& goBack) {
    while (!RunInMemory(goBack)) {
        if (DropHalfOfTheSteps(program)) {
            continue;
        }
        SceneRecord& scene = CurrentScene(program);
        for (auto* table : {&scene.worldObjects, &scene.addedObjects}) {
            for (const auto& object : *table) {
                FreeMemory(object->vertices);
                FreeMemory(object->faces);
                FreeMemory(object->keys);
                object->changed = true;
            }
        }
        goBack();
        return;
    }
}
