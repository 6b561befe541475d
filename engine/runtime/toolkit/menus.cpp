#include "engine/runtime/toolkit/menus.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "engine/render/builtin_textures.h"
#include "engine/render/render_device.h"

namespace {

constexpr float calmAlpha = 0.75f, hotAlpha = 0.9f;
const Vec3 scrollColour = {0.5f, 0.5f, 0.2f}, hotScrollColour = {0.8f, 0.5f, 0.2f};

float ViewWidth(const Toolkit& toolkit) {
    return static_cast<float>(toolkit.windowing.viewWidth);
}

float ViewHeight(const Toolkit& toolkit) {
    return static_cast<float>(toolkit.windowing.viewHeight);
}

float RowHeight(const Toolkit& toolkit) {
    return std::floor(LineHeight(toolkit, toolkit.windowing.menuTextScale) + 4);
}

float BarHeight(const Toolkit& toolkit) {
    return std::floor(LineHeight(toolkit, toolkit.windowing.menuTextScale));
}

float TextWidthInMenu(const Toolkit& toolkit, std::string_view text) {
    return ToolkitTextWidth(toolkit, text, toolkit.windowing.menuTextScale);
}

// Dim entries reach to the menu's right side.
std::string PadWithUnderscores(const Toolkit& toolkit, std::string_view text, float width) {
    constexpr float margins = 16;
    const float line = TextWidthInMenu(toolkit, "_");
    const float room = width - margins - TextWidthInMenu(toolkit, text) - line;
    const int count = line > 0 ? std::clamp(static_cast<int>(std::ceil(room / line)), 0, 1000) : 0;
    return std::string(text) + std::string(count, '_');
}

float MenuWidth(const Toolkit& toolkit, const ScriptMenu& menu) {
    constexpr float margins = 20;
    float width = std::floor(ViewWidth(toolkit) / 8);
    for (const ScriptMenuEntry& entry : menu.entries) {
        const float arrow = entry.subMenu >= 0 ? BarHeight(toolkit) : 0;
        width = std::max(width, std::floor(TextWidthInMenu(toolkit, entry.text) + margins + arrow));
    }
    return std::min(width, ViewWidth(toolkit));
}

ScriptMenu* SubMenuOf(Toolkit& toolkit, const ScriptMenuEntry& entry) {
    return entry.subMenu >= 0 ? toolkit.scriptMenus[entry.subMenu].get() : nullptr;
}

bool HasOpenSubMenu(Toolkit& toolkit, const ScriptMenu& menu) {
    return std::ranges::any_of(menu.entries, [&](const ScriptMenuEntry& entry) {
        const ScriptMenu* subMenu = SubMenuOf(toolkit, entry);
        return subMenu != nullptr && subMenu->open;
    });
}

// Only the two deepest levels take the mouse.
bool IsBuried(Toolkit& toolkit, const ScriptMenu& menu) {
    return std::ranges::any_of(menu.entries, [&](const ScriptMenuEntry& entry) {
        const ScriptMenu* subMenu = SubMenuOf(toolkit, entry);
        return subMenu != nullptr && subMenu->open && HasOpenSubMenu(toolkit, *subMenu);
    });
}

void PreparePanels(Toolkit& toolkit) {
    RenderDevice& device = *toolkit.device;
    Flush2DBatch(device);
    SetViewport(device, 0, 0, toolkit.windowing.viewWidth, toolkit.windowing.viewHeight);
    SetRenderState(device, renderBlend, blendAlpha);
    SetCurrentTexture(device, toolkit.windowing.dialogTexture);
}

// The texture lies over the whole view, and shows through the menus.
void DrawPanel(Toolkit& toolkit, const WidgetArea& area, Vec4 colour, float alpha) {
    const float w = ViewWidth(toolkit), h = ViewHeight(toolkit);
    colour.w = alpha;
    FillArea(toolkit, area, colour,
             {area.x / w, area.y / h, (area.x + area.w) / w, (area.y + area.h) / h});
}

void DrawMenuText(Toolkit& toolkit, float x, float y, std::string_view text, const Vec3& colour) {
    DrawToolkitText(toolkit, x, y, text, toolkit.windowing.menuTextScale, colour);
}

// Opens the entry's menu, or closes it if it was open; its neighbours close.
void ToggleSubMenu(Toolkit& toolkit, ScriptMenu& menu, const ScriptMenuEntry& entry) {
    ScriptMenu& subMenu = *SubMenuOf(toolkit, entry);
    const bool wasOpen = subMenu.open;
    CloseSubMenus(toolkit, menu);
    subMenu.open = !wasOpen;
    menu.open = !menu.isBar || subMenu.open;
    ConsumeToolkitClick(toolkit);
}

std::vector<WidgetArea> BarAreas(const Toolkit& toolkit, float x, float y, const ScriptMenu& bar) {
    constexpr float margins = 8;
    std::vector<WidgetArea> areas;
    for (const ScriptMenuEntry& entry : bar.entries) {
        const float width = std::floor(TextWidthInMenu(toolkit, entry.text) + margins);
        areas.push_back({x, y, width, BarHeight(toolkit)});
        x += width;
    }
    return areas;
}

bool DrawBar(Toolkit& toolkit, float x, float y, ScriptMenu& bar) {
    const float height = BarHeight(toolkit);
    const std::vector<WidgetArea> areas = BarAreas(toolkit, x, y, bar);
    const float pen = areas.empty() ? x : areas.back().x + areas.back().w;
    const auto isHot = [&](size_t i) {
        const ScriptMenu* subMenu = SubMenuOf(toolkit, bar.entries[i]);
        return PointerInside(toolkit, areas[i]) || (subMenu != nullptr && subMenu->open);
    };
    PreparePanels(toolkit);
    for (size_t i = 0; i < areas.size(); i++) {
        DrawPanel(toolkit, areas[i], toolkit.windowing.menuColour, isHot(i) ? hotAlpha : calmAlpha);
    }
    DrawPanel(toolkit, {pen, y, ViewWidth(toolkit) - pen, height}, toolkit.windowing.menuColour,
              calmAlpha);
    for (size_t i = 0; i < areas.size(); i++) {
        DrawMenuText(toolkit, areas[i].x + 4, y, bar.entries[i].text,
                     isHot(i) ? Vec3{1, 1, 0.5f} : Vec3{1, 1, 1});
    }

    bool isOver = PointerInside(toolkit, {x, y, pen - x, height});
    for (size_t i = 0; i < areas.size(); i++) {
        const ScriptMenuEntry& entry = bar.entries[i];
        ScriptMenu* subMenu = SubMenuOf(toolkit, entry);
        if (ClickInside(toolkit, areas[i])) {
            if (subMenu != nullptr) {
                ToggleSubMenu(toolkit, bar, entry);
            } else {
                toolkit.windowing.resultCode = entry.id;
                ConsumeToolkitClick(toolkit);
            }
        }
        if (subMenu != nullptr) {
            isOver = DrawMenu(toolkit, areas[i].x, y + height, *subMenu) || isOver;
        }
    }
    return isOver;
}

// Which entries of a menu are shown, and where.
struct MenuPlace {
    WidgetArea area; // of all rows, the arrows' among them
    WidgetArea Row(int i) const {
        const int above = i - first + (hasArrowAbove ? 1 : 0);
        return {area.x, area.y + static_cast<float>(above) * row, area.w, row};
    }
    float row = 1; // its height
    int first = 0, end = 0;
    int lastScroll = 0; // that shows the menu's end; 0: all of it has room
    bool hasArrowAbove = false, hasArrowBelow = false;
};

MenuPlace PlaceMenu(const Toolkit& toolkit, float x, float y, ScriptMenu& menu) {
    constexpr float highest = 8;
    const int count = static_cast<int>(menu.entries.size());
    MenuPlace place;
    place.row = RowHeight(toolkit);
    const float width = MenuWidth(toolkit, menu), height = place.row * static_cast<float>(count);
    place.area = {std::min(x, ViewWidth(toolkit) - width),
                  std::max(std::min(y, ViewHeight(toolkit) - height), highest), width, height};
    const int room =
        std::max(static_cast<int>((ViewHeight(toolkit) - place.area.y) / place.row), 3);
    place.end = count;
    if (count > room) {
        place.lastScroll = count - room + 1; // one row is the arrow's
        menu.scroll = std::clamp(menu.scroll, 0, place.lastScroll);
        place.hasArrowAbove = menu.scroll > 0;
        place.first = menu.scroll;
        place.end = std::min(place.first + room - (place.hasArrowAbove ? 1 : 0), count);
        place.hasArrowBelow = place.end < count;
        place.end -= place.hasArrowBelow ? 1 : 0;
        place.area.h = place.row * static_cast<float>(room);
    } else {
        menu.scroll = 0;
    }
    return place;
}

// Gives the left side of a menu that belongs to an entry of another.
float PlaceBeside(const Toolkit& toolkit, const WidgetArea& area, const ScriptMenu& menu,
                  ScriptMenu& subMenu) {
    const float width = MenuWidth(toolkit, subMenu);
    subMenu.opensLeft = menu.opensLeft || area.x + area.w + width > ViewWidth(toolkit);
    return subMenu.opensLeft ? area.x - width : area.x + area.w;
}

void RunArrow(Toolkit& toolkit, ScriptMenu& menu, const WidgetArea& row, std::string_view text,
              int step) {
    const bool isHot = PointerInside(toolkit, row) && !HasOpenSubMenu(toolkit, menu);
    SetCurrentTexture(*toolkit.device, toolkit.windowing.dialogTexture);
    DrawPanel(toolkit, row, toolkit.windowing.menuColour, isHot ? hotAlpha : calmAlpha);
    DrawToolkitTextCentered(toolkit, row.x + row.w / 2, row.y + 2, text,
                            toolkit.windowing.menuTextScale,
                            isHot ? hotScrollColour : scrollColour);
    if (isHot && ClickTaken(toolkit)) {
        ConsumeToolkitClick(toolkit);
        menu.scroll += step;
    }
}

bool DrawDropDown(Toolkit& toolkit, float x, float y, ScriptMenu& menu) {
    if (!menu.open) {
        return false;
    }
    WindowingContext& windowing = toolkit.windowing;
    windowing.menuOpen = true;
    const MenuPlace place = PlaceMenu(toolkit, x, y, menu);
    const WidgetArea& area = place.area;
    const bool isOverMenu = PointerInside(toolkit, area);

    PreparePanels(toolkit);
    for (int i = place.first; i < place.end; i++) {
        const ScriptMenuEntry& entry = menu.entries[i];
        const ScriptMenu* subMenu = SubMenuOf(toolkit, entry);
        const bool isHot = (PointerInside(toolkit, place.Row(i)) && entry.enabled) ||
                           (subMenu != nullptr && subMenu->open);
        DrawPanel(toolkit, place.Row(i), windowing.menuColour, isHot ? hotAlpha : calmAlpha);
    }
    for (int i = place.first; i < place.end; i++) {
        const ScriptMenuEntry& entry = menu.entries[i];
        const WidgetArea row = place.Row(i);
        const bool isHot = PointerInside(toolkit, row);
        constexpr float margins = 16;
        const float room = area.w - margins - (entry.subMenu >= 0 ? BarHeight(toolkit) : 0);
        std::string text = ShortenWithEllipsis(toolkit, entry.text, windowing.menuTextScale, room,
                                               KeptPart::BothEnds);
        text = entry.enabled ? text : PadWithUnderscores(toolkit, text, area.w);
        DrawMenuText(toolkit, row.x + 8, row.y + 2, text,
                     entry.enabled ? Vec3{1, 1, isHot ? 0.6f : 1} : Vec3{0.4f, 0.4f, 0.4f});
        if (entry.subMenu >= 0) {
            DrawMenuText(toolkit, row.x + row.w - BarHeight(toolkit) + 3, row.y + 2, ">",
                         {1, 1, 1});
        }
    }
    for (int i = place.first; i < place.end; i++) {
        if (!ClickInside(toolkit, place.Row(i))) {
            continue;
        }
        const ScriptMenuEntry& entry = menu.entries[i];
        if (entry.subMenu >= 0) {
            ToggleSubMenu(toolkit, menu, entry);
        } else {
            CloseSubMenus(toolkit, menu);
            menu.open = true;
            windowing.resultCode = entry.id;
            ConsumeToolkitClick(toolkit);
        }
    }
    if (place.hasArrowAbove) {
        RunArrow(toolkit, menu, {area.x, area.y, area.w, place.row}, "<<<", -1);
    }
    if (place.hasArrowBelow) {
        RunArrow(toolkit, menu, place.Row(place.end), ">>>", 1);
    }
    DrawItemFrame(toolkit, area, {0.65f, 0.65f, 0.65f});

    bool isOver = isOverMenu;
    for (int i = place.first; i < place.end; i++) {
        ScriptMenu* subMenu = SubMenuOf(toolkit, menu.entries[i]);
        if (subMenu == nullptr) {
            continue;
        }
        const float left = PlaceBeside(toolkit, area, menu, *subMenu);
        isOver = DrawMenu(toolkit, left, place.Row(i).y, *subMenu) || isOver;
    }
    if (isOverMenu && toolkit.input->wheelValue != 0) {
        menu.scroll =
            std::clamp(menu.scroll + (toolkit.input->wheelValue > 0 ? 1 : -1), 0, place.lastScroll);
        toolkit.input->wheelValue = 0;
    }
    return isOver;
}

} // namespace

bool DrawMenu(Toolkit& toolkit, float x, float y, ScriptMenu& menu) {
    toolkit.windowing.inactive = IsBuried(toolkit, menu);
    return menu.isBar ? DrawBar(toolkit, x, y, menu) : DrawDropDown(toolkit, x, y, menu);
}

bool IsPointerOverMenu(Toolkit& toolkit, float x, float y, ScriptMenu& menu) {
    const auto isOverSubMenu = [&](int entry, float left, float top) {
        ScriptMenu* subMenu = SubMenuOf(toolkit, menu.entries[entry]);
        return subMenu != nullptr && IsPointerOverMenu(toolkit, left, top, *subMenu);
    };
    if (menu.isBar) {
        const std::vector<WidgetArea> areas = BarAreas(toolkit, x, y, menu);
        for (size_t i = 0; i < areas.size(); i++) {
            if (PointerInside(toolkit, areas[i]) ||
                isOverSubMenu(static_cast<int>(i), areas[i].x, y + areas[i].h)) {
                return true;
            }
        }
        return false;
    }
    if (!menu.open) {
        return false;
    }
    const MenuPlace place = PlaceMenu(toolkit, x, y, menu);
    bool isOver = PointerInside(toolkit, place.area);
    for (int i = place.first; i < place.end && !isOver; i++) {
        if (ScriptMenu* subMenu = SubMenuOf(toolkit, menu.entries[i])) {
            isOver =
                isOverSubMenu(i, PlaceBeside(toolkit, place.area, menu, *subMenu), place.Row(i).y);
        }
    }
    return isOver;
}

void OpenContextualMenu(Toolkit& toolkit, int menu) {
    constexpr float toolbarHeight = 24, belowBar = 16;
    ScriptMenu& opened = *toolkit.scriptMenus[menu];
    const Vec2& pointer = toolkit.pointer;
    const float width = MenuWidth(toolkit, opened);
    const float height = RowHeight(toolkit) * static_cast<float>(opened.entries.size());
    const float viewHeight = ViewHeight(toolkit);
    CloseMenuTree(toolkit, opened);
    opened.opensLeft = pointer.x + width > ViewWidth(toolkit);
    const float x = opened.opensLeft ? ViewWidth(toolkit) - width : pointer.x;
    float y = pointer.y;
    const float overflow = pointer.y + height - viewHeight;
    if (overflow > 0) {
        const float bars = (toolkit.windowing.menuBarShown ? BarHeight(toolkit) + belowBar : 0) +
                           (toolkit.toolbar.shown ? toolbarHeight : 0);
        y = std::max(overflow > viewHeight / 4 ? pointer.y - viewHeight / 4 : viewHeight - height,
                     bars);
    }
    toolkit.windowing.contextualX = static_cast<int>(x);
    toolkit.windowing.contextualY = static_cast<int>(y);
    toolkit.openContextualMenu = menu;
    opened.open = true;
}

void CloseMenuTree(Toolkit& toolkit, ScriptMenu& menu) {
    toolkit.windowing.menuOpen = false;
    const int atPointer = toolkit.openContextualMenu;
    if (atPointer >= 0 && toolkit.scriptMenus[atPointer].get() == &menu) {
        toolkit.openContextualMenu = -1;
    }
    menu.open = false;
    menu.scroll = 0;
    for (const ScriptMenuEntry& entry : menu.entries) {
        if (ScriptMenu* subMenu = SubMenuOf(toolkit, entry)) {
            CloseMenuTree(toolkit, *subMenu);
        }
    }
}

void CloseSubMenus(Toolkit& toolkit, ScriptMenu& menu) {
    menu.open = false;
    for (const ScriptMenuEntry& entry : menu.entries) {
        if (ScriptMenu* subMenu = SubMenuOf(toolkit, entry)) {
            CloseSubMenus(toolkit, *subMenu);
        }
    }
}

int DrawToolbar(Toolkit& toolkit, float interfaceScale) {
    constexpr float toolSize = 20, gapSize = 10, padSize = 8, popPixels = 10, popSpeed = 0.1f;
    ScriptToolbar& toolbar = toolkit.toolbar;
    if (!toolbar.shown || toolbar.tools.empty()) {
        return -1;
    }
    PreparePanels(toolkit);
    const float base = std::max(std::floor(interfaceScale * toolSize), 1.0f);
    const float stretch =
        ViewWidth(toolkit) / ((base + gapSize) * static_cast<float>(toolbar.tools.size()));
    const float size = std::max(std::floor(base * stretch), 1.0f);
    const float step = stretch * gapSize + size, pad = std::floor(stretch * padSize);
    const float top = toolkit.windowing.menuBarShown ? BarHeight(toolkit) : 0;

    SetCurrentTexture(*toolkit.device, toolbarBackTexture);
    const float height = size + 8, viewWidth = ViewWidth(toolkit);
    FillArea(toolkit, {0, top, 8, height}, {1, 1, 1, 1}, {0, 0, 0.2f, 1});
    FillArea(toolkit, {8, top, viewWidth - 16, height}, {1, 1, 1, 1}, {0.2f, 0, 0.8f, 1});
    FillArea(toolkit, {viewWidth - 8, top, 8, height}, {1, 1, 1, 1}, {0.8f, 0, 1, 1});

    int clicked = -1;
    for (size_t i = 0; i < toolbar.tools.size(); i++) {
        ToolbarTool& tool = toolbar.tools[i];
        const float left = static_cast<float>(i) * step;
        const bool isHot = IsHovered(toolkit, {left, top, size + pad, size + pad});
        tool.press = std::max(tool.press - popSpeed * toolkit.windowing.frameUnits, 0.0f);
        const bool isAtRest = tool.press <= 0;
        if (tool.enabled && isAtRest && (tool.checked || isHot)) {
            const float b = isHot ? 0.15f : 0;
            SetCurrentTexture(*toolkit.device, toolbarBackTexture);
            FillArea(toolkit, {left, top, size + pad, size + pad},
                     tool.checked ? Vec4{0.8f, 0.9f - b, 1 - b, 1} : Vec4{1, 1 - b, 1 - b, 1},
                     tool.checked ? Vec4{0, 0, 1, 1} : Vec4{1, 1, 0, 0});
        }
        const float pop = std::sin(tool.press * std::numbers::pi_v<float>) * popPixels;
        const float grey = isAtRest && !tool.checked ? 0.9f : 1;
        const float cell = static_cast<float>(toolbar.cellW) / static_cast<float>(toolbar.pictureW);
        const float u = static_cast<float>(i) * cell;
        SetCurrentTexture(*toolkit.device, tool.enabled ? toolsTexture : greyToolsTexture);
        FillArea(toolkit,
                 {left + (tool.checked && isAtRest ? 5 : 3) - pop / 2, top + 3 - pop / 2,
                  size + pop, size + pop},
                 {grey, grey, grey, 1}, {u, 0, u + cell, 1});
        if (isHot && tool.enabled && ClickTaken(toolkit)) {
            ConsumeToolkitClick(toolkit);
            clicked = tool.id;
            tool.checked = tool.toggle ? !tool.checked : tool.checked;
            tool.press = tool.toggle ? tool.press : 1;
        }
    }
    Flush2DBatch(*toolkit.device);
    return clicked;
}
