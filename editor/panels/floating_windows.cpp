#include "editor/panels/floating_windows.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "editor/history/undo_history.h"
#include "editor/panel_kit/panel_column.h"
#include "editor/state/active_modes.h"
#include "editor/state/editor_program.h"
#include "platform/basics/joined_text.h"

namespace {

constexpr size_t longestActionList = 32;

struct WindowBoxes {
    PixelBox title, close, body;
};

WindowBoxes PlaceActionList(EditorProgram& program, Vec2& position) {
    constexpr float widthOfScreen = 0.19f, titleRows = 1.3f, linePoints = 12, margin = 5;
    const PanelMetrics metrics = CurrentPanelMetrics(program);
    const EditorLayout& layout = program.layout;
    const float width = std::round(widthOfScreen * static_cast<float>(layout.screenWidth));
    const float title = std::round(titleRows * metrics.rowHeight);
    const float height = std::round(linePoints * metrics.interfaceScale) * longestActionList;
    position.x = std::max(
        std::min(position.x, static_cast<float>(layout.viewportWidth) - width - margin), margin);
    position.y =
        std::max(std::min(position.y, static_cast<float>(layout.screenHeight) - height - margin),
                 static_cast<float>(layout.viewTop) + title + margin);
    return {{position.x, position.y - title, width, title},
            {position.x + width - title, position.y - title, title, title},
            {position.x, position.y, width, height}};
}

void UseMouse(EditorProgram& program, FloatingWindows& windows, const WindowBoxes& boxes) {
    EditorInput& input = program.input;
    const Vec2 pointer = {static_cast<float>(input.mouseX), static_cast<float>(input.mouseY)};
    const auto isOn = [&](const PixelBox& box) { return Contains(box, pointer.x, pointer.y); };
    const bool isOver = !input.panelMouseCapture && (isOn(boxes.title) || isOn(boxes.body));
    if (windows.actionListDragging) {
        windows.actionListPos.x += pointer.x - windows.windowDragLast.x;
        windows.actionListPos.y += pointer.y - windows.windowDragLast.y;
        RequestFrame(program);
    }
    if (isOver && std::exchange(input.pressed[leftButton], false)) {
        CurrentEditor(program).modes.actionListShown = !isOn(boxes.close);
        windows.actionListDragging = isOn(boxes.title) && !isOn(boxes.close);
        windows.floatingWindowRaiseRequest =
            windows.actionListDragging ? actionListWindow : noFloatingWindow;
        RequestFrame(program);
    }
    windows.windowDragLast = pointer;
    input.panelMouseCapture = input.panelMouseCapture || isOver || windows.actionListDragging;
    windows.actionListDragging = windows.actionListDragging && input.mouseButtons[leftButton];
}

void DrawActionList(EditorProgram& program, FloatingWindows& windows) {
    constexpr float padding = 5, shadowAlpha = 0.25f, smallText = 0.85f;
    const WindowBoxes boxes = PlaceActionList(program, windows.actionListPos);
    const PixelBox whole = {boxes.title.x, boxes.title.y, boxes.title.width,
                            boxes.title.height + boxes.body.height};
    TextStyle style = PanelTextStyle(CurrentPanelMetrics(program));
    const bool isOnClose = Contains(boxes.close, static_cast<float>(program.input.mouseX),
                                    static_cast<float>(program.input.mouseY));
    Canvas& canvas = program.shares.Get<Canvas>();
    BeginCanvas(canvas, program.device);
    FillBox(canvas, {whole.x + padding, whole.y + padding, whole.width, whole.height}, {}, padding,
            shadowAlpha);
    FillFramedBox(canvas, whole, Look::titleBar, {}, 0);
    DrawLabel(canvas, Inset(boxes.title, padding, 0), "Action List", style, Look::muted);
    DrawLabel(canvas, boxes.close, "<", style, isOnClose ? Look::text : Look::faint,
              TextAlign::Centre);

    style.pixels = static_cast<int>(smallText * static_cast<float>(style.pixels));
    PixelBox line = Inset(boxes.body, padding, 0);
    line.height /= longestActionList;
    const std::vector<int> steps = UndoStepIds(program);
    for (size_t i = 0; i < std::min(steps.size(), longestActionList); i++) {
        const std::string_view label = UndoLabelForCommand(steps[i]);
        DrawLabel(canvas, line,
                  Joined(label.empty() ? "OUZACALOMNITOUTATON" : label, "(", steps[i], ")"), style,
                  Look::muted);
        line.y += line.height;
    }
    EndCanvas(canvas);
    UseMouse(program, windows, boxes);
}

} // namespace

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
    const EditorModes& modes = CurrentEditor(program).modes;
    for (const auto& [id, isOpen] : {std::pair(mappingWindow, modes.mapperEditMode),
                                     {actionListWindow, modes.actionListShown},
                                     {paintWindow, modes.sprayMode}}) {
        (isOpen ? FloatingWindowPush : FloatingWindowRemove)(windows, id);
    }
    for (size_t slot = windows.floatingWindowOrder.size(); slot-- > 0;) {
        windows.drawingFrontWindow = slot == 0;
        if (windows.floatingWindowOrder[slot] == actionListWindow) {
            DrawActionList(program, windows);
        }
    }
    FloatingWindowApplyRaise(windows);
}
