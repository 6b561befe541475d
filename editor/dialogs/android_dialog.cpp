#include "editor/dialogs/android_dialog.h"

#include <algorithm>

#include "editor/dialog_kit/file_browser.h"
#include "editor/dialog_kit/progress_dialog.h"
#include "editor/dialogs/picture_dialogs.h"
#include "editor/projects/project_reports.h"
#include "editor/state/desktop.h"
#include "editor/state/editor_program.h"
#include "engine/android/android_package.h"
#include "engine/session/session.h"
#include "platform/basics/joined_text.h"
#include "platform/files/files.h"
#include "platform/files/path_names.h"
#include "platform/jobs/run_in_memory.h"
#include "platform/ui/application.h"

namespace {

constexpr const char* gamePatterns =
    "*.OVQ *.BANK *.TXT *.DAT *.SHD *.OGG *.WAV *.MOD *.XM *.S3M *.ZIK *.ERL";

// While the dialog is open.
struct ApkDialog {
    EditorProgram& program;
    std::string folder; // the last one that files came from
    AndroidPackage package = {};
    std::string startingFile = {}; // "level1.ovq"
    std::vector<int> chosen = {};
    int orientation = 1; // 0 portrait, 1 landscape
};

// The program's share, while a package is made.
struct ApkBuild {
    ProgressDialog progress;
    Job job;
};

PackagingFolders FoldersOf(const EditorProgram& program) {
    return {ResolvePath("generateapk", program.folders.program),
            ResolvePath("GenerateAPK", program.folders.data),
            ResolvePath("apk", program.folders.data)};
}

DialogFlow AddFiles(ApkDialog& dialog) {
    FileQuestion question = {.choice = FileChoice::OpenSeveral,
                             .title = "Add files to the package",
                             .folder = dialog.folder,
                             .patterns = gamePatterns,
                             .buttons = {"Add"}};
    const FileAnswer answer = co_await Ask(question);
    dialog.folder = answer.folder;
    std::vector<std::string>& files = dialog.package.files;
    for (const std::string& path : answer.paths) {
        if (std::ranges::find(files, path) == files.end()) {
            files.push_back(path);
        }
        if (dialog.startingFile.empty() && FileExtensionUpper(path) == "OVQ") {
            dialog.startingFile = FileNameOfPath(path);
        }
    }
}

void RemoveChosen(ApkDialog& dialog) {
    std::vector<std::string>& files = dialog.package.files;
    std::ranges::sort(dialog.chosen, std::greater());
    for (const int row : dialog.chosen) {
        if (row >= 0 && row < std::ssize(files)) {
            if (FileNameOfPath(files[row]) == dialog.startingFile) {
                dialog.startingFile.clear();
            }
            files.erase(files.begin() + row);
        }
    }
    dialog.chosen.clear();
}

DialogFlow ChoosePicture(EditorProgram& program, std::string& path) {
    if (const auto chosen = co_await AskForPictureFile(program)) {
        path = *chosen;
    }
}

void ShowEnd(EditorProgram& program, bool isBuilt, const std::string& error) {
    CloseProgressDialog(program.shares.Get<ApkBuild>().progress);
    if (!error.empty()) {
        ShowMessageText(program, error);
    } else if (isBuilt) {
        const std::string folder = FoldersOf(program).output;
        OpenOutside(program, folder, "The package is in " + folder);
    }
}

void StartBuild(EditorProgram& program, const AndroidPackage& package) {
    ApkBuild& build = program.shares.Get<ApkBuild>();
    OpenProgressDialog(build.progress, {.caption = "Generate APK...",
                                        .hasText = true,
                                        .cancelled = [&build] { build.job.Cancel(); }});
    const auto progress = [&program](std::string_view step, float part) {
        RunOnInterfaceThread([&program, text = std::string(step), part] {
            SetProgressWithText(program.shares.Get<ApkBuild>().progress, text, part);
        });
    };
    build.job = StartThread([&program, package, progress](JobControl& control) {
        std::string error;
        bool isBuilt = false;
        if (!RunInMemory([&] {
                isBuilt =
                    BuildAndroidPackage(package, FoldersOf(program), progress, control, error);
            })) {
            error = "There is not enough memory.";
        }
        RunOnInterfaceThread([&program, isBuilt, error] { ShowEnd(program, isBuilt, error); });
    });
}

} // namespace

DialogFlow AndroidBuildDialog(EditorProgram& program) {
    if (!HasBasePackage(FoldersOf(program))) {
        ShowMessageText(program, "You must install Build APK for Android compilation.");
        co_return;
    }
    ApkDialog dialog = {program, WorkFolder(CurrentSession(program).project)};
    AndroidPackage& package = dialog.package;
    const auto rows = [&package] {
        std::vector<ListItem> items;
        for (const std::string& file : package.files) {
            items.push_back({std::string(FileNameOfPath(file))});
        }
        return items;
    };
    Form form = {.title = "Android .APK Compilation"};
    form.rows = {
        FieldRow({ListField("APK FIles:", dialog.chosen, rows).Lines(10).Letters(40),
                  FieldColumn({ButtonField("Add", [&] { AddFiles(dialog); }),
                               ButtonField("Sub", [&] { RemoveChosen(dialog); })})}),
        TextField("File name of the .APK file:", package.name),
        TextField("Starting .OVQ:", dialog.startingFile),
        FieldRow({TextField("Splash screen file name:", package.splashPicture),
                  ButtonField("...", [&] { ChoosePicture(program, package.splashPicture); })}),
        FieldRow({TextField("Icon file name:", package.iconPicture),
                  ButtonField("...", [&] { ChoosePicture(program, package.iconPicture); })}),
        TextField("Company name:", package.company),
        ChoiceField("Orientation", dialog.orientation, {"Portrait", "Landscape"}),
        FieldRow({WholeField("Version code", package.versionCode),
                  TextField("Version name", package.versionName)})};
    form.buttons = {"Generate .APK"};
    if (!co_await Ask(form)) {
        co_return;
    }
    package.name = package.name.substr(0, package.name.find('.', 1));
    package.startingProject = StartingProjectName(dialog.startingFile);
    package.isPortrait = dialog.orientation == 0;
    if (const std::string problem = PackageProblem(package); !problem.empty()) {
        ShowMessageText(program, problem);
        co_return;
    }
    if (!co_await AskQuestion("Attention", UnsavedLevelsQuestion(program, package.files),
                              "Generate anyway")) {
        co_return;
    }
    StartBuild(program, package);
}
