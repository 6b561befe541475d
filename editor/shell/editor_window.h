#pragma once

// The editor's window, from the splash to the shutdown. It hands the user's input on, and after it
// draws a frame and runs the commands that were posted. While nothing moves, nothing runs.

#include <optional>
#include <string>
#include <vector>

#include "editor/state/editor_program.h"
#include "platform/ui/main_window.h"

struct StartOptions {
    std::vector<std::string> files = {}; // opened like dropped ones
    bool quiet = false; // without the splash, the advices and the check for updates
};

class EditorWindow {
public:
    explicit EditorWindow(EditorProgram& program);
    ~EditorWindow();

    // False: error says why nothing can be drawn.
    [[nodiscard]] bool Open(const StartOptions& options, std::string& error);

private:
    MainWindowEvents Events();
    void FillWindow();
    bool PrepareDevice(std::string& error);
    void RunPass();
    void RememberSize();
    // False: a film could not be saved, which the user is told.
    bool EndWork();
    // False: the user is asked first, because changes would be lost, or has to be told something.
    bool MayClose();

    EditorProgram& program;
    MainWindow window;
    std::optional<StartOptions> start; // until the first frame
    bool offersLostWork = false;       // when no dialog is open any more
    bool greets = false;               // after that
    bool canDraw = false;
    bool isInPass = false;
    bool losesChanges = false; // the user agreed to that
};
