#include "editor/history/typed_lines.h"

#include "editor/history/run_edit.h"
#include "editor/state/editor_program.h"
#include "engine/edit/lines/operation_lines.h"

namespace {

// Two kinds of lines have the names of their commands.
int StepIdOf(std::string_view line) {
    constexpr int createAddedImpostors = 57150, generateOrientedFur = 57133;
    if (line.find("IMPOSTORS") != std::string_view::npos) {
        return createAddedImpostors;
    }
    return line.find("PLUME") != std::string_view::npos ? generateOrientedFur
                                                        : CommandId::TypedLineStep;
}

void NoteTypedLine(EditorProgram& program, const std::string& line, const Outcome& outcome) {
    TypedLines& typed = program.shares.Get<TypedLines>();
    typed.commandLineError = outcome.kind == OutcomeKind::Refused;
    // Also one that found nothing to do: its user selects something and takes it again.
    if (NamesOperation(line)) {
        typed.commandHistory.push_back(line);
        typed.commandHistoryCursor = static_cast<int>(typed.commandHistory.size()) - 1;
    }
}

} // namespace

void ExecuteCommandLine(EditorProgram& program, std::string_view line) {
    if (line == "UNDO") {
        UndoForUser(program);
        program.shares.Get<TypedLines>().commandLineError = false;
        return;
    }
    const std::string kept(line);
    RunEdit(program, StepIdOf(line),
            [kept](Edit& edit) { return ExecuteOperationCommand(edit, kept); },
            {.refusalAsTip = true,
             .keepStep = KeepStep::Always,
             .ended = [&program, kept](const Outcome& outcome) {
                 NoteTypedLine(program, kept, outcome);
             }});
}
