#include "editor/dialog_kit/file_browser.h"
#include "editor/dialogs/model_dialogs.h"
#include "editor/history/run_edit.h"
#include "editor/state/editor_program.h"
#include "engine/edit/core/workbench.h"
#include "engine/edit/files/bank_import.h"
#include "engine/edit/files/model_placing.h"
#include "engine/session/session.h"
#include "platform/files/files.h"

namespace {

// Files up to this size are read at a single click; larger ones would hold up browsing.
constexpr int64_t largestPreviewedFile = 8 << 20;

// The program's share: what the dialogs keep from one time to the next.
struct ImportMemory {
    std::string folder; // empty: the project's
    bool importTextures = true;
    bool nameMatching = false;
};

// What an open importer knows of the chosen file.
struct Importer {
    EditorProgram& program;
    ModelImportOptions options = {};
    std::string path = {};
    std::shared_ptr<ModelImport> model = {}; // null: it isn't read yet
    std::vector<int> chosen = {};            // places in its names
};

std::string StartFolder(EditorProgram& program) {
    const std::string& last = program.shares.Get<ImportMemory>().folder;
    return last.empty() ? WorkFolder(CurrentSession(program).project) : last;
}

std::string ModelPatterns(bool forBank) {
    std::string patterns = "*.OVQ";
    for (const std::string_view ending : ModelFileEndings()) {
        if (!forBank || (ending != "ERL" && ending != "XYZUV")) {
            patterns += " *." + std::string(ending);
        }
    }
    return patterns;
}

// All of the model is chosen at first.
void ReadChosenFile(Importer& importer) {
    if (importer.model != nullptr || importer.path.empty()) {
        return;
    }
    SetWaitCursor(importer.program);
    const ImportOptions reading =
        ReadingOptions(*CurrentSession(importer.program).workbench, importer.options);
    importer.model = std::make_shared<ModelImport>(ReadModelOrProject(importer.path, reading));
    importer.chosen = WholeModelNames(*importer.model);
}

void ChooseFile(Importer& importer, const std::string& path) {
    importer.path = path;
    importer.model = nullptr;
    importer.chosen.clear();
    if (FileSize(path).value_or(0) <= largestPreviewedFile) {
        ReadChosenFile(importer);
    }
}

// False: the file was refused, and the user is told.
bool ReadOrTell(Importer& importer) {
    ReadChosenFile(importer);
    if (importer.model != nullptr && !importer.model->error.empty()) {
        ShowMessageText(importer.program, importer.model->error);
        return false;
    }
    return true;
}

std::vector<ListItem> NameItems(const Importer& importer) {
    std::vector<ListItem> items;
    if (importer.model != nullptr) {
        for (const ImportName& name : importer.model->names) {
            items.push_back({.text = name.text});
        }
    }
    return items;
}

std::string Summary(const Importer& importer) {
    if (importer.model == nullptr) {
        return importer.path.empty() ? "" : "Double-click to list its objects.";
    }
    if (!importer.model->error.empty()) {
        return "This file can't be imported.";
    }
    return std::to_string(importer.chosen.size()) + " of " +
           std::to_string(importer.model->names.size()) + " selected";
}

void ChooseAll(Importer& importer) {
    if (ReadOrTell(importer) && importer.model != nullptr) {
        importer.chosen = WholeModelNames(*importer.model);
    }
}

// The importer outlives the dialog.
FileQuestion ImporterQuestion(Importer& importer, bool forBank) {
    return {.title = forBank ? "Mesh Importer Bank" : "Mesh Importer",
            .folder = StartFolder(importer.program),
            .patterns = ModelPatterns(forBank),
            .buttons = {"Import"},
            .options = {ListField("", importer.chosen, [&importer] { return NameItems(importer); })
                            .Lines(11)
                            .Letters(32),
                        InfoField("", [&importer] { return Summary(importer); }),
                        FieldRow({ButtonField("All", [&importer] { ChooseAll(importer); })})},
            .selected = [&importer](const std::string& path) { ChooseFile(importer, path); },
            .activated = [&importer](const std::string&) { ReadOrTell(importer); },
            .accepts =
                [&importer](const FileAnswer& answer) {
                    if (answer.paths.front() != importer.path) {
                        ChooseFile(importer, answer.paths.front());
                    }
                    if (importer.model == nullptr) {
                        return true;
                    }
                    if (!ReadOrTell(importer)) {
                        return false;
                    }
                    if (importer.chosen.empty()) {
                        ShowMessageText(importer.program, nothingToDoMessage);
                    }
                    return !importer.chosen.empty();
                }};
}

void AddImportOptions(FileQuestion& question, Importer& importer) {
    ModelImportOptions& options = importer.options;
    const auto chooseVeryAll = [&importer] {
        ChooseAll(importer);
        importer.options.importTextures = true;
    };
    // The option changes how OBJ files are read.
    const auto readAgain = [&importer] {
        if (importer.model != nullptr && FileExtensionUpper(importer.path) == "OBJ") {
            const std::vector<int> chosen = importer.chosen;
            importer.model = nullptr;
            ReadChosenFile(importer);
            importer.chosen = chosen;
        }
    };
    question.options.back().fields.push_back(ButtonField("Very All", chooseVeryAll));
    question.options.insert(
        question.options.end(),
        {CheckField("Import Textures", options.importTextures),
         CheckField("Preserve indices", options.importPreserveIndices),
         CheckField("Merge All", options.importMergeAll).OnChange([&options] {
             options.importToAdded = false;
         }),
         CheckField("Added", options.importToAdded).OnChange([&options] {
             options.importMergeAll = false;
         }),
         CheckField("Name Matching", options.nameMatching).OnChange(readAgain)});
}

} // namespace

DialogFlow MeshImporterDialog(EditorProgram& program, int id) {
    ImportMemory& memory = program.shares.Get<ImportMemory>();
    Importer importer = {
        program, {.importTextures = memory.importTextures, .nameMatching = memory.nameMatching}};
    FileQuestion question = ImporterQuestion(importer, false);
    AddImportOptions(question, importer);
    if (const FileAnswer answer = co_await Ask(question)) {
        memory = {answer.folder, importer.options.importTextures, importer.options.nameMatching};
        RunEdit(program, id, [importer](Edit& edit) {
            if (importer.model == nullptr) {
                return ImportWholeModels(edit, {importer.path}, importer.options);
            }
            SelectImportNames(*importer.model, importer.chosen);
            return Import3DWithTextures(edit, importer.path, importer.model, importer.options);
        });
    }
}

DialogFlow MeshImporterBankDialog(EditorProgram& program, int id, int bank) {
    CurrentSession(program).workbench->banks->bankChoice = bank;
    Importer importer = {program};
    FileQuestion question = ImporterQuestion(importer, true);
    const FileAnswer answer = co_await Ask(question);
    if (answer && ReadOrTell(importer)) {
        program.shares.Get<ImportMemory>().folder = answer.folder;
        SelectImportNames(*importer.model, importer.chosen);
        RunEdit(program, id, [importer, bank](Edit& edit) {
            return ImportBankObjects(edit, importer.path, *importer.model, bank);
        });
    }
}

DialogFlow ImportMultipleObjDialog(EditorProgram& program, int id) {
    FileQuestion question = {.choice = FileChoice::OpenSeveral,
                             .title = "Import Multiple .Obj",
                             .folder = StartFolder(program),
                             .patterns = "*.OBJ",
                             .buttons = {"Import Selected"}};
    if (const FileAnswer answer = co_await Ask(question)) {
        ImportMemory& memory = program.shares.Get<ImportMemory>();
        memory.folder = answer.folder;
        RunEdit(program, id, [answer, memory](Edit& edit) {
            return ImportWholeModels(edit, {answer.paths.rbegin(), answer.paths.rend()},
                                     {.nameMatching = memory.nameMatching});
        });
    }
}

void BeginImportsIn(EditorProgram& program, const std::string& folder) {
    program.shares.Get<ImportMemory>().folder = folder;
}

void ImportDroppedModels(EditorProgram& program, const std::vector<std::string>& paths) {
    RunEdit(program, importCommandId,
            [paths](Edit& edit) { return ImportObjectFiles(edit, paths); });
}
