#include "editor/dialogs/included_files_dialog.h"

#include <cstdlib>
#include <set>

#include "editor/dialog_kit/file_browser.h"
#include "editor/history/done_steps.h"
#include "editor/history/run_edit.h"
#include "editor/history/undo_history.h"
#include "editor/state/editor_program.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/objects/included_files.h"
#include "engine/scene/packed_files.h"
#include "engine/scene/scene_record.h"
#include "engine/session/session.h"
#include "platform/basics/joined_text.h"
#include "platform/basics/utf8.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"

namespace {

constexpr const char* dataFilePatterns =
    "*.TXT *.H *.DAT *.SHD *.OGG *.WAV *.MOD *.XM *.S3M *.ZIK *.ERL *.VIDEO *.MOVIE *.GIF *.PNG "
    "*.JP2 *.J2K *.OVQ";

// While the dialog is open.
struct FileChooser {
    EditorProgram& program;
    int id = 0;
    std::string folder; // the last one that files came from
    std::vector<int> chosen = {};
};

std::vector<std::string> ChosenNames(const FileChooser& chooser) {
    const std::vector<PackedFile>& files = CurrentScene(chooser.program).packedFiles;
    std::vector<std::string> names;
    for (const int row : chooser.chosen) {
        if (row >= 0 && row < std::ssize(files)) {
            names.push_back(files[row].path);
        }
    }
    return names;
}

DialogFlow AddFiles(FileChooser& chooser) {
    FileQuestion question = {.choice = FileChoice::OpenSeveral,
                             .title = "Add files to the project",
                             .folder = chooser.folder,
                             .patterns = dataFilePatterns,
                             .buttons = {"Add"}};
    const FileAnswer answer = co_await Ask(question);
    chooser.folder = answer.folder;
    if (answer) {
        RunEdit(chooser.program, chooser.id,
                [paths = answer.paths](Edit& edit) { return IncludeFiles(edit, paths); });
    }
}

void RemoveChosen(FileChooser& chooser) {
    RunEdit(chooser.program, chooser.id, [names = ChosenNames(chooser)](Edit& edit) {
        return RemoveIncludedFiles(edit, names);
    });
    chooser.chosen.clear();
}

void UpdateChosen(FileChooser& chooser) {
    RunEdit(chooser.program, chooser.id,
            [names = ChosenNames(chooser), folder = chooser.folder](Edit& edit) {
                return UpdateIncludedFiles(edit, names, folder);
            });
}

// Each file has its own, though names may be equal without folders or differ in letter case alone.
std::vector<std::string> PathsInFolder(const std::vector<PackedFile>& files,
                                       const std::string& folder) {
    std::vector<std::string> paths;
    std::set<std::string> taken;
    for (const PackedFile& file : files) {
        const std::string name = StoredPathOf(file);
        std::string path = ResolvePathInside(folder, name);
        for (int number = 2; !path.empty() && !taken.insert(FoldCase(path)).second; number++) {
            const std::string numbered = Joined(number, " ", FileNameOfPath(name));
            path = ResolvePathInside(folder, JoinPath(FolderOfPath(name), numbered));
        }
        paths.push_back(path);
    }
    return paths;
}

// Beside the project.
DialogFlow DumpFiles(EditorProgram& program) {
    const std::string folder = ProjectFolder(CurrentSession(program).project);
    const std::vector<PackedFile> files = CurrentScene(program).packedFiles;
    const std::vector<std::string> paths = PathsInFolder(files, folder);
    if (!co_await AskToOverwrite(paths)) {
        co_return;
    }
    int written = 0;
    std::string failed;
    for (size_t i = 0; i < files.size(); i++) {
        if (!paths[i].empty() && MakeFolder(FolderOfPath(paths[i])) &&
            SaveWholeFile(paths[i], files[i].data)) {
            written++;
        } else {
            failed += Joined("\n", FileNameOfPath(files[i].path));
        }
    }
    ShowMessageText(program, Joined(written, " files dumped.",
                                    failed.empty() ? "" : "\nThese could not be written:", failed));
}

} // namespace

DialogFlow IncludedFilesDialog(EditorProgram& program, int id) {
    const std::vector<PackedFile>& files = CurrentScene(program).packedFiles;
    const auto countBefore = static_cast<int>(files.size());
    CloseUndoStep(program); // of a brush: the first edit here would close and count it
    const int stepsBefore = program.shares.Get<StepCounts>().done;
    const bool hadChanges = CurrentSession(program).project.hasChanges;
    FileChooser chooser = {program, id, WorkFolder(CurrentSession(program).project)};
    const auto rows = [&files] {
        std::vector<ListItem> items;
        for (const PackedFile& file : files) {
            items.push_back({file.path});
        }
        return items;
    };
    Form form = {.title = "Inside .OVQ Files"};
    form.rows = {
        FieldRow({ListField("Inside .OVQ FIles:", chooser.chosen, rows).Lines(14).Letters(40),
                  FieldColumn({ButtonField("Add", [&] { AddFiles(chooser); }),
                               ButtonField("Sub", [&] { RemoveChosen(chooser); }),
                               ButtonField("Update", [&] { UpdateChosen(chooser); }),
                               ButtonField("Dump", [&] { DumpFiles(program); })})}),
        InfoField("Folder:", [&chooser] { return chooser.folder; })};
    const FormAnswer answer = co_await Ask(form);
    if (!answer) {
        bool isAllUndone = true; // the oldest steps may be forgotten
        for (int steps = program.shares.Get<StepCounts>().done - stepsBefore; steps > 0; steps--) {
            isAllUndone &= UndoLastStep(program);
        }
        CurrentSession(program).project.hasChanges = hadChanges || !isAllUndone;
    }
    const int added = static_cast<int>(CurrentScene(program).packedFiles.size()) - countBefore;
    if (answer && added != 0) {
        ShowMessageText(program,
                        Joined(std::abs(added), added > 0 ? " files added." : " files deleted."));
    }
}
