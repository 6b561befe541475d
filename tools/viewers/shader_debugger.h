#pragma once

// Edits one effect file. Above stands the source, below what the compilers say about it: a while
// after each edit whether the text is understood, and on F7 whether shaders can be made of it.

#include <functional>
#include <string>

#include "editor/code/panes/text_pane.h"
#include "editor/dialog_kit/known_files.h"
#include "platform/ui/application.h"
#include "tools/viewers/tool_window.h"

// For which hardware the effect is compiled.
enum class ShaderModel { Four, Five };

class ShaderDebugger {
public:
    ShaderDebugger(std::string sourcePath, ShaderModel model);

    // False: the error says why there is no window.
    [[nodiscard]] bool Open(std::string& error);
    [[nodiscard]] bool DrawWithoutWindow(int width, int height, std::string& error) {
        return window.DrawWithoutWindow(width, height, error);
    }
    void PressKey(const KeyEvent& event, const HeldKeys& held);

    void CheckEffectSyntax();
    void CompileEditedEffect();
    // Asks before it replaces what another program has written meanwhile. The message says what has
    // become of it.
    DialogFlow SaveSource(std::function<void()> saved = {});
    void ShowVerdict(); // again, after another message
    bool HasUnsavedText() const { return source.document.revision != savedRevision; }

    ToolWindow window;
    TextEditor source, message;
    int errorLine = -1; // of the source, counted from 0; -1: none

private:
    void ShowMessageText(std::string_view text, bool goes);
    void Draw();
    bool MayClose();

    KnownFile file;
    bool isUtf8 = false; // the file
    ShaderModel model;
    std::string verdict;     // what was found out last about the text; at first the help
    int savedRevision = 0;   // as it is in the file
    int checkedRevision = 0; // as it was when it was last checked or is going to be
    TextPane sourcePane, messagePane;
    Timer checkTimer, messageTimer;
    bool losesText = false; // the user agreed to that
};
