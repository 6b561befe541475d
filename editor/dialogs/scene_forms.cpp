#include "editor/dialogs/scene_forms.h"

#include "editor/history/undo_history.h"
#include "editor/state/requests.h"

Awaited<FormAnswer> AskAtOnce(EditorProgram& program, int id, Form& form) {
    form.changed = [&program, changed = form.changed] {
        if (changed) {
            changed();
        }
        RequestFrame(program);
    };
    return Awaited<FormAnswer>([&program, id, &form](std::function<void(FormAnswer)> answered) {
        RecordUndoStep(program, id);
        OpenForm(form, [&program, answered](FormAnswer answer) {
            if (answer) {
                CloseUndoStep(program);
            } else {
                RevokeUndoStep(program);
            }
            RequestFrame(program);
            answered(answer);
        });
    });
}
