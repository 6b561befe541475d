#pragma once

// The editor's window: turns what the user does into commands and draws a frame when asked.

#include <memory>
#include <string>

#include "editor/state/editor_program.h"

struct EditorWindowState;

class EditorWindow {
public:
    explicit EditorWindow(EditorProgram& program);
    ~EditorWindow();

    // False: error says why nothing can be drawn.
    [[nodiscard]] bool Open(std::string& error);

private:
    std::unique_ptr<EditorWindowState> state;
};
