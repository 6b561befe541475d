#include "editor/panel_kit/panel_column.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "editor/panel_kit/gliding.h"
#include "editor/panel_kit/panel_dispatch.h"
#include "editor/panel_kit/panel_drawing.h"
#include "editor/state/editor_program.h"
#include "engine/render/builtin_textures.h"
#include "platform/ui/main_window.h"

namespace {

static_assert(panelSkinTexture >= firstPanelTexture);
constexpr float stopHeight = 30; // what the Tab key scrolls to comes to lie here

std::vector<PanelLayout> LayOutColumn(EditorProgram& program, const PanelMetrics& metrics) {
    std::vector<PanelLayout> layouts;
    float top = program.shares.Get<PanelColumn>().panelScrollY;
    for (EditorPanel& panel : Panels(program)) {
        panel.top = top;
        layouts.push_back(LayOutPanel(panel, metrics, top, program.shares.Get<Canvas>()));
        top = layouts.back().bottom;
    }
    return layouts;
}

// The next item below the stop with exactly this mask.
bool ScrollPanelToMask(PanelColumn& column, const EditorPanel& panel, const PanelLayout& layout,
                       int mask) {
    for (size_t i = 0; i < layout.rows.size(); i++) {
        // Where the title bar would stand if this were the first row.
        const float y = layout.titleBar.y + layout.rows[i].box.y - layout.rows.front().box.y;
        if (panel.items[i].contextMask == mask && y > stopHeight) {
            column.panelScrollY += stopHeight - y;
            return true;
        }
    }
    return false;
}

bool ScrollPanelToPoint(PanelColumn& column, const PanelLayout& layout, float y) {
    const bool isOn =
        !layout.rows.empty() && y > layout.titleBar.y && y < layout.body.y + layout.body.height;
    column.panelScrollY += isOn ? stopHeight - layout.titleBar.y : 0;
    return isOn;
}

void UseTabKey(EditorProgram& program, PanelColumn& column) {
    if (!TakeKeyStep(program.input, Key::Tab)) {
        return;
    }
    const std::vector<PanelLayout> layouts = LayOutColumn(program, CurrentPanelMetrics(program));
    for (size_t i = 0; i < layouts.size(); i++) {
        if (HeldKeysOf(Keys(program)).shift
                ? ScrollPanelToPoint(column, layouts[i], static_cast<float>(program.input.mouseY))
                : ScrollPanelToMask(column, Panels(program)[i], layouts[i], PANEL_TABSTOP)) {
            column.panelStopY = column.panelScrollY;
            return;
        }
    }
}

void UseWheel(EditorProgram& program, PanelColumn& column) {
    constexpr float speedOfNotch = 10;
    const float notches = std::exchange(program.input.wheelStep, 0.0f);
    if (notches == 0) {
        return;
    }
    if (HeldKeysOf(Keys(program)).ctrl) {
        float& zoom = program.settings.rightPanelScale;
        zoom =
            std::clamp(zoom * std::pow(notches > 0 ? 1.05f : 0.95f, std::abs(notches)), 1.0f, 2.0f);
        RequestFrame(program); // the 3D view gets another width
    } else {
        column.panelScrollSpeed -= notches * speedOfNotch * program.layout.pixelsPerPoint;
    }
}

void UseRightButton(EditorProgram& program, PanelColumn& column, bool isOver) {
    EditorInput& input = program.input;
    const bool wasDragging = column.panelDragging;
    if (wasDragging) {
        column.panelScrollY += static_cast<float>(input.mouseY - column.lastPanelMouseY);
    }
    const bool begins = isOver && std::exchange(input.pressed[rightButton], false);
    input.released[rightButton] = input.released[rightButton] && !wasDragging && !begins;
    column.panelDragging = (wasDragging || begins) && input.mouseButtons[rightButton];
    column.lastPanelMouseY = input.mouseY;
    if (program.window != nullptr && column.panelDragging != wasDragging) {
        program.window->SetPointer(column.panelDragging ? PointerShape::SizeVertical
                                                        : PointerShape::Arrow);
    }
}

// The first title bar comes no lower than its place, and the end of the shown panels no higher than
// the window's. What was brought to the top stays there until the user scrolls back.
std::vector<PanelLayout> LayOutWithinLimits(EditorProgram& program, PanelColumn& column,
                                            const PanelMetrics& metrics, size_t shownCount) {
    const std::vector<PanelLayout> layouts = LayOutColumn(program, metrics);
    const float height =
        shownCount == 0 ? 0 : layouts[shownCount - 1].bottom - layouts.front().titleBar.y;
    column.panelStopY = std::max(column.panelStopY, column.panelScrollY);
    const float lowest =
        std::min({static_cast<float>(program.layout.screenHeight) - height, highestPanelScroll,
                  std::max(column.panelStopY, stopHeight + 2 * metrics.rowHeight - height)});
    const float limited = std::clamp(column.panelScrollY, lowest, highestPanelScroll);
    if (limited == column.panelScrollY) {
        return layouts;
    }
    column.panelScrollY = limited;
    column.panelScrollSpeed = 0;
    return LayOutColumn(program, metrics);
}

// Scrolls until all of a panel that was just opened is seen or its title bar is at the top.
void BringIntoView(PanelColumn& column, const PanelLayout& layout, float screenHeight) {
    const float above = std::max(layout.titleBar.y - highestPanelScroll, 0.0f);
    const float way = std::clamp(layout.bottom - screenHeight, 0.0f, above);
    column.panelScrollY -= way;
    column.hasScrolledAway = way > 0;
}

void DrawGround(Canvas& canvas, const PixelBox& box) {
    constexpr float grey = 0.7f, alpha = 0.8f;
    RenderDevice& device = *canvas.device;
    FillBox(canvas, box, Look::frame);
    if (TextureExists(device, panelSkinTexture)) {
        SetCurrentTexture(device, panelSkinTexture);
        DrawQuad2DAlpha(device, box.x, box.y, box.width, box.height, 0, 0, 1, 1, grey, grey, grey,
                        alpha);
    }
    FillBox(canvas, {box.x, box.y, 2, box.height}, {});
}

// How many panels are shown, from the first. While a game runs they are open.
size_t PrepareShownPanels(EditorProgram& program, const PanelColumn& column) {
    PanelList& panels = Panels(program);
    if (!column.panelsDuringPlay) {
        return panels.size();
    }
    const EditorModes& modes = CurrentEditor(program).modes;
    const size_t count =
        std::min<size_t>(panels.size(), modes.codeEditorOpen || modes.shaderEditorShown ? 2 : 1);
    for (size_t i = 0; i < count; i++) {
        panels[i].open = true;
    }
    return count;
}

PanelMouse TakeMouse(EditorProgram& program, PanelColumn& column, bool isOver, float frames) {
    EditorInput& input = program.input;
    column.spareFrames += frames;
    const float whole = std::floor(column.spareFrames);
    column.spareFrames -= whole;
    // Long work locks the panels.
    const bool mayAct = program.workerDone;
    PanelMouse mouse = {.x = static_cast<float>(input.mouseX),
                        .y = static_cast<float>(input.mouseY),
                        .isOver = isOver && mayAct,
                        .doubleClicked = input.doubleClicked,
                        .held = input.mouseButtons[leftButton] && mayAct,
                        .frames = static_cast<int>(whole)};
    mouse.pressed = isOver && std::exchange(input.pressed[leftButton], false);
    if (mouse.pressed && std::exchange(column.hasScrolledAway, false) && input.doubleClicked) {
        mouse.pressed = mouse.held = false; // it was meant for the title bar
    }
    if (mouse.pressed) {
        column.press = ++input.pressCount;
    }
    if (!mouse.held || mouse.pressed) {
        column.grip.item = nullptr;
    }
    // A drag that began elsewhere lights nothing up.
    mouse.isOver = mouse.isOver && (!mouse.held || mouse.pressed || column.grip.item != nullptr);
    return mouse;
}

void RunColumn(EditorProgram& program, const PanelConditions& conditions) {
    PanelColumn& column = program.shares.Get<PanelColumn>();
    EditorInput& input = program.input;
    // A frame after a rest may be long, but nothing has moved meanwhile.
    const float frames =
        column.isMoving ? input.frameStepFactor : std::min(input.frameStepFactor, 1.0f);
    const bool isOver = input.cursorRegion == CursorRegion::PanelColumn && !input.panelMouseCapture;
    if (isOver) {
        UseTabKey(program, column);
        UseWheel(program, column);
    }
    UseRightButton(program, column, isOver);
    column.panelScrollY += Glide(column.panelScrollSpeed, 0.9f, frames);

    PanelList& panels = Panels(program);
    const size_t count = PrepareShownPanels(program, column);
    column.isMoving = column.panelScrollSpeed != 0;
    for (EditorPanel& panel : panels) {
        column.isMoving = AdvancePanelAnimation(panel, frames) || column.isMoving;
    }
    const std::array<int, 3>& colour = program.settings.panelColor;
    PanelScene scene = {.metrics = CurrentPanelMetrics(program),
                        .panelColour = {colour[0], colour[1], colour[2]},
                        .context = PanelContext(program, conditions),
                        .screenHeight = static_cast<float>(program.layout.screenHeight),
                        .mouse = TakeMouse(program, column, isOver, frames)};
    const float width = program.layout.rightPanelWidth = scene.metrics.panelColumnWidth;
    const std::vector<PanelLayout> layouts =
        LayOutWithinLimits(program, column, scene.metrics, count);

    Canvas& canvas = program.shares.Get<Canvas>();
    BeginCanvas(canvas, program.device);
    DrawGround(canvas, {static_cast<float>(program.layout.screenWidth) - width, 0, width,
                        scene.screenHeight});
    EditorPanel* clickedPanel = nullptr;
    int pendingPanelCode = noPanelClick;
    for (size_t i = 0; i < count; i++) {
        const bool wasOpen = panels[i].open;
        if (const int code =
                HitTestPanel(panels[i], layouts[i], scene.context, scene.mouse, column.grip);
            code != noPanelClick) {
            clickedPanel = &panels[i];
            pendingPanelCode = code;
        }
        if (panels[i].open && !wasOpen) {
            BringIntoView(column, LayOutPanel(panels[i], scene.metrics, panels[i].top, canvas),
                          scene.screenHeight);
        }
        scene.grip = column.grip;
        DrawPanel(canvas, panels[i], layouts[i], scene);
        column.isMoving =
            column.isMoving || panels[i].openProgress >= 0 || HasFlashingButton(panels[i]);
    }
    EndCanvas(canvas);

    column.isMoving = column.isMoving || column.grip.item != nullptr;
    input.panelMouseCapture =
        input.panelMouseCapture || column.grip.item != nullptr || column.panelDragging;
    if (column.isMoving) {
        RequestFrame(program);
    }
    if (clickedPanel != nullptr) {
        const ScopedValue press(input.press, column.press);
        PanelButtonDispatch(program, *clickedPanel, pendingPanelCode);
    }
}

} // namespace

PanelMetrics CurrentPanelMetrics(const EditorProgram& program) {
    return UpdateInterfaceScale(program.layout.pixelsPerPoint, program.settings.rightPanelScale,
                                program.layout.screenWidth);
}

void UpdatePanels(EditorProgram& program, const PanelConditions& conditions) {
    RenderDevice& device = program.device;
    const EditorLayout& layout = program.layout;
    if (layout.panelColumnShown) {
        SetViewport(device, 0, 0, layout.screenWidth, layout.screenHeight);
        RunColumn(program, conditions);
        SetRenderState(device, renderBlend, blendOff);
        SetRenderState(device, renderCull, cullBack);
        SetRenderState(device, renderDepth, depthOn);
    }
    SetViewport(device, 0, layout.viewTop, layout.viewportWidth, layout.viewportHeight);
}

void ShowPanel(EditorProgram& program, std::string_view title) {
    EditorPanel* panel = FindPanelByTitle(Panels(program), title);
    if (panel == nullptr) {
        return;
    }
    if (!std::exchange(panel->open, true)) {
        panel->openProgress = 0;
    }
    PanelColumn& column = program.shares.Get<PanelColumn>();
    LayOutColumn(program, CurrentPanelMetrics(program));
    column.panelScrollY += highestPanelScroll - panel->top;
    column.panelStopY = column.panelScrollY;
    column.panelScrollSpeed = 0;
    RequestFrame(program);
}
