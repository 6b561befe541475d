#include "editor/panels/floating_windows.h"

#include <algorithm>
#include <cmath>
#include <optional>
#include <utility>

#include "editor/history/undo_history.h"
#include "editor/panel_kit/panel_column.h"
#include "editor/panels/mapping_window.h"
#include "editor/state/active_modes.h"
#include "editor/state/editor_program.h"
#include "editor/tools/spray_tool.h"
#include "platform/basics/joined_text.h"

namespace {

constexpr float titleRows = 1.3f;
constexpr size_t longestActionList = 32;
constexpr float actionPoints = 12; // height of a line

// ---- The undo steps

float ScaleOfActionList(const EditorProgram& program) {
    constexpr float margins = 10;
    const EditorLayout& layout = program.layout;
    const float title = titleRows * CurrentPanelMetrics(program).rowHeight;
    return ScaleWithin(program, actionPoints * longestActionList,
                       static_cast<float>(layout.screenHeight - layout.viewTop) - title - margins);
}

Vec2 ActionListSize(EditorProgram& program) {
    constexpr float widthOfScreen = 0.19f;
    return {std::round(widthOfScreen * static_cast<float>(program.layout.screenWidth)),
            std::floor(actionPoints * ScaleOfActionList(program)) * longestActionList};
}

void DrawActionList(EditorProgram& program, Canvas& canvas, const PixelBox& body,
                    const WindowMouse&) {
    constexpr float padding = 5, smallText = 0.85f;
    TextStyle style = PanelTextStyle({.interfaceScale = ScaleOfActionList(program)});
    style.pixels = static_cast<int>(smallText * static_cast<float>(style.pixels));
    PixelBox line = Inset(body, padding, 0);
    line.height /= longestActionList;
    const std::vector<int> steps = UndoStepIds(program);
    for (size_t i = 0; i < std::min(steps.size(), longestActionList); i++) {
        const std::string_view label = program.shares.Get<UndoStepLabels>().labelOf(steps[i]);
        DrawLabel(canvas, line,
                  Joined(label.empty() ? "OUZACALOMNITOUTATON" : label, "(", steps[i], ")"), style,
                  Look::muted);
        line.y += line.height;
    }
}

// ---- All windows

struct FloatingWindow {
    std::string_view title;
    bool EditorModes::*isOpen;
    Vec2 (*size)(EditorProgram&); // of its body
    void (*draw)(EditorProgram&, Canvas&, const PixelBox& body, const WindowMouse&);
};

// By their ids.
constexpr FloatingWindow floatingWindows[floatingWindowCount] = {
    {"Mapping Edition", &EditorModes::mapperEditMode, MappingWindowSize, DrawMappingWindow},
    {"Action List", &EditorModes::actionListShown, ActionListSize, DrawActionList},
    {"Spray Colors", &EditorModes::sprayMode, PaintWindowSize, DrawPaintWindow},
};

struct WindowBoxes {
    PixelBox title, close, body;
};

// Where they first open: side by side.
std::array<Vec2, floatingWindowCount> FirstPositions(EditorProgram& program) {
    const auto width = static_cast<float>(program.layout.screenWidth),
               height = static_cast<float>(program.layout.screenHeight);
    const float line =
        1.3f * static_cast<float>(PanelTextStyle(CurrentPanelMetrics(program)).pixels);
    std::array<Vec2, floatingWindowCount> positions;
    positions[mappingWindow] = {0.01f * width, 0.19f * height - 3.5f * line - 1};
    positions[actionListWindow] = {0.65f * width - 0.5f * line, 0.025f * height + line};
    positions[paintWindow] = {0.01f * width, 0.035f * height};
    return positions;
}

WindowBoxes PlaceWindow(EditorProgram& program, FloatingWindows& windows, FloatingWindowId id) {
    constexpr float margin = 5;
    const EditorLayout& layout = program.layout;
    const Vec2 size = floatingWindows[id].size(program);
    const float title = std::round(titleRows * CurrentPanelMetrics(program).rowHeight);
    Vec2& position = windows.positions[id];
    position.x = std::max(
        std::min(position.x, static_cast<float>(layout.viewportWidth) - size.x - margin), margin);
    position.y =
        std::max(std::min(position.y, static_cast<float>(layout.screenHeight) - size.y - margin),
                 static_cast<float>(layout.viewTop) + title + margin);
    return {{position.x, position.y - title, size.x, title},
            {position.x + size.x - title, position.y - title, title, title},
            {position.x, position.y, size.x, size.y}};
}

void DrawFrame(EditorProgram& program, Canvas& canvas, const WindowBoxes& boxes,
               std::string_view caption) {
    constexpr float padding = 5, shadowAlpha = 0.25f;
    const PixelBox whole = {boxes.title.x, boxes.title.y, boxes.title.width,
                            boxes.title.height + boxes.body.height};
    const TextStyle style = PanelTextStyle(CurrentPanelMetrics(program));
    const bool isOnClose = Contains(boxes.close, static_cast<float>(program.input.mouseX),
                                    static_cast<float>(program.input.mouseY));
    FillBox(canvas, {whole.x + padding, whole.y + padding, whole.width, whole.height}, {}, padding,
            shadowAlpha);
    FillFramedBox(canvas, whole, Look::titleBar, {}, 0);
    DrawLabel(canvas, Inset(boxes.title, padding, 0), caption, style, Look::muted);
    DrawLabel(canvas, boxes.close, "<", style, isOnClose ? Look::text : Look::faint,
              TextAlign::Centre);
}

void DragWindow(EditorProgram& program, FloatingWindows& windows, Vec2 pointer) {
    if (windows.dragged != noFloatingWindow) {
        windows.positions[windows.dragged] += pointer - windows.windowDragLast;
        RequestFrame(program);
    }
    windows.windowDragLast = pointer;
    if (!program.input.mouseButtons[windows.isRightHeld ? rightButton : leftButton]) {
        windows.dragged = windows.held = noFloatingWindow;
        windows.isRightHeld = false;
    }
}

// The window in front of the others that is under the pointer takes the mouse.
WindowMouse UseMouse(EditorProgram& program, FloatingWindows& windows, FloatingWindowId id,
                     const WindowBoxes& boxes, Vec2 pointer) {
    EditorInput& input = program.input;
    const auto isOn = [&](const PixelBox& box) { return Contains(box, pointer.x, pointer.y); };
    const bool isFree = !input.panelMouseCapture && windows.dragged == noFloatingWindow &&
                        (windows.held == noFloatingWindow || windows.held == id);
    WindowMouse mouse = {.pointer = pointer, .isOver = isFree && isOn(boxes.body)};
    const bool isOnTitle = isFree && isOn(boxes.title);
    if ((mouse.isOver || isOnTitle) && std::exchange(input.pressed[leftButton], false)) {
        mouse.pressed = mouse.isOver;
        windows.floatingWindowRaiseRequest = id;
        if (isOnTitle && isOn(boxes.close)) {
            CurrentEditor(program).modes.*floatingWindows[id].isOpen = false;
        } else if (input.mouseButtons[leftButton]) {
            (isOnTitle ? windows.dragged : windows.held) = id;
        }
        RequestFrame(program);
    }
    if (mouse.isOver && std::exchange(input.pressed[rightButton], false)) {
        mouse.rightPressed = true;
        windows.held = id;
        windows.isRightHeld = true;
    }
    mouse.held = windows.held == id && !windows.isRightHeld;
    mouse.rightHeld = windows.held == id && windows.isRightHeld;
    input.panelMouseCapture = input.panelMouseCapture || mouse.isOver || isOnTitle ||
                              windows.held == id || windows.dragged != noFloatingWindow;
    return mouse;
}

} // namespace

float ScaleWithin(const EditorProgram& program, float points, float pixels) {
    return std::min(CurrentPanelMetrics(program).interfaceScale, pixels / points);
}

void FloatingWindowPush(FloatingWindows& windows, FloatingWindowId id) {
    auto& order = windows.floatingWindowOrder;
    if (std::ranges::count(order, id) == 0) {
        order = {id, order[0], order[1]};
    }
}

void FloatingWindowRemove(FloatingWindows& windows, FloatingWindowId id) {
    auto& order = windows.floatingWindowOrder;
    std::fill(std::remove(order.begin(), order.end(), id), order.end(), noFloatingWindow);
}

void FloatingWindowApplyRaise(FloatingWindows& windows) {
    auto& order = windows.floatingWindowOrder;
    const FloatingWindowId id = std::exchange(windows.floatingWindowRaiseRequest, noFloatingWindow);
    if (const auto found = std::ranges::find(order, id);
        id != noFloatingWindow && found != order.end()) {
        std::swap(*found, order.front());
    }
}

void DrawFloatingWindows(EditorProgram& program) {
    if (InAnyMode(program, Mode::Game)) {
        return;
    }
    FloatingWindows& windows = program.shares.Get<FloatingWindows>();
    if (!std::exchange(windows.arePlaced, true)) {
        windows.positions = FirstPositions(program);
    }
    const EditorModes& modes = CurrentEditor(program).modes;
    for (int i = 0; i < floatingWindowCount; i++) {
        const FloatingWindow& window = floatingWindows[i];
        const bool isOpen = modes.*window.isOpen;
        (isOpen ? FloatingWindowPush : FloatingWindowRemove)(windows,
                                                             static_cast<FloatingWindowId>(i));
    }
    if (!modes.sprayMode) {
        FinishSpraying(program);
    }

    const Vec2 pointer = {static_cast<float>(program.input.mouseX),
                          static_cast<float>(program.input.mouseY)};
    DragWindow(program, windows, pointer);
    std::array<std::pair<WindowBoxes, WindowMouse>, floatingWindowCount> placed;
    const auto order = windows.floatingWindowOrder;
    for (size_t i = 0; i < order.size() && order[i] != noFloatingWindow; i++) {
        const WindowBoxes boxes = PlaceWindow(program, windows, order[i]);
        placed[i] = {boxes, UseMouse(program, windows, order[i], boxes, pointer)};
    }
    Canvas& canvas = program.shares.Get<Canvas>();
    for (size_t i = order.size(); i-- > 0;) {
        if (order[i] != noFloatingWindow) {
            const FloatingWindow& window = floatingWindows[order[i]];
            BeginCanvas(canvas, program.device);
            DrawFrame(program, canvas, placed[i].first, window.title);
            window.draw(program, canvas, placed[i].first.body, placed[i].second);
            EndCanvas(canvas);
        }
    }
    FloatingWindowApplyRaise(windows);
}
