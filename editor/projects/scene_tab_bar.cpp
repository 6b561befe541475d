#include "editor/projects/scene_tab_bar.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <utility>

#include "editor/projects/editor_start.h"
#include "editor/projects/movie_capture.h"
#include "editor/projects/new_scene.h"
#include "editor/projects/project_opening.h"
#include "editor/projects/scene_tabs.h"
#include "editor/projects/unsaved_work.h"
#include "editor/state/active_modes.h"
#include "editor/state/editor_program.h"
#include "engine/scene/secondary_scene.h"
#include "engine/session/game_run.h"

namespace {

constexpr float usualHeight = 24; // points

bool IsIdle(EditorProgram& program) {
    return program.workerDone && !CurrentSession(program).game->gameRunActive &&
           CurrentTab(program).borrowedTabs.empty();
}

// Over the dark frame.
RgbColour TabColour(EditorProgram& program, int tab, bool isHovered) {
    constexpr RgbColour loading = {255, 0, 0}, borrowed = {230, 178, 178};
    if (tab == program.tabs.current) {
        const bool isLoading = CurrentScene(program).textureLoading != nullptr;
        const float pulse = isLoading ? (std::sin(program.input.framePhase * 3) + 1) / 2 : 0;
        return MixColours(Look::frame, MixColours(AccentColour(), loading, pulse),
                          isHovered ? 0.8f : 0.64f);
    }
    if (IsLent(program.tabs, *program.tabs.tabs[tab])) {
        return MixColours(Look::frame, borrowed, isHovered ? 0.7f : 0.6f);
    }
    return isHovered ? Look::menuChosen : Look::frameRaised;
}

void DrawTabs(EditorProgram& program, const TabBarShape& shape, const TabBarHit& hovered) {
    const auto height = static_cast<float>(shape.boxWidth);
    const auto width = static_cast<float>(shape.tabWidth);
    const float top = static_cast<float>(program.layout.viewTop) - height;
    const float gap = std::round(height / usualHeight), radius = 4 * gap;
    Canvas& canvas = program.shares.Get<Canvas>();
    BeginCanvas(canvas, program.device);
    FillBox(canvas, {0, top, static_cast<float>(program.layout.viewportWidth), height},
            Look::frame);
    for (int i = 0; i < shape.tabCount; i++) {
        const PixelBox box = {width * static_cast<float>(i), top, width, height};
        const RgbColour face = TabColour(program, i, hovered == TabBarHit{TabBarPart::Tab, i});
        FillBox(canvas, Inset(box, 2 * gap, 2 * gap), face, radius);
        DrawLabel(canvas, Inset(box, height, 0), TabTitle(*program.tabs.tabs[i]),
                  BarTextStyle(height), ReadableOn(face), TextAlign::Centre);
        if (i == shape.currentTab && shape.tabCount > 1) {
            const bool isHovered = hovered.part == TabBarPart::CloseBox;
            DrawBarIcon(canvas, {box.x + 2 * gap, top, height, height}, "close",
                        isHovered ? Look::text : ReadableOn(face));
        }
    }
    const PixelBox newTab = {width * static_cast<float>(shape.tabCount), top, height, height};
    const bool hasRoom = shape.tabCount < maximumSceneTabs;
    FillBox(canvas, Inset(newTab, 2 * gap, 2 * gap),
            hasRoom && hovered.part == TabBarPart::NewTab ? Look::menuChosen : Look::frameRaised,
            radius);
    DrawBarIcon(canvas, newTab, "new", hasRoom ? Look::frameText : Look::frameFaint);
    EndCanvas(canvas);
}

void Show(EditorProgram& program, int tab) {
    if (tab != program.tabs.current) {
        ShowSceneTab(program, tab);
        CurrentSession(program).editor->scriptErrors.lines.clear();
    }
    ShowProjectTitle(program);
}

void ClickTabBar(EditorProgram& program, const TabBarHit& hit) {
    if (hit.part == TabBarPart::CloseBox) {
        DoCloseSceneTab(program, hit.tab);
    } else if (hit.part == TabBarPart::NewTab) {
        DoNewSceneTab(program);
    } else {
        ChooseSceneTab(program, hit.tab);
    }
}

} // namespace

TabBarShape SceneTabBarShape(const EditorProgram& program, int viewWidth) {
    TabBarShape shape;
    shape.boxWidth =
        static_cast<int>(program.layout.pixelsPerPoint *
                         ((program.settings.rightPanelScale - 1) * 8.4f + usualHeight));
    shape.tabCount = static_cast<int>(program.tabs.tabs.size());
    shape.tabWidth = std::max(viewWidth - shape.boxWidth - 3, 0) / std::max(shape.tabCount, 1);
    shape.currentTab = program.tabs.current;
    return shape;
}

TabBarHit FindTabBarPart(const TabBarShape& shape, int x) {
    const auto isWithin = [x](int left, int width) { return x > left && x < left + width; };
    for (int i = 0; i < shape.tabCount; i++) {
        const int left = shape.tabWidth * i;
        if (i == shape.currentTab && shape.tabCount > 1 && isWithin(left, shape.boxWidth)) {
            return {TabBarPart::CloseBox, i};
        }
        if (isWithin(left, shape.tabWidth)) {
            return {TabBarPart::Tab, i};
        }
    }
    return isWithin(shape.tabWidth * shape.tabCount, shape.boxWidth)
               ? TabBarHit{TabBarPart::NewTab, shape.tabCount}
               : TabBarHit{};
}

void AdvanceSceneTabBar(EditorProgram& program) {
    constexpr int leastReach = 4;                      // pixels
    constexpr float slideIn = 0.1f, slideOut = -0.05f; // in a sixtieth of a second
    float& slide = program.tabBar->tabBarSlide;
    const EditorInput& input = program.input;
    // Scripts draw from the window's top edge on, so the bar makes way for them.
    if (!InAnyMode(program, Mode::Game | Mode::Module)) {
        slide = 1;
    } else if (IsCapturingMovie(program)) {
        slide = 0; // all its pictures have one shape
    } else {
        const bool isNear =
            input.mouseY >= 0 && input.mouseY < std::max(leastReach, program.layout.viewTop);
        slide =
            std::clamp(slide + input.frameStepFactor * (isNear ? slideIn : slideOut), 0.0f, 1.0f);
    }
    const auto height = static_cast<float>(SceneTabBarShape(program, 0).boxWidth);
    program.layout.viewTop = static_cast<int>(std::ceil(slide * height));
}

void RunSceneTabBar(EditorProgram& program) {
    EditorInput& input = program.input;
    if (program.layout.viewTop <= 0) {
        return;
    }
    const TabBarShape shape = SceneTabBarShape(program, program.layout.viewportWidth);
    const bool isInBar = input.mouseY >= 0 && input.mouseY < program.layout.viewTop &&
                         program.workerDone && program.opening == nullptr;
    const TabBarHit hovered = isInBar ? FindTabBarPart(shape, input.mouseX) : TabBarHit{};
    DrawTabs(program, shape, hovered);
    if (hovered.part != TabBarPart::None && std::exchange(input.pressed[leftButton], false)) {
        input.mouseButtons[leftButton] = false;
        ClickTabBar(program, hovered);
    }
}

void ChooseSceneTab(EditorProgram& program, int tab) {
    if (program.workerDone && program.opening == nullptr &&
        !IsLent(program.tabs, *program.tabs.tabs[tab])) {
        Show(program, tab);
    }
}

void SlideSceneTabs(EditorProgram& program, int step) {
    const int count = static_cast<int>(program.tabs.tabs.size());
    const bool isDragging = program.input.mouseButtons != std::array<bool, 3>{};
    if (!isDragging) {
        ChooseSceneTab(program, (program.tabs.current + step + count) % count);
    }
}

void DoNewSceneTab(EditorProgram& program) {
    if (program.tabs.tabs.size() >= maximumSceneTabs) {
        ShowStatusText(program,
                       "Four projects are open, and there is no room for more. Close one first.");
    } else if (IsIdle(program) && CreateScene(program)) {
        Show(program, static_cast<int>(program.tabs.tabs.size()) - 1);
        LoadEditorFonts(program);
        ResetEditorForNewScene(program);
    }
}

void DoCloseSceneTab(EditorProgram& program, int tab) {
    const int count = static_cast<int>(program.tabs.tabs.size());
    if (!IsIdle(program) || tab < 0 || tab >= count || count < 2) {
        return;
    }
    const auto close = [&program, closed = program.tabs.tabs[tab].get()] {
        const auto& tabs = program.tabs.tabs;
        const auto found = std::ranges::find(tabs, closed, &std::unique_ptr<SceneTab>::get);
        CloseSceneTab(program, static_cast<int>(found - tabs.begin()));
        ShowProjectTitle(program);
    };
    AskAboutUnsavedWork(program, {tab}, "Close", close);
}

TextStyle BarTextStyle(float barHeight) {
    return {.pixels = static_cast<int>(std::lround(Look::fontPoints * barHeight / usualHeight)),
            .keepsEnd = true};
}

void DrawBarIcon(Canvas& canvas, const PixelBox& box, std::string_view name, RgbColour ink) {
    const float margin = std::round(box.height / 6);
    DrawCanvasIcon(canvas, Inset(box, margin, margin), name, {.ink = ink});
}
