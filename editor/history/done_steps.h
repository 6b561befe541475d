#pragma once

// What undo steps tell others, and the memory that they may take.

#include <cstdint>

#include "platform/system/memory.h"

struct SceneSnapshot;
struct Session;

// The program's share: in all tabs, since its start.
struct StepCounts {
    int opened = 0;
    int done = 0; // that changed a project, and each undo of one
    // The texts of scripts and effects have an undo of their own, and so have strokes of paint and
    // the faces of an object that is being built.
    int withOwnUndo = 0;
};

// Of any tab's project as it is. It shares its memory with the tab's steps.
SceneSnapshot TakeSnapshotOfTab(Session& session);

// The program's share. The oldest steps go when those of all tabs take more than this; the last one
// of each tab stays.
struct UndoMemory {
    uint64_t limit = BuiltInMemory() / 4; // in bytes
    uint64_t dropped = 0;                 // since the system got freed memory back
};
