#pragma once

// Each tab's steps that can be taken back. Nobody says what a step changes: the scene is compared
// with a snapshot of it, and a slot keeps only what differs. The points of the shape path, which
// lies beside the scene, come back, too.
//
// RunEdit opens and closes steps by itself, and drags do it by gestures.h. A dialog that acts at
// once holds one open:
//
//     RecordUndoStep(program, id);
//     ... change the scene in any way, over any number of frames ...
//     CloseUndoStep(program); // RevokeUndoStep to cancel

#include <optional>
#include <string>
#include <string_view>
#include <vector>

struct EditorProgram;

constexpr int maximumUndoDepth = 63;

// False during long work and while a game runs: the functions below do nothing then.
bool CanRecordUndoStep(EditorProgram& program);

// A step that is open is closed first.
void RecordUndoStep(EditorProgram& program, int id);
// The same for a command: up to eight of those that move vertices a little become one step.
void RecordCommandStep(EditorProgram& program, int id);
// Never: undo takes the change back with the step before.
enum class KeepStep { IfChanged, Always, Never };

// Brings what is computed from the scene up to date. False: nothing but the selection or the camera
// has changed, so there is no step, unless it is always kept.
bool CloseUndoStep(EditorProgram& program, KeepStep keep = KeepStep::IfChanged);
// The open step's work goes on while the user writes: undo leaves his scripts and files alone.
void NoteLongStep(EditorProgram& program);
// The project is as it was when the step was opened.
void RevokeUndoStep(EditorProgram& program);
// The same, but the step stays open.
void RestartUndoStep(EditorProgram& program);
// Takes the last step back if it comes from the press that acts now, as the next value of a slider
// takes its place.
void RevokeStepOfPress(EditorProgram& program);
// Does so if only instances are selected and the step changed their own meshes, which nobody sees.
// False: it stays open.
bool RevokeUnseenStep(EditorProgram& program);
bool IsUndoStepOpen(EditorProgram& program);
// Each open step of the program has another one. 0: none is open.
int OpenUndoStepNumber(EditorProgram& program);
// Nothing: none is open.
std::optional<int> OpenUndoStepId(EditorProgram& program);

// Takes other lines for those of the tab. Undo leaves them as they are.
void ReplaceJournal(EditorProgram& program, std::vector<std::string> lines);

// False: there is none.
bool UndoLastStep(EditorProgram& program);
// The last step is open again if it consists of strokes of paint.
bool ReopenPainting(EditorProgram& program);
// After a project was opened, or the scene emptied.
void ResetUndoHistory(EditorProgram& program);

// The ids of the steps, the newest first.
std::vector<int> UndoStepIds(EditorProgram& program);
// A share of the program: how the panels name them. Commands know it, which lie above the panels.
struct UndoStepLabels {
    std::string_view (*labelOf)(int id) = [](int) { return std::string_view(); };
};
