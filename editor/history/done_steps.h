#pragma once

// What undo steps tell others, and the memory that they may take.

#include <cstdint>

#include "platform/system/memory.h"

struct EditorProgram;
struct Object3D;
struct SceneSnapshot;
struct Session;

// In all tabs, since the program's start: steps that changed a project, and each undo of one.
int CountDoneSteps(EditorProgram& program);
// The texts of scripts and effects have an undo of their own, and so have strokes of paint and the
// faces of an object that is being built. Since the program's start, too.
void NoteStepWithOwnUndo(EditorProgram& program);
int CountStepsWithOwnUndo(EditorProgram& program);
// Of any tab's project as it is. It shares its memory with the tab's steps.
SceneSnapshot TakeSnapshotOfTab(Session& session);
// Of the vertices with their maps, and of the corners of the faces.
uint64_t HashShape(const Object3D& mesh);

// The program's share. The oldest steps go when those of all tabs take more than this; the last one
// of each tab stays.
struct UndoMemory {
    uint64_t limit = BuiltInMemory() / 4; // in bytes
    uint64_t dropped = 0;                 // since the system got freed memory back
};
