#pragma once

// The program's window: menu bar, tool bar and below them the viewport, which the GPU draws into.
// Menus and tool bars are tables of records. Whatever carries a command's number, menu item,
// shortcut or tool button, ends in the one function MainWindowEvents::command.

#include "platform/input/keyboard.h"
#include "platform/ui/rgba_picture.h"

#include <cstdint>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// One line of a menu. The items of level n + 1 that follow an item are its sub-menu.
struct MenuItem {
    int level = 0;
    int command = 0;            // 0 without a sub-menu: a heading, or a line when there is no text
    std::string_view text = {}; // shown as it stands; underscores around a heading become a line
    std::string_view shortcut = {}; // as in "Ctrl+Shift+S"
    bool enabled = true;
    bool checked = false;
};

enum class ToolKind { Button, Toggle, Choice, Gap };

struct ToolItem {
    ToolKind kind = ToolKind::Button;
    int command = 0;
    std::string_view icon = {}; // see icons.h; empty: it shows its text
    std::string_view text = {}; // shown when the pointer rests on it, if there is one
    bool enabled = true;
    bool pressed = false; // of a toggle
};

enum class MouseAction { Move, Press, Release, Wheel, Leave };
enum class MouseButton { Left, Right, Middle, Back, Forward };

struct MouseEvent {
    MouseAction action = MouseAction::Move;
    MouseButton button = MouseButton::Left; // of Press and Release
    bool doubleClick = false;               // the second Press within the system's time
    // Pixels from the viewport's top left corner. They may lie outside of it while a button is
    // held.
    int x = 0;
    int y = 0;
    float wheel = 0; // notches; away from the user is positive
};

// What the window tells its owner. Functions may be left out.
struct MainWindowEvents {
    std::function<void(int command)> command = {};
    std::function<void(int command, int index)> choice = {}; // of a ToolKind::Choice
    // What such a list offers, asked whenever it opens. Left out: what SetToolChoices gave it.
    std::function<std::vector<std::string>(int command)> choices = {};
    std::function<void()> frame = {};                        // draw now; see RequestFrame
    std::function<void(int width, int height)> resized = {}; // the viewport, in pixels
    std::function<void(const KeyEvent&)> key = {};           // after the key table has it
    std::function<void(const MouseEvent&)> mouse = {};
    std::function<void(const std::vector<std::string>& paths)> filesDropped = {};
    std::function<void(bool active)> activated = {};
    std::function<bool()> closing = {}; // false keeps the window; else the program ends
};

// What a swap chain is made for. A window that exists in memory only has the number 0.
struct NativeWindow {
    void* connection = nullptr; // xcb_connection_t
    uint32_t window = 0;        // stays the same for the window's life
    int width = 0;              // pixels
    int height = 0;
};

enum class PointerShape {
    Arrow,
    Wait,
    SizeVertical,
    SizeHorizontal,
    SizeFalling, // from the top left to the bottom right
    SizeRising,
    Cross,
    Hand,
    Text,
    Move
};

constexpr int statusTipFrames = 70;

struct MainWindowState;

class MainWindow {
public:
    explicit MainWindow(MainWindowEvents events);
    ~MainWindow();

    void Show(bool maximized = false);
    void SetTitle(std::string_view title);
    // Sizes of the whole window, in points, at most the screen's. Before it shows, it is centred.
    void SetSize(int width, int height);
    void SetMinimumSize(int width, int height);
    void Size(int& width, int& height) const; // of the window when it isn't maximized
    bool Maximized() const;
    bool Active() const;
    void Close(); // as the user does

    // One frame event follows, however often this is called before it: after the input that waits,
    // and no sooner than the screen can show another picture. A hidden or minimised window gets its
    // frame when it shows again. Ask again inside the frame event to go on drawing.
    void RequestFrame();
    NativeWindow Viewport() const;

    KeyTable& Keys();
    // Whether a text in the viewport has the keys. Only then may input methods, such as those for
    // Chinese, take letters to compose others.
    void SetTextInput(bool isWanted);
    // Pixels from the viewport's top left corner.
    void PointerPosition(int& x, int& y) const;
    void MovePointer(int x, int y);
    // Where the user has moved it from there, as if the window had stayed in its place: some move
    // while they are restored.
    void SteeringPointerPosition(int& x, int& y) const;
    bool MovesHiddenPointerOnly() const; // XWayland does, and the next movement undoes others
    bool ReachesPointer() const;         // XWayland doesn't while it is outside of the windows
    void SetPointer(PointerShape shape);
    void SetPointer(const RgbaPicture& picture, int hotX, int hotY);
    void ShowPointer(bool isShown); // over the viewport, in whatever shape

    void SetMenu(std::span<const MenuItem> items);
    // These change every item of the menu bar that has the command.
    void SetMenuText(int command, std::string_view text);
    void SetMenuEnabled(int command, bool enabled);
    // Opens a menu at the pointer, moved by an offset in pixels.
    void ShowContextMenu(std::span<const MenuItem> items, int offsetX = 0, int offsetY = 0);

    void SetToolBar(std::span<const ToolItem> items);
    void SetToolEnabled(int command, bool enabled);
    void SetToolPressed(int command, bool pressed);
    bool ToolEnabled(int command) const;
    bool ToolPressed(int command) const;
    // Its middle, in pixels from the viewport's top left corner, so above it. False: it isn't seen.
    bool ToolPosition(int command, int& x, int& y) const;
    void SetToolChoices(int command, const std::vector<std::string>& texts, int selected = 0);

    // The status tip: a small text that follows the pointer for this many sixtieths of a second; 0:
    // until the next click or key. It goes when a dialog opens. No frames need to be drawn for it.
    void ShowTip(std::string_view text, int frames = statusTipFrames);
    void HideTip();
    bool TipShown() const;

    // The window's picture as on screen; the viewport is empty unless the window has a display.
    RgbaPicture Photograph();

private:
    std::unique_ptr<MainWindowState> state;
};
