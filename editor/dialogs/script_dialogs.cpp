#include "editor/dialogs/script_dialogs.h"

#include <limits>

#include "editor/dialog_kit/file_browser.h"
#include "editor/dialog_kit/form.h"
#include "editor/dialog_kit/known_files.h"
#include "editor/history/run_edit.h"
#include "editor/history/undo_history.h"
#include "editor/state/editor_program.h"
#include "engine/edit/objects/script_lines.h"
#include "engine/scene/scene_record.h"
#include "platform/basics/joined_text.h"
#include "platform/basics/text_scan.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"

namespace {

std::string TextOfLines(const std::vector<std::string>& lines) {
    std::string text;
    for (const std::string& line : lines) {
        text += line + '\n';
    }
    return text;
}

std::vector<std::string> LinesOfText(std::string_view text) {
    std::vector<std::string> lines;
    size_t position = 0;
    while (const auto line = NextTextLine(text, position)) {
        lines.emplace_back(line->substr(0, line->find('\r')));
    }
    return lines;
}

// A tab's share.
struct SavedJournal {
    KnownFile file;
};

DialogFlow SaveJournalText(EditorProgram& program, std::string text) {
    const std::string path = JoinPath(WorkFolder(CurrentSession(program).project), "script.txt");
    KnownFile& saved = CurrentEditor(program).shares.Get<SavedJournal>().file;
    const bool isKnown = saved.path == path;
    const bool mayWrite = isKnown ? co_await AskToReplace({saved}, program.folders.backups)
                                  : co_await AskToOverwrite(path);
    if (!mayWrite ||
        (!isKnown && !KeepReplacedFiles({{path}}, FolderOfReplaced(program.folders.backups)))) {
        co_return;
    }
    const bool isSaved = SaveTextFile(path, text);
    saved = isSaved ? KnowFile(path) : saved;
    ShowMessageText(program,
                    isSaved ? "Saved as \"" + path + "\"." : "\"" + path + "\" can't be written.");
}

// What was typed last, for the next time.
struct QuickScript {
    std::string line;
};

} // namespace

DialogFlow JournalDialog(EditorProgram& program) {
    std::string text = TextOfLines(CurrentEditor(program).operationJournal);
    Form form = {
        .title = "Script Edit",
        .rows = {TextBoxField("", text).Lines(24).Letters(80).Monospaced().Focused(),
                 FieldRow({ButtonField("Load", [&] { ReplaceJournal(program, LinesOfText(text)); }),
                           ButtonField("Save", [&] { SaveJournalText(program, text); })})},
        .forget = ""};
    co_await Ask(form);
}

DialogFlow ScriptParametersDialog(EditorProgram& program, int id) {
    using Limits = std::numeric_limits<int>;
    std::array<int, 16> values = CurrentScene(program).scriptParameters;
    std::vector<Field> fields;
    for (int i = 0; i < 4; i++) {
        fields.push_back(
            WholeField(Joined(i + 1, ":"), values[i]).Range(Limits::min(), Limits::max()));
    }
    Form form = {.title = "Script parameters",
                 .rows = {FieldGroup("Integer Parameters", std::move(fields))}};
    if (co_await Ask(form)) {
        RunEdit(program, id, [values](Edit& edit) {
            edit.scene.scriptParameters = values;
            return Done();
        });
    }
}

DialogFlow QuickScriptDialog(EditorProgram& program, int id) {
    std::string& last = program.shares.Get<QuickScript>().line;
    std::string line = last;
    Form form = {.title = "Quick Set of Scripts",
                 .rows = {TextBoxField("Script:", line).Lines(4).Letters(48).Focused()}};
    if (co_await Ask(form)) {
        last = line;
        RunEdit(program, id, [line](Edit& edit) { return AddTextToObjects(edit, line); });
    }
}
