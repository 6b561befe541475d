#include "editor/panel_kit/panels.h"

#include <algorithm>

#include "editor/state/editor_program.h"

PanelList& Panels(EditorProgram& program) {
    return program.shares.Get<PanelList>();
}

EditorPanel& NewPanel(PanelList& panels) {
    return panels.emplace_back();
}

void SetPanelTitle(EditorPanel& panel, std::string title,
                   std::function<void(EditorProgram&, int code)> click) {
    panel.title = std::move(title);
    panel.click = std::move(click);
}

PanelItem& AddPanelItem(EditorPanel& panel, PanelLabel label, int kind) {
    return AddPanelItemMasked(panel, std::move(label), kind, PANEL_VOID);
}

PanelItem& AddPanelItemMasked(EditorPanel& panel, PanelLabel label, int kind, int mask) {
    return AddPanelValueItemMasked(panel, std::move(label), kind, 0, mask);
}

PanelItem& AddPanelValueItemMasked(EditorPanel& panel, PanelLabel label, int kind, int value,
                                   int mask) {
    return AddPanelValueItemFull(panel, std::move(label), kind, value, 0, 0, 0, mask);
}

PanelItem& AddPanelValueItem(EditorPanel& panel, PanelLabel label, int kind, int value, int param1,
                             int param2, int param3) {
    return AddPanelValueItemFull(panel, std::move(label), kind, value, param1, param2, param3,
                                 PANEL_VOID);
}

PanelItem& AddPanelValueItemFull(EditorPanel& panel, PanelLabel label, int kind, int value,
                                 int param1, int param2, int param3, int mask) {
    constexpr int firstTextId = 512;
    const int index = static_cast<int>(panel.items.size());
    const bool isText =
        kind == PROP_TEXT || kind == PROP_SEPARATOR || kind == PROP_CTEXT || kind == PROP_CSTEXT;
    panel.items.push_back({.label = std::move(label),
                           .index = index,
                           .id = isText ? firstTextId + index : index,
                           .kind = kind,
                           .value = value,
                           .param1 = param1,
                           .param2 = param2,
                           .param3 = param3,
                           .contextMask = mask,
                           .icons = panel.pendingIcons});
    return panel.items.back();
}

void SetPanelItemIcon(EditorPanel& panel, int slot, std::string_view fileName) {
    if (slot >= 0 && slot < std::ssize(panel.pendingIcons)) {
        panel.pendingIcons[slot] = fileName;
    }
}

EditorPanel* FindPanelByTitle(PanelList& panels, std::string_view title) {
    const auto found = std::find_if(panels.rbegin(), panels.rend(), [&](const EditorPanel& panel) {
        return !panel.scriptPanel && panel.title == title;
    });
    return found != panels.rend() ? &*found : nullptr;
}

PanelItem* FindPanelItem(EditorPanel& panel, int id) {
    const auto found = std::ranges::find(panel.items, id, &PanelItem::id);
    return found != panel.items.end() ? &*found : nullptr;
}

int ButtonCount(const PanelItem& item) {
    switch (item.kind) {
        case PROP_BUTTON:
        case PROP_BUTTON_CHECK:
            return 1;
        case PROP_2BUTTONS:
        case PROP_2BUTTONS_CHECK:
            return 2;
        case PROP_3BUTTONS:
        case PROP_3BUTTONS_CHECK:
            return 3;
        default:
            return 0;
    }
}

bool IsLatch(const PanelItem& item) {
    return item.kind == PROP_BUTTON_CHECK || item.kind == PROP_2BUTTONS_CHECK ||
           item.kind == PROP_3BUTTONS_CHECK;
}

int& ButtonState(PanelItem& item, int part) {
    return part == 1 ? item.param1 : part == 2 ? item.param2 : part == 3 ? item.param3 : item.value;
}

int ButtonState(const PanelItem& item, int part) {
    return part == 1 ? item.param1 : part == 2 ? item.param2 : part == 3 ? item.param3 : item.value;
}

void SetButtonPressed(PanelItem& item, int part, bool pressed) {
    int& state = ButtonState(item, part);
    state = pressed ? buttonPressed : std::max(state, buttonReleased);
}
