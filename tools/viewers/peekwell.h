#pragma once

// Shows the scripts of a project, one at a time, in an editor. What is typed stays in memory.

#include <array>
#include <string>
#include <vector>

#include "editor/code/panes/script_pane.h"
#include "editor/state/script_errors.h"
#include "engine/script/context.h"
#include "tools/viewers/tool_window.h"

class Peekwell {
public:
    explicit Peekwell(std::string projectPath);

    // False: the error says why there is no window.
    [[nodiscard]] bool Open(std::string& error);
    [[nodiscard]] bool DrawWithoutWindow(int width, int height, std::string& error) {
        return window.DrawWithoutWindow(width, height, error);
    }
    // F1 shows the next script, and after the last one the first.
    void PressKey(const KeyEvent& event, const HeldKeys& held);

    ToolWindow window;
    TextEditor editor;
    ScriptPane view;

private:
    void ShowText(int index);
    void Draw();

    std::string projectPath;
    std::array<std::string, 4> texts;
    std::vector<ScriptErrorLine> problems; // of reading the project
    int shownText = 0;
    ScriptState script; // knows the engine's functions
    ScriptOutline outline;
    double flashStart = -1; // clock; another text has come
};
