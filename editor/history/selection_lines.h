#pragma once

// The lines of the journal act on whatever the lines before them select. Most ways to select write
// none: keys, regions of the view, group tabs. What they have selected is written before the next
// edit, so that a replay edits the same objects.

#include <array>
#include <vector>

struct EditorProgram;

enum class SelectedKind { Objects, Faces, Vertices };

// A tab's share: what a replay has selected after the last line.
struct ReplayedSelection {
    bool isKnown = false; // not before the first edit: a journal may begin with any scene
    std::array<int, 2> objects = {-1, -1};
    bool isAdded = false, isMultiple = false;
    SelectedKind kind = SelectedKind::Objects;
    int group = 0;
    // That is edited instead of objects. -1: objects are; -2: lamps, but none is known.
    int lamp = -1;
    std::vector<bool> marks = {}; // of the edited table, in a multiple selection
};

ReplayedSelection& ReplayedSelectionOf(EditorProgram& program);

// Writes lines that select what is selected now; none, if a replay has it already. Undo steps do so
// when they open. Call it before a line that goes by the selection and belongs to no step, and both
// before and after a selection that shall stand in the journal at once.
void WriteObjectSelection(EditorProgram& program);

// The last lines have just selected all this.
void NoteWrittenSelection(EditorProgram& program);
