// The editor's program:  brackfen [--still] [--picture FILE [--size WIDTHxHEIGHT]] [project file]
//
// --still     the view doesn't turn by itself
// --picture   draws the view into a PNG file, without a window, and ends

#include <cstdio>
#include <string>
#include <string_view>

#include "editor/projects/project_opening.h"
#include "editor/projects/scene_tabs.h"
#include "editor/shell/editor_window.h"
#include "editor/shell/picture_run.h"
#include "editor/state/editor_program.h"
#include "editor/viewport/object_view.h"
#include "platform/basics/text_numbers.h"
#include "platform/ui/application.h"
#include "platform/ui/messages.h"

namespace {

struct CommandLine {
    std::string project; // empty: none
    PictureRun picture;  // without a path: open the window
    bool still = false;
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
            line.understood = line.picture.width > 0 && line.picture.height > 0;
        } else if (argument == "--help" || argument == "-h") {
            line.help = true;
        } else if (argument == "--still") {
            line.still = true;
        } else if (!argument.starts_with("-") && line.project.empty()) {
            line.project = PathFromCommandLine(argument);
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
                     "Usage: brackfen [--still] [--picture FILE [--size WIDTHxHEIGHT]] "
                     "[project file]\n");
        return line.help ? 0 : 2;
    }
    if (const std::string problem = line.picture.path.empty() ? DisplayProblem() : "";
        !problem.empty()) {
        std::fprintf(stderr, "%s\n", problem.c_str());
        return 1;
    }
    EditorProgram program;
    program.folders = FindProgramFolders();
    CreateScene(program);
    CurrentSession(program).editor->view->turning = !line.still;
    std::string error;
    if (!line.picture.path.empty()) {
        line.picture.project = line.project;
        const bool drawn = DrawViewToFile(program, line.picture, error);
        std::fprintf(stderr, "%s", drawn ? "" : (error + "\n").c_str());
        return drawn ? 0 : 1;
    }

    Application application("Brackfen");
    EditorWindow window(program);
    if (!window.Open(error)) {
        ShowMessage({.text = error}, [](int) { QuitApplication(1); });
    } else if (!line.project.empty()) {
        OpenProjectFiles(program, {line.project});
    }
    return application.Run();
}
