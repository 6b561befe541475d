#include "editor/projects/module_windows.h"

#include <algorithm>

#include "editor/dialog_kit/file_list.h"
#include "editor/projects/modules.h"
#include "editor/state/editor_program.h"
#include "editor/state/requests.h"
#include "engine/animation/keyframe_track.h"
#include "engine/runtime/toolkit/file_control.h"
#include "engine/scriptapi/widgets/script_toolkit.h"
#include "platform/basics/utf8.h"
#include "platform/files/path_names.h"
#include "platform/ui/dialog.h"
#include "platform/ui/main_window.h"

namespace {

// Controls have the number of their item behind these. Choosers of files have three.
constexpr int firstControl = 1000, firstNameField = 10000, firstCaption = 20000;
constexpr int firstMenuCommand = 0x40000000; // of the entries of menus, behind all editor commands

struct ModuleWindow {
    int place = -1;     // of the dialog among the script's
    int64_t serial = 0; // its own
    std::shared_ptr<Dialog> dialog;
};

// A share of the program.
struct ModuleWindows {
    std::vector<ModuleWindow> windows;
    int openMenu = -1; // that was shown at the pointer last
};

// ---- Opening

// Scripts place their widgets for letters of 6 x 13 pixels. No screen shows windows that are larger
// than the limit.
DialogPlace PlaceOf(const ItemBox& box) {
    static constexpr int farthest = 4096;
    const auto across = [](int pixels) { return std::clamp(pixels, -farthest, farthest) * 4 / 6; };
    const auto down = [](int pixels) { return std::clamp(pixels, -farthest, farthest) * 8 / 13; };
    return {across(box.x), down(box.y), across(box.w), down(box.h)};
}

ControlKind KindOf(const DialogItem& item) {
    switch (item.kind) {
        case ItemKind::TextControl:
            return std::get<TextControl>(item.own).multiLine ? ControlKind::TextBox
                                                             : ControlKind::Edit;
        case ItemKind::CheckBox:
            return ControlKind::Check;
        case ItemKind::StaticBox:
            return ControlKind::Group;
        case ItemKind::Bitmap:
            return ControlKind::Picture;
        case ItemKind::Button:
            return item.id == messageBoxButton ? ControlKind::DefaultButton : ControlKind::Button;
        case ItemKind::Slider:
            return ControlKind::Slider;
        case ItemKind::FileControl:
        case ItemKind::ListBox:
            return ControlKind::List;
        case ItemKind::Gauge:
            return ControlKind::Progress;
        case ItemKind::StaticText:
            break;
    }
    return ControlKind::Label;
}

ItemBox NativeBox(const DialogItem& item) {
    constexpr int lineHeight = 24, belowFiles = 80;
    ItemBox box = item.baseBox;
    const bool isLine =
        item.kind == ItemKind::TextControl && !std::get<TextControl>(item.own).multiLine;
    const bool isWideButton = item.kind == ItemKind::Button && box.w > 2 * box.h;
    if (isLine || isWideButton) {
        box.h = lineHeight;
    } else if (item.kind == ItemKind::FileControl) {
        box.h = std::max(box.h - belowFiles, lineHeight);
    }
    return box;
}

void AddControls(std::vector<DialogControl>& controls, const DialogItem& item, int index) {
    constexpr int nameAbove = 72, captionAbove = 40, lineHeight = 24;
    DialogControl control = {.id = firstControl + index,
                             .kind = KindOf(item),
                             .text = item.text,
                             .place = PlaceOf(NativeBox(item))};
    if (const auto* range = std::get_if<SliderRange>(&item.own)) {
        control.minimum = range->minimum;
        control.maximum = range->maximum;
    } else if (const auto* gauge = std::get_if<GaugeRange>(&item.own)) {
        control.maximum = std::max(gauge->range, 1);
    } else if (const auto* list = std::get_if<ListBox>(&item.own)) {
        control.several = list->multiSelect;
    }
    const auto* files = std::get_if<FileControl>(&item.own);
    control.several = control.several || (files != nullptr && files->multiSelect);
    if (item.kind == ItemKind::TextControl || files != nullptr) {
        control.text = {}; // they get their texts later
    }
    if (files != nullptr) {
        control.columns = "Name\tSize";
        control.sizesColumn = true;
    }
    controls.push_back(control);
    if (files != nullptr) {
        const ItemBox& box = item.baseBox;
        controls.push_back({.id = firstNameField + index,
                            .kind = ControlKind::Edit,
                            .place = PlaceOf({box.x, box.y + box.h - nameAbove, box.w, lineHeight}),
                            .takesReturn = true});
        controls.push_back(
            {.id = firstCaption + index,
             .place = PlaceOf({box.x, box.y + box.h - captionAbove, box.w, lineHeight})});
    }
}

// ---- From the script's widgets to the controls

void ShowFiles(Dialog& window, const DialogItem& item, int index) {
    const auto& control = std::get<FileControl>(item.own);
    std::vector<ListItem> items;
    for (const std::string& name : control.folders) {
        items.push_back(FileListItem({.name = name, .isFolder = true}));
    }
    for (const std::string& name : control.files) {
        const int64_t size = FileSize(JoinPath(control.folder, name)).value_or(0);
        items.push_back(FileListItem({.name = name, .size = size}));
    }
    window.SetItems(firstControl + index, items);
    window.SetText(firstNameField + index, control.chosenPath);
    window.SetText(firstCaption + index, ToUtf8(item.text));
}

void ShowItem(Dialog& window, const DialogItem& item, int index) {
    const int id = firstControl + index;
    if (const auto* control = std::get_if<TextControl>(&item.own)) {
        window.SetText(id, Utf8FromWindows1252(control->editor.document.text));
    } else if (const auto* list = std::get_if<ListBox>(&item.own)) {
        std::vector<ListItem> items;
        for (const std::string& text : list->items) {
            items.push_back({.text = ToUtf8(text)});
        }
        window.SetItems(id, items);
        window.Select(id, list->selectedIndex);
    } else if (const auto* view = std::get_if<BitmapView>(&item.own)) {
        window.SetPicture(id, {view->picture.width, view->picture.height, view->picture.pixels});
    } else if (item.kind == ItemKind::FileControl) {
        ShowFiles(window, item, index);
    } else if (item.kind == ItemKind::Slider) {
        window.SetValue(id, item.value);
    } else {
        window.SetText(id, ToUtf8(item.text));
        window.SetChecked(id, item.value == 1);
    }
}

void ShowChanges(Dialog& window, bwDialog& dialog, bool showsAll) {
    for (int i = 0; i < std::ssize(dialog.items); i++) {
        DialogItem& item = dialog.items[i];
        if (std::exchange(item.changed, false) || showsAll) {
            ShowItem(window, item, i);
        }
        const auto* gauge = std::get_if<GaugeRange>(&item.own);
        if (gauge != nullptr && window.Value(firstControl + i) != gauge->position) {
            window.SetValue(firstControl + i, gauge->position);
        }
    }
}

// ---- From the controls to the widgets

int TakeFileEvent(const Dialog& window, DialogItem& item, const ControlEvent& event, int index) {
    auto& control = std::get<FileControl>(item.own);
    const int folderCount = static_cast<int>(control.folders.size());
    if (event.id == firstNameField + index) {
        control.chosenPath = window.Text(event.id);
        return event.action == ControlAction::Entered ? OpenTypedPath(item) : -1;
    }
    std::ranges::fill(control.selected, 0);
    for (const int selected : window.AllSelected(event.id)) {
        if (selected >= folderCount && selected - folderCount < std::ssize(control.files)) {
            control.selected[selected - folderCount] = 1;
        }
    }
    const int chosen = window.Selected(event.id);
    if (event.action != ControlAction::DoubleClicked || chosen < 0) {
        return -1;
    }
    item.changed = true;
    if (chosen < folderCount) {
        return OpenListedFolder(item, std::string(control.folders[chosen]));
    }
    return ChooseFile(item, JoinPath(control.folder, control.files[chosen - folderCount]));
}

// Gives what MESSAGE_OPTION will be.
int TakeEvent(const Dialog& window, DialogItem& item, const ControlEvent& event, int index) {
    if (auto* control = std::get_if<TextControl>(&item.own)) {
        SetEditorText(control->editor,
                      ToFontText(window.Text(event.id)).substr(0, textControlLength));
    } else if (auto* list = std::get_if<ListBox>(&item.own)) {
        if (event.action == ControlAction::DoubleClicked) {
            list->selectedIndex = window.Selected(event.id);
        }
        std::ranges::fill(list->selected, 0);
        for (const int selected : window.AllSelected(event.id)) {
            if (selected < std::ssize(list->selected)) {
                list->selected[selected] = list->multiSelect ? 1 : 0;
            }
        }
    } else if (item.kind == ItemKind::FileControl) {
        return TakeFileEvent(window, item, event, index);
    } else if (item.kind == ItemKind::Slider) {
        item.value = window.Value(event.id);
    } else if (item.kind == ItemKind::CheckBox) {
        item.value = window.Checked(event.id) ? 1 : 0;
    }
    return -1;
}

void OpenModuleWindow(EditorProgram& program, Session& session, int place, bwDialog& dialog) {
    std::vector<DialogControl> controls;
    for (const bool isBox : {true, false}) { // boxes lie below what they hold
        for (int i = 0; i < std::ssize(dialog.items); i++) {
            if ((dialog.items[i].kind == ItemKind::StaticBox) == isBox) {
                AddControls(controls, dialog.items[i], i);
            }
        }
    }
    const int64_t serial = dialog.serial;
    const auto takeEvent = [&program, &session, place, serial](const Dialog& window,
                                                               const ControlEvent& event) {
        const int index =
            event.id % firstNameField - (event.id < firstNameField ? firstControl : 0);
        bwDialog* shown = FindDialog(RunShare<ScriptToolkit>(session).toolkit, place, serial);
        if (shown == nullptr || index < 0 || index >= std::ssize(shown->items)) {
            return;
        }
        DialogItem& item = shown->items[index];
        const int result = TakeEvent(window, item, event, index);
        RunShare<ScriptToolkit>(session).nativeEvents.push_back(
            {WindowingSource::Dialog, place, item.id, result, serial});
        RequestFrame(program);
    };
    const DialogPlace size = PlaceOf({0, 0, dialog.baseBox.w, dialog.baseBox.h});
    const std::string title = ToUtf8(dialog.text);
    std::shared_ptr<Dialog> window =
        OpenDialog({.title = title,
                    .controls = controls,
                    .width = size.width,
                    .height = size.height,
                    .modal = false},
                   {.opened = [&dialog](Dialog& opened) { ShowChanges(opened, dialog, true); },
                    .control = takeEvent,
                    .closed = [&program](Dialog&, int) { RequestFrame(program); }});
    program.shares.Get<ModuleWindows>().windows.push_back({place, serial, std::move(window)});
}

// ---- Menus

void ShowModuleMenu(EditorProgram& program, Toolkit& toolkit) {
    const int menu = std::exchange(toolkit.openContextualMenu, -1);
    if (menu < 0 || program.window == nullptr) {
        return;
    }
    const std::vector<FlatMenuEntry> entries =
        FlattenScriptMenu(toolkit, *toolkit.scriptMenus[menu]);
    std::vector<std::string> texts;
    for (const FlatMenuEntry& entry : entries) {
        texts.push_back(ToUtf8(entry.text));
    }
    std::vector<MenuItem> items;
    int level = 0;
    for (size_t i = 0; i < entries.size(); i++) {
        const FlatMenuEntry& entry = entries[i];
        if (entry.kind == FlatMenuEntry::Kind::EndSubMenu) {
            level--;
            continue;
        }
        const bool isEntry = entry.kind == FlatMenuEntry::Kind::Entry;
        const bool hasCommand = isEntry && entry.id >= 0 && entry.id < firstMenuCommand;
        items.push_back({.level = level,
                         .command = hasCommand ? firstMenuCommand + entry.id : 0,
                         .text = texts[i],
                         .enabled = entry.enabled});
        level += isEntry ? 0 : 1;
    }
    program.shares.Get<ModuleWindows>().openMenu = menu;
    program.window->ShowContextMenu(items);
}

} // namespace

void UpdateModuleWindows(EditorProgram& program, Session& session) {
    Toolkit& toolkit = RunShare<ScriptToolkit>(session).toolkit;
    std::vector<ModuleWindow>& windows = program.shares.Get<ModuleWindows>().windows;
    for (const ModuleWindow& window : windows) {
        bwDialog* dialog = FindDialog(toolkit, window.place, window.serial);
        if (!window.dialog->Open() && dialog != nullptr) {
            CloseDialog(session, window.place); // the user has closed the window
        } else if (dialog == nullptr) {
            window.dialog->Close();
        } else {
            ShowChanges(*window.dialog, *dialog, false);
        }
    }
    std::erase_if(windows, [](const ModuleWindow& window) { return !window.dialog->Open(); });
    for (const int place : StackDialogs(toolkit)) {
        bwDialog& dialog = *toolkit.scriptDialogs[place];
        if (std::ranges::count(windows, dialog.serial, &ModuleWindow::serial) == 0) {
            OpenModuleWindow(program, session, place, dialog);
        }
    }
    ShowModuleMenu(program, toolkit);
}

void CloseModuleWindows(EditorProgram& program) {
    for (const ModuleWindow& window :
         std::exchange(program.shares.Get<ModuleWindows>().windows, {})) {
        window.dialog->Close();
    }
}

bool TakeModuleMenuCommand(EditorProgram& program, int command) {
    if (command < firstMenuCommand) {
        return false;
    }
    if (ModuleRunsHere(program)) {
        RunShare<ScriptToolkit>(*program.modules->running->session)
            .nativeEvents.push_back({WindowingSource::ContextualMenu,
                                     program.shares.Get<ModuleWindows>().openMenu,
                                     command - firstMenuCommand});
        RequestFrame(program);
    }
    return true;
}
