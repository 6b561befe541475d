#include "engine/runtime/toolkit/toolkit.h"

#include <algorithm>

#include "platform/basics/convert.h"

namespace {

constexpr int firstBitmapTexture = 1800, endOfBitmapTextures = 2035;

// The lowest one that no bitmap has.
int FreeBitmapTexture(const Toolkit& toolkit) {
    std::array<bool, endOfBitmapTextures - firstBitmapTexture> used = {};
    for (const std::unique_ptr<bwDialog>& dialog : toolkit.scriptDialogs) {
        if (dialog == nullptr) {
            continue;
        }
        for (const DialogItem& item : dialog->items) {
            const auto* view = std::get_if<BitmapView>(&item.own);
            if (view != nullptr && view->textureSlot >= 0) {
                used[view->textureSlot - firstBitmapTexture] = true;
            }
        }
    }
    const auto free = std::ranges::find(used, false);
    return free != used.end() ? firstBitmapTexture + static_cast<int>(free - used.begin()) : -1;
}

ItemBox ScaledBox(const ItemBox& box, float scale) {
    const auto scaled = [scale](int value) {
        return TruncateToInt(static_cast<float>(value) * scale);
    };
    return {scaled(box.x), scaled(box.y), scaled(box.w), scaled(box.h)};
}

bool LeadsTo(const Toolkit& toolkit, const ScriptMenu& menu, const ScriptMenu& wanted) {
    return &menu == &wanted || std::ranges::any_of(menu.entries, [&](const ScriptMenuEntry& entry) {
        return entry.subMenu >= 0 && LeadsTo(toolkit, *toolkit.scriptMenus[entry.subMenu], wanted);
    });
}

void Flatten(const Toolkit& toolkit, const ScriptMenu& menu, std::vector<FlatMenuEntry>& flat) {
    for (const ScriptMenuEntry& entry : menu.entries) {
        if (entry.subMenu < 0) {
            flat.push_back({.id = entry.id, .text = entry.text, .enabled = entry.enabled});
            continue;
        }
        flat.push_back({.kind = FlatMenuEntry::Kind::BeginSubMenu, .text = entry.text});
        Flatten(toolkit, *toolkit.scriptMenus[entry.subMenu], flat);
        flat.push_back({.kind = FlatMenuEntry::Kind::EndSubMenu});
    }
}

int AddMenuTo(std::array<std::unique_ptr<ScriptMenu>, menuLimit>& menus, bool isBar) {
    const int place = FirstFreePlace(menus);
    if (place >= 0) {
        menus[place] = std::make_unique<ScriptMenu>();
        menus[place]->isBar = isBar;
    }
    return place;
}

} // namespace

int AddDialog(Toolkit& toolkit, std::string_view title, const ItemBox& box) {
    const int place = FirstFreePlace(toolkit.scriptDialogs);
    if (place >= 0) {
        toolkit.scriptDialogs[place] = std::make_unique<bwDialog>();
        bwDialog& dialog = *toolkit.scriptDialogs[place];
        dialog.text = title;
        dialog.box = dialog.baseBox = box;
        dialog.serial = ++toolkit.lastSerial;
    }
    return place;
}

int AddDialogItem(Toolkit& toolkit, bwDialog& dialog, DialogItem item) {
    if (dialog.items.size() >= dialogItemLimit) {
        return -1;
    }
    if (auto* view = std::get_if<BitmapView>(&item.own)) {
        view->textureSlot = FreeBitmapTexture(toolkit);
    }
    item.baseBox = item.box;
    item.serial = ++toolkit.lastSerial;
    dialog.items.push_back(std::move(item));
    return static_cast<int>(dialog.items.size()) - 1;
}

void FreeDialog(Toolkit& toolkit, int dialog) {
    for (const DialogItem& item : toolkit.scriptDialogs[dialog]->items) {
        if (const auto* view = std::get_if<BitmapView>(&item.own)) {
            FreeTextureSlot(*toolkit.textures, view->textureSlot);
        }
        if (item.serial == toolkit.windowing.focusedItem) {
            toolkit.windowing.focusedItem = 0;
        }
    }
    toolkit.scriptDialogs[dialog] = nullptr;
}

bwDialog* FindDialog(Toolkit& toolkit, int place, int64_t serial) {
    bwDialog* dialog = toolkit.scriptDialogs[place].get();
    return dialog != nullptr && dialog->serial == serial ? dialog : nullptr;
}

std::vector<int> StackDialogs(const Toolkit& toolkit) {
    std::vector<int> places;
    for (int i = 0; i < dialogLimit; i++) {
        if (toolkit.scriptDialogs[i] != nullptr) {
            places.push_back(i);
        }
    }
    std::ranges::stable_sort(places, {}, [&](int place) {
        const bwDialog& dialog = *toolkit.scriptDialogs[place];
        return dialog.isMessage ? dialog.serial : 0;
    });
    return places;
}

int MessageBoxDialog(const Toolkit& toolkit) {
    const std::vector<int> places = StackDialogs(toolkit);
    return !places.empty() && toolkit.scriptDialogs[places.back()]->isMessage ? places.back() : -1;
}

void CenterDialog(bwDialog& dialog, int viewWidth, int viewHeight) {
    dialog.box.x = dialog.baseBox.x = (viewWidth - dialog.box.w) / 2;
    dialog.box.y = dialog.baseBox.y = (viewHeight - dialog.box.h) / 2;
}

void ScaleDialogItems(bwDialog& dialog, float scale) {
    constexpr float smallest = 0.1f, largest = 100;
    dialog.scale = scale > smallest ? std::min(scale, largest) : smallest;
    for (DialogItem& item : dialog.items) {
        item.box = ScaledBox(item.baseBox, dialog.scale);
    }
    const ItemBox size = ScaledBox(dialog.baseBox, dialog.scale);
    dialog.box.w = size.w;
    dialog.box.h = size.h;
}

void AppendTextControlString(DialogItem& item, std::string_view text) {
    auto* control = std::get_if<TextControl>(&item.own);
    if (control == nullptr) {
        return;
    }
    std::string whole = control->editor.document.text;
    std::ranges::copy_if(text, std::back_inserter(whole), [](char c) { return c != '\r'; });
    whole.resize(std::min<size_t>(whole.size(), textControlLength));
    const int topLine = control->editor.topLine;
    SetEditorText(control->editor, whole);
    MoveCursor(control->editor, static_cast<int>(whole.size()));
    control->editor.topLine = topLine;
    item.changed = true;
}

void ClearTextControl(DialogItem& item) {
    if (auto* control = std::get_if<TextControl>(&item.own)) {
        SetEditorText(control->editor, {});
        item.changed = true;
    }
}

void AddListBoxItem(DialogItem& item, std::string_view text) {
    auto* list = std::get_if<ListBox>(&item.own);
    if (list != nullptr && list->items.size() < listItemLimit) {
        list->items.emplace_back(text);
        list->selected.push_back(0);
        item.changed = true;
    }
}

void ClearListBox(DialogItem& item) {
    if (auto* list = std::get_if<ListBox>(&item.own)) {
        list->items.clear();
        list->selected.clear();
        item.changed = true;
    }
}

void SetBitmapPicture(DialogItem& item, const ImageBuffer& picture) {
    auto* view = std::get_if<BitmapView>(&item.own);
    if (view == nullptr || picture.pixels.empty()) {
        return;
    }
    const int width = view->picture.width, height = view->picture.height;
    view->shownTexture.reset();
    view->isUploaded = false;
    view->picture = picture;
    ExpandGreyImage(view->picture);
    ImageResizeNearest(view->picture, width, height);
    item.changed = true;
}

std::vector<std::string> CollectSelectedFiles(const DialogItem& item) {
    std::vector<std::string> names;
    if (const auto* control = std::get_if<FileControl>(&item.own)) {
        for (size_t i = 0; i < control->files.size(); i++) {
            if (control->selected[i] != 0) {
                names.push_back(control->files[i]);
            }
        }
    }
    return names;
}

int AddMenu(Toolkit& toolkit) {
    return AddMenuTo(toolkit.scriptMenus, false);
}

int AddMenuBar(Toolkit& toolkit) {
    return AddMenuTo(toolkit.scriptMenuBars, true);
}

bool AppendMenuItem(ScriptMenu& menu, int id, std::string_view text) {
    if (menu.entries.size() >= menuEntryLimit) {
        return false;
    }
    menu.entries.push_back({.text = std::string(text), .id = id});
    return true;
}

bool AppendSubMenu(Toolkit& toolkit, ScriptMenu& menu, int subMenu, std::string_view text) {
    const bool exists = subMenu >= 0 && subMenu < menuLimit && toolkit.scriptMenus[subMenu];
    if (!exists || LeadsTo(toolkit, *toolkit.scriptMenus[subMenu], menu) ||
        !AppendMenuItem(menu, -1, text)) {
        return false;
    }
    menu.entries.back().subMenu = subMenu;
    return true;
}

void SetMenuItemEnabled(Toolkit& toolkit, ScriptMenu& menu, int id, bool enabled) {
    for (ScriptMenuEntry& entry : menu.entries) {
        if (entry.id == id) {
            entry.enabled = enabled;
        } else if (entry.subMenu >= 0) {
            SetMenuItemEnabled(toolkit, *toolkit.scriptMenus[entry.subMenu], id, enabled);
        }
    }
}

void FreeMenu(Toolkit& toolkit, int menu) {
    toolkit.scriptMenus[menu] = nullptr;
    if (toolkit.openContextualMenu == menu) {
        toolkit.openContextualMenu = -1;
    }
    for (auto* menus : {&toolkit.scriptMenus, &toolkit.scriptMenuBars}) {
        for (const std::unique_ptr<ScriptMenu>& other : *menus) {
            if (other == nullptr) {
                continue;
            }
            for (ScriptMenuEntry& entry : other->entries) {
                entry.subMenu = entry.subMenu == menu ? -1 : entry.subMenu;
            }
        }
    }
}

std::vector<FlatMenuEntry> FlattenScriptMenu(const Toolkit& toolkit, const ScriptMenu& menu) {
    std::vector<FlatMenuEntry> flat;
    Flatten(toolkit, menu, flat);
    return flat;
}

void AddToolbarTool(ScriptToolbar& toolbar, int id, bool toggle) {
    if (toolbar.tools.size() < toolLimit) {
        toolbar.tools.push_back({.id = id, .toggle = toggle});
    }
}

ToolbarTool* FindTool(ScriptToolbar& toolbar, int id) {
    const auto tool = std::ranges::find(toolbar.tools, id, &ToolbarTool::id);
    return tool != toolbar.tools.end() ? &*tool : nullptr;
}
