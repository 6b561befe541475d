#include "engine/runtime/toolkit/windowing_frame.h"

#include <algorithm>
#include <cmath>
#include <optional>

#include "engine/render/builtin_textures.h"
#include "engine/render/render_device.h"
#include "engine/runtime/toolkit/dialog_drawing.h"
#include "engine/runtime/toolkit/menus.h"

namespace {

// ---- The keyboard on the screen only shows where the keys are

constexpr int keyColumns = 18;
constexpr std::string_view keyRows[] = {"1234567890_$[](){}", "AZERTYUIOP+-\"'^#\xA3\xB5",
                                        "QSDFGHJKLM/*|&<>\xF4\xEF",
                                        "\xE0WXCVBN .,;:\\!?\xE9\xF9\xE8"};

// Keys that have a picture instead of a letter.
enum KeySign : char {
    backspaceKey = '\xA3',
    tabulatorKey = '\xB5',
    returnKey = '\xEF',
    leftKey = '\xE9',
    rightKey = '\xE8',
    downKey = '\xF9',
    upKey = '\xF4',
    shiftKey = '\xE0'
};

// Around the middle; the direction leads from the base to the tip.
void DrawArrow(Toolkit& toolkit, Vec2 middle, Vec2 direction, float size, const Vec3& colour) {
    const Vec2 side = {-direction.y, direction.x};
    const Vec2 tip = middle + direction * size, base = middle - direction * (size / 2);
    const Vec2 a = base + side * size, b = base - side * size;
    FillTriangle(toolkit, tip, a, b, colour);
}

void DrawKeySign(Toolkit& toolkit, char sign, const WidgetArea& key) {
    constexpr Vec3 red = {1, 0, 0}, magenta = {1, 0, 1}, cyan = {0, 0.6f, 0.6f};
    const Vec2 middle = {key.x + key.w / 2, key.y + key.h / 2};
    const float size = key.w / 4;
    const BitmapFont& font = toolkit.windowing.keyFont;
    const float scale = key.h / static_cast<float>(std::max(font.glyphHeight, 1));
    switch (sign) {
        case tabulatorKey:
            DrawFontTextCentered(font, middle.x, key.y + key.h / 3, "Tab", scale * 0.35f, 1, 0, 1);
            break;
        case returnKey:
            FillArea(toolkit, {middle.x, middle.y - key.h / 3, key.w / 8, key.h / 2},
                     {red.x, red.y, red.z, 1});
            Flush2DBatch(*toolkit.device);
            [[fallthrough]];
        case backspaceKey:
            DrawArrow(toolkit, middle, {-1, 0}, size, red);
            break;
        case leftKey:
            DrawArrow(toolkit, middle, {-1, 0}, size, magenta);
            break;
        case rightKey:
            DrawArrow(toolkit, middle, {1, 0}, size, magenta);
            break;
        case downKey:
            DrawArrow(toolkit, middle, {0, 1}, size, magenta);
            break;
        case upKey:
            DrawArrow(toolkit, middle, {0, -1}, size, magenta);
            break;
        case shiftKey:
            DrawArrow(toolkit, middle, {0, -1}, size, cyan);
            break;
        default: {
            const bool isCapital = sign >= 'A' && sign <= 'Z';
            const char shown = isCapital     ? static_cast<char>(sign + 'a' - 'A')
                               : sign == '$' ? '='
                                             : sign;
            DrawFontTextCentered(font, middle.x, key.y, std::string_view(&shown, 1), scale, 0, 0,
                                 0);
        }
    }
}

void DrawVirtualKeyboard(Toolkit& toolkit) {
    constexpr float slidAway = 0.01f;
    const WindowingContext& windowing = toolkit.windowing;
    if (!windowing.keyboardEnabled || !windowing.keyboardRequested ||
        std::abs(windowing.keyboardSpeed) < slidAway) {
        return;
    }
    RenderDevice& device = *toolkit.device;
    const float size = std::min(static_cast<float>(windowing.keyboardHeight) / 4,
                                static_cast<float>(windowing.viewWidth) / keyColumns) *
                       windowing.keyboardShown;
    if (size < 1) {
        return;
    }
    const float left = (static_cast<float>(windowing.viewWidth) - keyColumns * size) / 2;
    const float top = static_cast<float>(windowing.viewHeight) - 4 * size;
    const auto keyAt = [&](int row, int column) {
        return WidgetArea{left + static_cast<float>(column) * size,
                          top + static_cast<float>(row) * size, size, size};
    };
    Flush2DBatch(device);
    SetViewport(device, 0, 0, windowing.viewWidth, windowing.viewHeight);
    SetRenderState(device, renderBlend, blendAlpha);
    SetCurrentTexture(device, keyCapTexture);
    for (int row = 0; row < static_cast<int>(std::size(keyRows)); row++) {
        for (int column = 0; column < keyColumns; column++) {
            FillArea(toolkit, keyAt(row, column), {1, 1, 1, 0.5f});
        }
    }
    Flush2DBatch(device);
    for (int row = 0; row < static_cast<int>(std::size(keyRows)); row++) {
        for (int column = 0; column < keyColumns; column++) {
            SetCurrentTexture(device, whiteTexture);
            DrawKeySign(toolkit, keyRows[row][column], keyAt(row, column));
        }
    }
    Flush2DBatch(device);
}

void UpdateWindowingClock(WindowingContext& windowing) {
    constexpr float clockSpeed = 0.1f, wholeBlinks = 20, goneBelow = -0.01f;
    windowing.caretClock =
        std::fmod(windowing.caretClock + clockSpeed * windowing.frameUnits, wholeBlinks);
    windowing.keyboardShown =
        std::min(windowing.keyboardShown + windowing.keyboardSpeed * windowing.frameUnits, 1.0f);
    if (windowing.keyboardShown < goneBelow) {
        windowing.keyboardShown = windowing.keyboardSpeed = 0;
        windowing.focusedItem = 0;
        windowing.keyboardRequested = false;
        windowing.clickTaken = false;
    }
}

// ---- The frame

// Draws with the toolkit's textures, and runs events without them.
class FramePass {
public:
    FramePass(Toolkit& toolkit, const WindowingFrame& frame) : toolkit(toolkit), frame(frame) {
        textures.emplace(toolkit);
    }

    void RunEvents(WindowingSource source, int owner, int id) {
        textures.reset();
        SetViewport(*toolkit.device, 0, 0, toolkit.windowing.viewWidth,
                    toolkit.windowing.viewHeight);
        frame.runEvents(source, owner, id);
        textures.emplace(toolkit);
    }

private:
    Toolkit& toolkit;
    const WindowingFrame& frame;
    std::optional<ToolkitTextures> textures;
};

void RunMenuBars(Toolkit& toolkit, FramePass& pass) {
    toolkit.windowing.menuBarShown =
        std::ranges::any_of(toolkit.scriptMenuBars, [](const auto& bar) { return bar != nullptr; });
    for (int i = 0; i < menuLimit; i++) {
        ScriptMenu* bar = toolkit.scriptMenuBars[i].get();
        if (bar == nullptr) {
            continue;
        }
        toolkit.windowing.resultCode = -1;
        const bool isOver = DrawMenu(toolkit, 0, 0, *bar);
        toolkit.windowing.inactive = false;
        if (!isOver && ClickTaken(toolkit)) {
            CloseMenuTree(toolkit, *bar);
        }
        if (toolkit.windowing.resultCode >= 1) {
            pass.RunEvents(WindowingSource::MenuBar, i, toolkit.windowing.resultCode);
        }
    }
}

// The top one takes input, unless there are menus open over it.
void RunDialogs(Toolkit& toolkit, const WindowingFrame& frame, FramePass& pass, bool active) {
    if (frame.nativeWindows) {
        return;
    }
    const std::vector<int> places = StackDialogs(toolkit);
    for (const int place : places) {
        bwDialog* dialog = toolkit.scriptDialogs[place].get();
        if (dialog == nullptr) {
            continue; // an event's function has freed it
        }
        const int64_t serial = dialog->serial;
        ClipToView(toolkit);
        toolkit.windowing.inactive = !active || place != places.back();
        const std::vector<int> used = DrawDialog(toolkit, *dialog);
        frame.setOption(toolkit.windowing.resultCode);
        for (const int id : used) {
            if (id >= 1 && FindDialog(toolkit, place, serial) != nullptr) {
                pass.RunEvents(WindowingSource::Dialog, place, id);
            }
        }
    }
    toolkit.windowing.inactive = false;
}

bool IsPointerOverDialogs(const Toolkit& toolkit) {
    return std::ranges::any_of(toolkit.scriptDialogs, [&](const auto& dialog) {
        return dialog != nullptr && IsPointerOverDialog(toolkit, *dialog);
    });
}

void RunContextualMenu(Toolkit& toolkit, FramePass& pass) {
    const int menu = toolkit.openContextualMenu;
    if (menu < 0) {
        return;
    }
    WindowingContext& windowing = toolkit.windowing;
    windowing.resultCode = -1;
    const bool isOver =
        DrawMenu(toolkit, static_cast<float>(windowing.contextualX),
                 static_cast<float>(windowing.contextualY), *toolkit.scriptMenus[menu]);
    windowing.inactive = false;
    if (!isOver && ClickTaken(toolkit)) {
        CloseMenuTree(toolkit, *toolkit.scriptMenus[menu]);
    }
    if (windowing.resultCode >= 1) {
        pass.RunEvents(WindowingSource::ContextualMenu, menu, windowing.resultCode);
    }
}

bool IsMenuOpen(const Toolkit& toolkit) {
    return toolkit.openContextualMenu >= 0 ||
           std::ranges::any_of(toolkit.scriptMenuBars,
                               [](const auto& bar) { return bar != nullptr && bar->open; });
}

bool IsPointerOverMenus(Toolkit& toolkit) {
    const WindowingContext& windowing = toolkit.windowing;
    const int menu = toolkit.openContextualMenu;
    return (menu >= 0 && IsPointerOverMenu(toolkit, static_cast<float>(windowing.contextualX),
                                           static_cast<float>(windowing.contextualY),
                                           *toolkit.scriptMenus[menu])) ||
           std::ranges::any_of(toolkit.scriptMenuBars, [&](const auto& bar) {
               return bar != nullptr && IsPointerOverMenu(toolkit, 0, 0, *bar);
           });
}

void CloseMenus(Toolkit& toolkit) {
    for (const auto& bar : toolkit.scriptMenuBars) {
        if (bar != nullptr) {
            CloseMenuTree(toolkit, *bar);
        }
    }
    if (const int menu = toolkit.openContextualMenu; menu >= 0) {
        CloseMenuTree(toolkit, *toolkit.scriptMenus[menu]);
    }
}

} // namespace

void RunWindowingFrame(Toolkit& toolkit, const WindowingFrame& frame) {
    FramePass pass(toolkit, frame);
    toolkit.windowing.menuBarShown =
        std::ranges::any_of(toolkit.scriptMenuBars, [](const auto& bar) { return bar != nullptr; });
    bool isMenuOpen = IsMenuOpen(toolkit);
    const bool isOverMenus = isMenuOpen && IsPointerOverMenus(toolkit);
    // Such a press closes the menus, and what is under the pointer takes it.
    if (isMenuOpen && !isOverMenus && ClickTaken(toolkit)) {
        CloseMenus(toolkit);
        isMenuOpen = false;
    }
    if (isMenuOpen) {
        DrawVirtualKeyboard(toolkit);
    }
    const bool isOverDialogs = !frame.nativeWindows && IsPointerOverDialogs(toolkit);
    toolkit.input->isOverWidgets |= isOverMenus || isOverDialogs;
    toolkit.windowing.inactive = isOverMenus || isOverDialogs; // they lie over the tools
    const int tool = DrawToolbar(toolkit, frame.interfaceScale);
    toolkit.windowing.inactive = false;
    if (tool >= 0) {
        pass.RunEvents(WindowingSource::Toolbar, -1, tool);
    }
    if (isMenuOpen) {
        RunDialogs(toolkit, frame, pass, false);
        RunMenuBars(toolkit, pass);
    } else {
        RunMenuBars(toolkit, pass);
        RunDialogs(toolkit, frame, pass, true);
    }
    if (!frame.nativeWindows) {
        RunContextualMenu(toolkit, pass);
    }
    UpdateWindowingClock(toolkit.windowing);
    if (!isMenuOpen) {
        DrawVirtualKeyboard(toolkit);
    }
    Flush2DBatch(*toolkit.device);
    SetViewport(*toolkit.device, 0, 0, toolkit.windowing.viewWidth, toolkit.windowing.viewHeight);
}

std::vector<int> RunSingleDialog(Toolkit& toolkit, int dialog, bool active) {
    const ToolkitTextures textures(toolkit);
    ClipToView(toolkit);
    toolkit.input->isOverWidgets |= IsPointerOverDialog(toolkit, *toolkit.scriptDialogs[dialog]);
    toolkit.windowing.inactive = !active;
    std::vector<int> used = DrawDialog(toolkit, *toolkit.scriptDialogs[dialog]);
    toolkit.windowing.inactive = false;
    SetViewport(*toolkit.device, 0, 0, toolkit.windowing.viewWidth, toolkit.windowing.viewHeight);
    return used;
}

void ShowVirtualKeyboard(Toolkit& toolkit, bool shown) {
    constexpr float slideSpeed = 0.05f;
    WindowingContext& windowing = toolkit.windowing;
    if (!windowing.keyboardEnabled) {
        return;
    }
    windowing.keyboardOn = shown;
    windowing.keyboardSpeed = shown ? slideSpeed : -slideSpeed;
    if (shown) {
        windowing.keyboardShown = 0;
        windowing.clickTaken = windowing.keyboardRequested = true;
    }
}
