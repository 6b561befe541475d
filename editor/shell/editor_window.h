#pragma once

// The editor's window: turns what the user does into commands and draws a frame when asked.

#include <memory>
#include <string>

#include "engine/session/session.h"

struct EditorWindowState;

class EditorWindow {
public:
    explicit EditorWindow(Session& session);
    ~EditorWindow();

    // False: error says why nothing can be drawn.
    [[nodiscard]] bool Open(std::string& error);

private:
    std::unique_ptr<EditorWindowState> state;
};
