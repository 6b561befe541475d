#include "editor/history/run_edit.h"

#include <algorithm>
#include <utility>

#include "editor/dialog_kit/progress_dialog.h"
#include "editor/history/paint_strokes.h"
#include "editor/state/editor_program.h"
#include "editor/state/window_title.h"
#include "engine/edit/core/instances.h"
#include "engine/edit/core/losses.h"
#include "engine/edit/core/placement_repair.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/objects/transforming.h"
#include "platform/jobs/run_in_memory.h"
#include "platform/system/machine.h"
#include "platform/ui/application.h"
#include "platform/ui/messages.h"

namespace {

constexpr int progressMilliseconds = 40;
// A dialog takes the keyboard, so that work which is done at once opens none.
constexpr double secondsBeforeDialog = 0.4;

// A call of RunEdit, until it has ended.
struct StartedEdit {
    int id = 0;
    Operation operation;
    EditOptions options;
    std::vector<int> answers = {};
    std::vector<ObjectId> keyedObjects = {}; // before it
};

struct LongEdit {
    StartedEdit started;
    Operation place;
    Job job;
    std::shared_ptr<bool> lacksMemory = std::make_shared<bool>(false); // the job's, until it ends
    std::string title;   // of the window; empty: the work has no name
    std::string caption; // of the dialog
    double startSeconds = ClockSeconds();
    ProgressDialog progress; // not open without a window
    Timer timer;
};

// The program's share.
struct LongEdits {
    std::unique_ptr<LongEdit> running; // null: none
    std::vector<Job> cancelled;        // until they end, as letting go of a job waits for it
};

void Attempt(EditorProgram& program, StartedEdit started);

void ShowProgress(EditorProgram& program, LongEdit& edit) {
    if (edit.progress.dialog == nullptr && !edit.job.Done() &&
        ClockSeconds() - edit.startSeconds > secondsBeforeDialog) {
        OpenProgressDialog(edit.progress, {.caption = edit.caption,
                                           .cancelled = [&program] { CancelLongEdit(program); },
                                           .modal = false});
    }
    SetProgress(edit.progress, edit.job.Progress());
    SetTitleProgress(program, edit.title, static_cast<int>(100 * edit.job.Progress()));
    if (edit.job.Done()) {
        RequestFrame(program);
    }
}

void StartLongEdit(EditorProgram& program, StartedEdit started, Outcome outcome) {
    auto edit = std::make_unique<LongEdit>();
    edit->started = std::move(started);
    edit->title = outcome.info.empty() ? outcome.tip : outcome.info;
    edit->place = std::move(outcome.work.place);
    edit->job = StartJob([compute = std::move(outcome.work.compute),
                          lacksMemory = edit->lacksMemory](JobControl& control) {
        *lacksMemory = !RunInMemory([&] { compute(control); });
    });
    if (program.window != nullptr) {
        edit->caption = outcome.tip.empty() ? "Going..." : outcome.tip;
        edit->timer = Timer(progressMilliseconds,
                            [&program, shown = edit.get()] { ShowProgress(program, *shown); });
    }
    program.shares.Get<LongEdits>().running = std::move(edit);
    NoteLongStep(program);
    program.workerDone = false;
}

// Frees the editor.
std::unique_ptr<LongEdit> TakeLongEdit(EditorProgram& program) {
    std::unique_ptr<LongEdit> edit = std::move(program.shares.Get<LongEdits>().running);
    program.workerDone = true;
    if (edit != nullptr) {
        CloseProgressDialog(edit->progress);
        SetTitleProgress(program, {});
    }
    return edit;
}

void Ask(EditorProgram& program, StartedEdit started, const Outcome& question) {
    const auto answered = [&program, started](int button) {
        StartedEdit again = started;
        again.answers.push_back(button);
        Attempt(program, std::move(again));
    };
    if (program.window == nullptr) {
        answered(0);
    } else {
        ShowMessage({.text = question.message, .buttons = question.buttons}, answered);
    }
}

void EndEdit(EditorProgram& program, const Outcome& outcome, const EditOptions& options) {
    ShowStatusText(program, outcome.tip);
    if (!outcome.info.empty()) {
        CurrentEditor(program).infoStatusText = outcome.info;
    }
    if (outcome.kind == OutcomeKind::Refused && options.refusalAsTip) {
        HideStatusTip(program);
        ShowStatusText(program, outcome.message);
    } else if (!outcome.message.empty()) {
        ShowMessageText(program, outcome.message);
    }
    if (options.ended) {
        options.ended(outcome);
    }
}

Outcome NotEnoughMemory() {
    return Refused("There is not enough memory for this.");
}

Outcome RunOperation(const Operation& operation, Edit& edit) {
    Outcome outcome;
    return RunInMemory([&] { outcome = operation(edit); }) ? outcome : NotEnoughMemory();
}

// The edit's undo step is open.
void Continue(EditorProgram& program, StartedEdit started, Outcome outcome) {
    switch (outcome.kind) {
        case OutcomeKind::Later:
            StartLongEdit(program, std::move(started), std::move(outcome));
            return;
        case OutcomeKind::Question:
            RevokeUndoStep(program);
            Ask(program, std::move(started), outcome);
            return;
        case OutcomeKind::Refused:
        case OutcomeKind::Cancelled:
            RevokeUndoStep(program);
            break;
        case OutcomeKind::Done:
            if (RevokeUnseenStep(program)) {
                outcome = Refused(instanceMessage);
                break;
            }
            TellLostKeys(CurrentScene(program), started.keyedObjects, outcome);
            if (RepairNanPlacements(CurrentScene(program)) > 0) {
                ShowMessageText(
                    program,
                    "Selected Object has incorrect vertex data (NaN)...has been corrected.");
            }
            break;
    }
    CloseUndoStep(program, started.options.keepStep);
    EndEdit(program, outcome, started.options);
}

void Attempt(EditorProgram& program, StartedEdit started) {
    if (!CanRecordUndoStep(program)) {
        started.options.refusalAsTip |= !program.workerDone;
        EndEdit(program, Refused(program.workerDone ? animationPlayingMessage : workInProgressTip),
                started.options);
        return;
    }
    if (started.options.replacesSamePress) {
        RevokeStepOfPress(program);
    }
    RecordCommandStep(program, started.id);
    started.keyedObjects = FindKeyedObjects(CurrentScene(program));
    Edit edit = CurrentEdit(program);
    edit.answers = started.answers;
    Outcome outcome = RunOperation(started.operation, edit);
    Continue(program, std::move(started), std::move(outcome));
}

} // namespace

void RunEdit(EditorProgram& program, int id, Operation operation, EditOptions options) {
    Attempt(program, {id, std::move(operation), std::move(options)});
}

void UndoForUser(EditorProgram& program) {
    if (!program.workerDone) {
        ShowStatusText(program, workInProgressTip);
    } else if (!CanRecordUndoStep(program)) {
        ShowMessageText(program, animationPlayingMessage);
    } else if (!UndoPaintStroke(program) && !UndoLastStep(program)) {
        ShowStatusText(program, "NOTHING TO UNDO");
    }
}

Edit CurrentEdit(EditorProgram& program) {
    Session& session = CurrentSession(program);
    session.workbench->projectFolder = ProjectFolder(session.project);
    const EditorModes& modes = session.editor->modes;
    session.workbench->shares.Get<StepMode>().target = modes.shapeSelectMode ? StepTarget::ShapePath
                                                       : modes.pathSelectMode
                                                           ? StepTarget::PathKeys
                                                           : StepTarget::Selection;
    return {CurrentScene(program), *session.workbench, &session.editor->operationJournal};
}

void AdvanceLongEdit(EditorProgram& program) {
    LongEdits& edits = program.shares.Get<LongEdits>();
    std::erase_if(edits.cancelled, [](const Job& job) { return job.Done(); });
    if (edits.running == nullptr || !edits.running->job.Done()) {
        return;
    }
    const std::unique_ptr<LongEdit> done = TakeLongEdit(program);
    Edit edit = CurrentEdit(program);
    Outcome outcome = *done->lacksMemory ? NotEnoughMemory() : RunOperation(done->place, edit);
    Continue(program, std::move(done->started), std::move(outcome));
}

void CancelLongEdit(EditorProgram& program) {
    if (program.shares.Get<LongEdits>().running == nullptr) {
        return;
    }
    const std::unique_ptr<LongEdit> edit = TakeLongEdit(program);
    edit->job.Cancel();
    program.shares.Get<LongEdits>().cancelled.push_back(std::move(edit->job));
    Continue(program, std::move(edit->started), Cancelled());
}

void WaitForLongEdit(EditorProgram& program) {
    while (LongEdit* edit = program.shares.Get<LongEdits>().running.get()) {
        edit->job.Join();
        AdvanceLongEdit(program);
    }
}
