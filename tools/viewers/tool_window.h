#pragma once

// The window of a small program that shows texts. It draws when something happens, and rests
// otherwise. The size of the letters is kept between runs, for all of these programs.

#include <functional>
#include <string>
#include <string_view>

#include "editor/canvas/canvas.h"
#include "editor/state/editor_input.h"
#include "engine/render/render_device.h"
#include "platform/files/program_folders.h"
#include "platform/ui/main_window.h"

struct ToolWindowEvents {
    std::function<void()> draw; // between BeginCanvas and EndCanvas; also serves the mouse
    std::function<void(const KeyEvent& event, const HeldKeys& held)> key;
    std::function<bool()> closing = [] { return true; };
};

class ToolWindow {
public:
    explicit ToolWindow(ToolWindowEvents events);
    ~ToolWindow();

    // False: the error says why nothing can be drawn. Sizes are parts of the screen's height.
    [[nodiscard]] bool Open(std::string_view title, float height, float widthOfHeight,
                            std::string& error);
    // One frame without a window. False: the error says why.
    [[nodiscard]] bool DrawWithoutWindow(int width, int height, std::string& error);
    void Close() { window.Close(); }
    void RequestFrame() { window.RequestFrame(); }
    void SetPointer(PointerShape shape) { window.SetPointer(shape); }

    PixelBox Area() const; // that is drawn into
    float PixelsPerPoint() const;

    ProgramFolders folders;
    RenderDevice device;
    Canvas canvas;
    EditorInput input;
    float zoom = 1; // 1 to 2

private:
    MainWindowEvents WindowEvents();
    void ReadEditorSettings();
    void SaveEditorSettings() const;
    [[nodiscard]] bool DrawFrame(int width, int height);

    ToolWindowEvents events;
    MainWindow window;
    bool canDraw = false;
    bool hasNews = false; // keys or the mouse, since the last frame
};
