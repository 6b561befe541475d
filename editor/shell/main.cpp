// The editor's program:  brackfen [--quiet] [--picture FILE [--size WIDTHxHEIGHT]] [file]
//
// --quiet     starts without the splash and the advices
// --picture   draws what the window would show below its bars into a PNG file, and ends

#include <cstdio>
#include <cstdlib>
#include <string>
#include <string_view>

#include "editor/projects/scene_tabs.h"
#include "editor/projects/temporary_backups.h"
#include "editor/shell/editor_window.h"
#include "editor/shell/picture_run.h"
#include "editor/state/editor_program.h"
#include "editor/state/settings_file.h"
#include "platform/basics/text_numbers.h"
#include "platform/ui/application.h"
#include "platform/ui/messages.h"

namespace {

struct CommandLine {
    std::string file;   // empty: none
    PictureRun picture; // without a path: open the window
    bool quiet = false;
    bool help = false;
    bool understood = true;
};

CommandLine ReadCommandLine(int argumentCount, char** arguments) {
    CommandLine line;
    for (int i = 1; i < argumentCount; i++) {
        const std::string_view argument = arguments[i];
        if (argument == "--picture" && i + 1 < argumentCount) {
            line.picture.path = PathFromCommandLine(arguments[++i]);
        } else if (argument == "--size" && i + 1 < argumentCount) {
            std::string_view size = arguments[++i];
            line.picture.width = TakeInt(size).value_or(0);
            size.remove_prefix(size.empty() ? 0 : 1);
            line.picture.height = TakeInt(size).value_or(0);
            line.understood &= line.picture.width > 0 && line.picture.height > 0;
        } else if (argument == "--help" || argument == "-h") {
            line.help = true;
        } else if (argument == "--quiet") {
            line.quiet = true;
        } else if (!argument.starts_with("-") && line.file.empty()) {
            line.file = PathFromCommandLine(argument);
        } else {
            line.understood = false;
        }
    }
    return line;
}

} // namespace

int main(int argumentCount, char** arguments) {
    CommandLine line = ReadCommandLine(argumentCount, arguments);
    if (line.help || !line.understood) {
        std::fprintf(line.help ? stdout : stderr,
                     "Usage: brackfen [--quiet] [--picture FILE [--size WIDTHxHEIGHT]] "
                     "[file]\n");
        return line.help ? 0 : 2;
    }
    const bool needsWindow = line.picture.path.empty();
    if (const std::string problem = DisplayProblem(); !problem.empty()) {
        if (needsWindow) {
            std::fprintf(stderr, "%s\n", problem.c_str());
            return 1;
        }
        setenv("QT_QPA_PLATFORM", "offscreen", 1); // the picture has texts in the windows' font
    }
    EditorProgram program;
    program.folders = FindProgramFolders();
    LoadEditorSettings(program);
    CreateScene(program);
    Application application("Brackfen");
    std::string error;
    if (!needsWindow) {
        line.picture.file = line.file;
        const bool drawn = DrawViewToFile(program, line.picture, error);
        std::fprintf(stderr, "%s", drawn ? "" : (error + "\n").c_str());
        return drawn ? 0 : 1;
    }

    EditorWindow window(program);
    StartOptions options = {.quiet = line.quiet};
    if (!line.file.empty()) {
        options.files = {line.file};
    }
    if (!window.Open(options, error)) {
        ShowMessage({.text = error}, [](int) { QuitApplication(1); });
    }
    SetTerminationHandler([&program] {
        LeaveTemporaryBackups(program);
        QuitApplication();
    });
    return application.Run();
}
