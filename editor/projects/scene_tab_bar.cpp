#include "editor/projects/scene_tab_bar.h"

#include <algorithm>
#include <cmath>

#include "editor/projects/editor_start.h"
#include "editor/projects/project_opening.h"
#include "editor/projects/scene_tabs.h"
#include "editor/state/editor_program.h"
#include "engine/render/builtin_textures.h"
#include "engine/scene/secondary_scene.h"
#include "engine/session/game_run.h"
#include "platform/ui/application.h"
#include "platform/ui/messages.h"

namespace {

constexpr double framesPerSecond = 60; // that speeds are given for

constexpr std::array<Vec3, 4> themeColours = {
    {{1, 0.4f, 0}, {0.4f, 0.8f, 0}, {0.8f, 0.4f, 0.8f}, {0.5f, 0.5f, 0.5f}}};

struct TabLook {
    Vec3 colour;
    float alpha = 1;
};

bool IsIdle(EditorProgram& program) {
    return program.workerDone && !CurrentSession(program).game->gameRunActive &&
           CurrentTab(program).borrowedTabs.empty();
}

Vec3 ThemeColour(int theme) {
    const int last = static_cast<int>(themeColours.size()) - 1;
    const bool isKnown = theme >= 0 && theme < last;
    return themeColours[isKnown ? theme : last];
}

TabLook LookOf(EditorProgram& program, int tab, bool isHovered) {
    const SceneTabBar& bar = *program.tabBar;
    const SceneTab& shown = CurrentTab(program);
    if (tab == program.tabs.current) {
        const Vec3 theme = ThemeColour(program.settings.uiTheme);
        if (shown.session->scenes->mainScene->textureLoading != nullptr) {
            const float pulse = (std::sin(bar.tabBarClock * 3) + 1) * 0.5f;
            return {
                {theme.x + (1 - theme.x) * pulse, theme.y * (1 - pulse), theme.z - theme.x * pulse},
                0.64f};
        }
        return {theme, isHovered ? 0.95f : 0.64f};
    }
    if (IsBorrowed(*program.tabs.tabs[tab], shown)) {
        return isHovered ? TabLook{{1, 0.8f, 0.8f}, 0.7f} : TabLook{{0.9f, 0.7f, 0.7f}, 0.6f};
    }
    return isHovered ? TabLook{{1, 1, 1}, 0.7f} : TabLook{{0.4f, 0.4f, 0.4f}, 0.8f};
}

void DrawBlock(RenderDevice& device, float x, float width, float height, const TabLook& look) {
    SetCurrentTexture(device, whiteTexture);
    DrawQuad2DAlpha(device, x, 0, width, height, 0, 0, 1, 1, look.colour.x, look.colour.y,
                    look.colour.z, look.alpha);
}

bool IsOn(const TabBarHit& hovered, int tab) {
    return hovered.tab == tab &&
           (hovered.part == TabBarPart::Tab || hovered.part == TabBarPart::CloseBox);
}

void DrawTab(EditorProgram& program, const TabBarShape& shape, int tab, const TabBarHit& hovered) {
    const auto x = static_cast<float>(shape.tabWidth * tab);
    const auto width = static_cast<float>(shape.tabWidth);
    const TabLook look = LookOf(program, tab, IsOn(hovered, tab));
    DrawBlock(program.device, x, width, static_cast<float>(shape.boxWidth), look);

    std::string title = program.tabs.tabs[tab]->title;
    std::ranges::replace(title, '\\', '/');
    const float grey = look.colour.z > 0.6f ? 0.1f : 0.75f; // also read on the light ones
    constexpr int margin = 5;                               // above and below the letters
    DrawViewText(program.device, program.tabBar->titles[tab], title.empty() ? "New project" : title,
                 x + width / 2, 2.5f, shape.boxWidth - margin, shape.tabWidth - 2 * shape.boxWidth,
                 {grey, grey, grey});
}

void DrawCloseBoxes(EditorProgram& program, const TabBarShape& shape, const TabBarHit& hovered) {
    for (int i = 0; i < shape.tabCount && shape.tabCount > 1; i++) {
        const bool isClosing = hovered == TabBarHit{TabBarPart::CloseBox, i};
        DrawCross(program.device, static_cast<float>(shape.tabWidth * i), 0,
                  static_cast<float>(shape.boxWidth),
                  isClosing ? Vec3{} : ThemeColour(program.settings.uiTheme) * 0.5f);
    }
}

void DrawPlus(RenderDevice& device, const TabBarShape& shape, bool isHovered) {
    const int left = shape.tabWidth * shape.tabCount;
    const int size = shape.boxWidth;
    const auto middle = static_cast<float>(size / 2);
    const auto x = static_cast<float>(left);
    const auto end = static_cast<float>(size);
    const float red = isHovered ? 0.7f : 0;
    DrawLine2D(device, x + middle + 1, 5, x + middle + 1, end - 5, red, 0, 0);
    DrawLine2D(device, x + 5, middle, x + end - 4, middle, red, 0, 0);
}

void DrawFrameLines(RenderDevice& device, const TabBarShape& shape, int viewWidth) {
    const auto right = static_cast<float>(viewWidth - 1);
    const auto height = static_cast<float>(shape.boxWidth);
    DrawLine2D(device, 0, 1, right, 1, 0, 0, 0);
    DrawLine2D(device, 0, 2, right, 2, 0, 0, 0);
    DrawLine2D(device, 0, height, right - 2, height, 0, 0, 0);
    for (int i = 0; i <= shape.tabCount; i++) {
        const auto x = static_cast<float>(i * shape.tabWidth);
        DrawLine2D(device, x, 0, x, height, 0, 0, 0);
    }
    DrawLine2D(device, right, 0, right, height, 0, 0, 0);
}

void Show(EditorProgram& program, int tab) {
    if (tab != program.tabs.current) {
        ShowSceneTab(program, tab);
        CurrentSession(program).editor->scriptErrors.lines.clear();
    }
    ShowProjectTitle(program);
}

} // namespace

TabBarShape SceneTabBarShape(const EditorProgram& program, int viewWidth) {
    const ScreenInfo screen = CurrentScreen();
    const auto desktopScale = static_cast<float>(screen.scale * screen.dotsPerInch / 96);
    const float scale = (desktopScale - 1) * 0.5f + 1;
    TabBarShape shape;
    shape.boxWidth = static_cast<int>(scale * ((program.settings.rightPanelScale - 1) * 8.4f + 24));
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
    const bool hasRoom = shape.tabCount < maximumSceneTabs;
    return hasRoom && isWithin(shape.tabWidth * shape.tabCount, shape.boxWidth)
               ? TabBarHit{TabBarPart::NewTab, shape.tabCount}
               : TabBarHit{};
}

void AdvanceSceneTabBar(EditorProgram& program, int mouseY, double seconds) {
    SceneTabBar& bar = *program.tabBar;
    const auto frames = static_cast<float>(seconds * framesPerSecond);
    bar.tabBarClock += frames * 0.1f;
    bar.tabBarHeight = SceneTabBarShape(program, 0).boxWidth;
    if (!CurrentSession(program).game->gameRunActive) {
        ReturnBorrowedTabs(CurrentTab(program));
        bar.tabBarSlide = 1;
    } else {
        const int shown = static_cast<int>(static_cast<float>(bar.tabBarHeight) * bar.tabBarSlide);
        const bool isNear = mouseY >= 0 && mouseY < std::max(4, shown);
        bar.tabBarSlide =
            std::clamp(bar.tabBarSlide + frames * (isNear ? 0.1f : -0.05f), 0.0f, 1.0f);
    }
    const float hidden = (1 - bar.tabBarSlide) * static_cast<float>(bar.tabBarHeight);
    program.layout.viewTop = bar.tabBarBottom = bar.tabBarHeight - static_cast<int>(hidden);
}

void DrawSceneTabBar(EditorProgram& program, int viewWidth, int mouseX, int mouseY,
                     bool showsHover) {
    const SceneTabBar& bar = *program.tabBar;
    RenderDevice& device = program.device;
    if (bar.tabBarBottom <= 0) {
        return;
    }
    const TabBarShape shape = SceneTabBarShape(program, viewWidth);
    const bool isInBar = showsHover && mouseY >= 0 && mouseY < bar.tabBarBottom;
    const TabBarHit hovered = isInBar ? FindTabBarPart(shape, mouseX) : TabBarHit{};
    const auto offset = static_cast<float>(bar.tabBarBottom - bar.tabBarHeight);
    Set2DOrigin(device, 0, offset);
    device.batch2D.lineOffset = {0, offset};

    for (int i = 0; i < shape.tabCount; i++) {
        DrawTab(program, shape, i, hovered);
    }
    const bool isNewHovered = hovered.part == TabBarPart::NewTab;
    const float grey = isNewHovered ? 1 : 0.9f;
    DrawBlock(device, static_cast<float>(shape.tabWidth * shape.tabCount),
              static_cast<float>(shape.boxWidth), static_cast<float>(shape.boxWidth),
              {{grey, grey, grey}, isNewHovered ? 0.9f : 0.7f});

    Flush2DBatch(device); // lines that are queued beside quads lie under them
    DrawCloseBoxes(program, shape, hovered);
    DrawFrameLines(device, shape, viewWidth);
    if (shape.tabCount < maximumSceneTabs) {
        DrawPlus(device, shape, isNewHovered);
    }
    FlushLineBatch(device);
    Set2DOrigin(device, 0, 0);
    device.batch2D.lineOffset = {};
}

bool HandleSceneTabBar(EditorProgram& program, int viewWidth, int x, int y) {
    if (program.opening != nullptr || !program.workerDone || y < 0 ||
        y >= program.tabBar->tabBarBottom) {
        return false;
    }
    const TabBarHit hit = FindTabBarPart(SceneTabBarShape(program, viewWidth), x);
    switch (hit.part) {
        case TabBarPart::CloseBox:
            if (IsIdle(program)) {
                DoCloseSceneTab(program, hit.tab);
            }
            return true;
        case TabBarPart::Tab:
            if (IsBorrowed(*program.tabs.tabs[hit.tab], CurrentTab(program))) {
                return false;
            }
            Show(program, hit.tab);
            return true;
        case TabBarPart::NewTab:
            DoNewSceneTab(program);
            return IsIdle(program);
        case TabBarPart::None:
            return false;
    }
    return false;
}

bool HandleSceneTabKey(EditorProgram& program, int key) {
    const int count = static_cast<int>(program.tabs.tabs.size());
    const int step = key == Key::F1 ? 1 : key == Key::F1 + 1 ? count - 1 : 0;
    if (step == 0 || program.opening != nullptr || !IsIdle(program)) {
        return false;
    }
    Show(program, (program.tabs.current + step) % count);
    return true;
}

void DoNewSceneTab(EditorProgram& program) {
    if (IsIdle(program) && CreateScene(program)) {
        Show(program, static_cast<int>(program.tabs.tabs.size()) - 1);
        LoadEditorFonts(program);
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
    const SceneTab& closed = *program.tabs.tabs[tab];
    if (!closed.session->project.hasChanges) {
        close();
        return;
    }
    const std::string name = closed.title.empty() ? "The new project" : closed.title;
    ShowMessage({.text = name + " has changes that are not saved. Close it all the same ?",
                 .buttons = {"Close", "Forget"},
                 .defaultButton = 1},
                [close](int button) {
                    if (button == 0) {
                        close();
                    }
                });
}

void DrawCross(RenderDevice& device, float x, float y, float size, const Vec3& colour) {
    constexpr float margin = 8;
    const float near = margin;
    const float far = size - margin;
    DrawLine2D(device, x + near, y + near, x + far, y + far, colour.x, colour.y, colour.z);
    DrawLine2D(device, x + near, y + far, x + far, y + near, colour.x, colour.y, colour.z);
}
