#include "editor/history/selection_lines.h"

#include "editor/history/run_edit.h"
#include "editor/state/editor_program.h"
#include "engine/edit/core/targets.h"
#include "engine/scene/scene_record.h"

namespace {

// Differs from -1, so that a line leads back to objects.
constexpr int noKnownLamp = -2;

ReplayedSelection SelectionOf(const SceneRecord& scene) {
    ReplayedSelection selection = {
        .isKnown = true,
        // Numbers of plants would be taken for those of objects.
        .objects = scene.vegetalEditMode ? std::array{-1, -1} : scene.selectedObjectIndex,
        .isAdded = scene.editTargetAdded,
        .isMultiple = scene.multiSelectMode,
        .kind = scene.faceSelectMode     ? SelectedKind::Faces
                : scene.vertexSelectMode ? SelectedKind::Vertices
                                         : SelectedKind::Objects,
        .group = scene.currentGroup,
        .lamp = !scene.lightEditMode            ? -1
                : scene.selectedLightIndex >= 0 ? scene.selectedLightIndex
                                                : noKnownLamp};
    if (scene.multiSelectMode) {
        for (const ObjectRef object : AllObjects(scene, scene.editTargetAdded)) {
            selection.marks.push_back(StateOf(scene, object).selected);
        }
    }
    return selection;
}

void WriteTable(Edit& edit, ReplayedSelection& replayed, const ReplayedSelection& wanted) {
    const auto toggleMultiple = [&] {
        JournalLine(edit, "TOGGLE SELECTION");
        replayed.isMultiple = !replayed.isMultiple;
        replayed.marks.clear();
    };
    // The marks belong to one table.
    if (replayed.isMultiple && (!wanted.isMultiple || replayed.isAdded != wanted.isAdded)) {
        toggleMultiple();
    }
    if (replayed.isAdded != wanted.isAdded) {
        JournalLine(edit, "TOGGLE ADDED");
        replayed.isAdded = wanted.isAdded;
        replayed.objects = {-1, -1}; // the numbers were those of other objects
    }
    if (replayed.isMultiple != wanted.isMultiple) {
        toggleMultiple();
    }
}

// No line says that there is no second object: then any may be.
void WriteObjects(Edit& edit, ReplayedSelection& replayed, const ReplayedSelection& wanted) {
    const auto exists = [&](int index) {
        return ObjectExists(edit.scene, {wanted.isAdded, index});
    };
    const auto select = [&](int index) {
        JournalCommandInt(edit, "SELECTED", index);
        replayed.objects = {index, replayed.objects[0]};
    };
    const auto [current, second] = wanted.objects;
    const bool hasSecond = exists(second);
    if (!exists(current) ||
        (replayed.objects[0] == current && (!hasSecond || replayed.objects[1] == second))) {
        return;
    }
    if (hasSecond && replayed.objects[0] != second) {
        select(second);
    }
    select(current);
}

void WriteMarks(Edit& edit, ReplayedSelection& replayed, const ReplayedSelection& wanted) {
    replayed.marks.resize(wanted.marks.size());
    for (size_t i = 0; i < wanted.marks.size(); i++) {
        if (replayed.marks[i] != wanted.marks[i]) {
            JournalCommandInt(edit, "WOS", static_cast<int>(i));
        }
    }
    replayed.marks = wanted.marks;
}

void WriteKind(Edit& edit, ReplayedSelection& replayed, const ReplayedSelection& wanted) {
    constexpr std::string_view lines[] = {"SELECTION OBJECTS", "FACES SELECT SHIFT",
                                          "VERTICES SELECT SHIFT"};
    if (std::exchange(replayed.kind, wanted.kind) != wanted.kind) {
        JournalLine(edit, lines[static_cast<int>(wanted.kind)]);
    }
}

} // namespace

ReplayedSelection& ReplayedSelectionOf(EditorProgram& program) {
    return CurrentEditor(program).shares.Get<ReplayedSelection>();
}

void WriteObjectSelection(EditorProgram& program) {
    Edit edit = CurrentEdit(program);
    ReplayedSelection& replayed = ReplayedSelectionOf(program);
    const ReplayedSelection wanted = SelectionOf(edit.scene);
    if (!replayed.isKnown) {
        replayed = wanted;
        replayed.group = 0;
        replayed.lamp = -1;
        if (!edit.journal->empty()) { // nobody knows what those lines select last
            JournalLine(edit, wanted.isAdded ? "SETSEL ADDED" : "SETSEL WORLD");
            JournalCommandInt(edit, "SELECTION GROUP", wanted.group);
            replayed = {.isKnown = true,
                        .isAdded = wanted.isAdded,
                        .group = wanted.group,
                        .lamp = noKnownLamp};
        }
    }
    if (std::exchange(replayed.group, wanted.group) != wanted.group) {
        JournalCommandInt(edit, "SELECTION GROUP", wanted.group);
    }
    if (std::exchange(replayed.lamp, wanted.lamp) != wanted.lamp) {
        JournalCommandInt(edit, "SELECTION LIGHT", wanted.lamp);
    }
    WriteTable(edit, replayed, wanted);
    WriteObjects(edit, replayed, wanted);
    WriteMarks(edit, replayed, wanted);
    WriteKind(edit, replayed, wanted);
}

void NoteWrittenSelection(EditorProgram& program) {
    ReplayedSelectionOf(program) = SelectionOf(CurrentScene(program));
}
