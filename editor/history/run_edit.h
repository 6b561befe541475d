#pragma once

// The one road on which the editor changes a project. Menus, dialogs, panels and typed lines take
// it; tools that change the scene over several frames hold a step open instead (undo_history.h).

#include <functional>

#include "editor/history/undo_history.h"
#include "engine/edit/core/edit.h"
#include "engine/edit/core/fixed_messages.h"

struct EditorProgram;

struct EditOptions {
    bool refusalAsTip = false;               // not in a box
    KeepStep keepStep = KeepStep::IfChanged; // once it is done
    // A slider's next value takes the place of the one before, until the button is released.
    bool replacesSamePress = false;
    // Called once with Done, Refused or Cancelled: maybe later, after questions and long work.
    std::function<void(const Outcome&)> ended = {};
};

// Runs the operation on the shown project as one undo step, which is named by the id. Asks its
// questions, runs its long work beside the frames, and shows how it ended. If it is refused or
// cancelled, the project is as before. The operation may run later: capture by value. During long
// work and while a game runs, every edit is refused.
void RunEdit(EditorProgram& program, int id, Operation operation, EditOptions options = {});

// Takes the last step back, or tells the user why not.
void UndoForUser(EditorProgram& program);

// Of the shown project, for those who hold a step open. Use it only for the moment.
Edit CurrentEdit(EditorProgram& program);

// ---- Long work. While there is some, program.workerDone is false.

constexpr std::string_view workInProgressTip = "WORK IN PROGRESS, ESC ENDS IT";

// After each frame: places the result of work that has ended.
void AdvanceLongEdit(EditorProgram& program);
// As Escape does. The editor is free at once; the thread ends when it looks at its control next.
void CancelLongEdit(EditorProgram& program);
// For callers without frames.
void WaitForLongEdit(EditorProgram& program);
