// The editor's program:  brackfen [--picture FILE] [project file]

#include <cstdio>
#include <string>
#include <string_view>

#include "editor/shell/editor_state.h"
#include "editor/shell/editor_window.h"
#include "editor/shell/picture_run.h"
#include "platform/ui/application.h"
#include "platform/ui/messages.h"

namespace {

struct CommandLine {
    std::string project; // empty: none
    std::string picture; // draw into this file and end; empty: open the window
    bool understood = true;
};

CommandLine ReadCommandLine(int argumentCount, char** arguments) {
    CommandLine line;
    for (int i = 1; i < argumentCount; i++) {
        const std::string_view argument = arguments[i];
        if (argument == "--picture" && i + 1 < argumentCount) {
            line.picture = PathFromCommandLine(arguments[++i]);
        } else if (!argument.starts_with("-") && line.project.empty()) {
            line.project = PathFromCommandLine(argument);
        } else {
            line.understood = false;
        }
    }
    return line;
}

int DrawPicture(Session& session, const std::string& path) {
    std::string error;
    if (!DrawViewToFile(session, {.path = path}, error)) {
        std::fprintf(stderr, "%s\n", error.c_str());
        return 1;
    }
    return 0;
}

} // namespace

int main(int argumentCount, char** arguments) {
    const CommandLine line = ReadCommandLine(argumentCount, arguments);
    if (!line.understood) {
        std::fprintf(stderr, "Usage: brackfen [--picture FILE] [project file]\n");
        return 2;
    }
    Session session;
    session.folders = FindProgramFolders();
    session.editor = std::make_shared<EditorState>();
    if (!line.picture.empty()) {
        return DrawPicture(session, line.picture);
    }

    Application application("Brackfen");
    EditorWindow window(session);
    std::string error;
    if (!window.Open(error)) {
        ShowMessage({.text = error}, [](int) { QuitApplication(1); });
    } else if (!line.project.empty()) {
        ShowMessage({.text = "This version can't open projects yet: " + line.project});
    }
    return application.Run();
}
