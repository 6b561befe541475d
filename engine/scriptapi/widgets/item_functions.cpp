// The widgets of dialogs: texts, buttons, check boxes, sliders, gauges and lists.

#include "engine/scriptapi/widgets/script_toolkit.h"
#include "platform/basics/utf8.h"

namespace {

int32_t Add(const ScriptCall& call, DialogItem item) {
    bwDialog* dialog = DialogAt(call);
    return dialog != nullptr ? AddDialogItem(ToolkitOf(call), *dialog, std::move(item)) : -1;
}

void AppendScriptText(DialogItem& item, std::string_view text) {
    auto& control = std::get<TextControl>(item.own);
    const std::string shown = ToFontText(text);
    control.givesUtf8 = control.givesUtf8 || shown.size() < text.size();
    AppendTextControlString(item, shown);
}

// ---- Making them. Those without an id never report anything.

template <ItemKind kind>
int32_t NewLabel(ScriptCall& call) {
    return Add(call, {.kind = kind, .text = std::string(call.Text(1)), .box = BoxFrom(call, 2)});
}

template <ItemKind kind>
int32_t NewLabelled(ScriptCall& call) {
    return Add(call, {.kind = kind,
                      .id = call.Int(1),
                      .text = std::string(call.Text(2)),
                      .box = BoxFrom(call, 3)});
}

int32_t NewTextControl(ScriptCall& call) {
    DialogItem item = {.kind = ItemKind::TextControl,
                       .id = call.Int(1),
                       .text = std::string(call.Text(2)),
                       .box = BoxFrom(call, 4),
                       .own = TextControl{.multiLine = call.Int(3) != 0}};
    AppendScriptText(item, item.text);
    return Add(call, std::move(item));
}

int32_t NewListBox(ScriptCall& call) {
    return Add(call, {.kind = ItemKind::ListBox,
                      .id = call.Int(1),
                      .box = BoxFrom(call, 3),
                      .own = ListBox{.multiSelect = call.Int(2) != 0}});
}

int32_t NewFileControl(ScriptCall& call) {
    return Add(call, {.kind = ItemKind::FileControl,
                      .id = call.Int(1),
                      .box = BoxFrom(call, 3),
                      .own = FileControl{.multiSelect = call.Int(2) != 0}});
}

int32_t NewGauge(ScriptCall& call) {
    return Add(call, {.kind = ItemKind::Gauge,
                      .id = call.Int(1),
                      .box = BoxFrom(call, 3),
                      .own = GaugeRange{.range = call.Int(2)}});
}

int32_t NewSlider(ScriptCall& call) {
    const int a = call.Int(3), b = call.Int(4);
    return Add(call, {.kind = ItemKind::Slider,
                      .id = call.Int(1),
                      .box = BoxFrom(call, 5),
                      .value = call.Int(2),
                      .own = SliderRange{.minimum = a, .maximum = std::max(a, b)}});
}

// ---- All kinds

template <int ItemBox::*field>
int32_t GetField(ScriptCall& call) {
    const DialogItem* item = DialogItemAt(call);
    return item != nullptr ? item->box.*field : -1;
}

template <int ItemBox::*first, int ItemBox::*second>
int32_t SetFields(ScriptCall& call) {
    DialogItem* item = DialogItemAt(call);
    if (item == nullptr) {
        return -1;
    }
    item->box.*first = PixelFrom(call, 2);
    item->box.*second = PixelFrom(call, 3);
    return 0;
}

int32_t SetLabel(ScriptCall& call) {
    DialogItem* item = DialogItemAt(call);
    if (item == nullptr) {
        return -1;
    }
    item->text = call.Text(2).substr(0, textControlLength);
    item->changed = true;
    return 0;
}

int32_t GetCheckBox(ScriptCall& call) {
    const DialogItem* item = DialogItemAt(call);
    return item != nullptr ? item->value == 1 : -1;
}

int32_t GetValue(ScriptCall& call) {
    const DialogItem* item = DialogItemAt(call);
    return item != nullptr ? item->value : -1;
}

template <bool isSwitch>
int32_t SetValue(ScriptCall& call) {
    DialogItem* item = DialogItemAt(call);
    if (item == nullptr) {
        return -1;
    }
    item->value = isSwitch ? int{call.Int(2) == 1} : call.Int(2);
    item->changed = true;
    return 0;
}

// ---- Gauges

template <int GaugeRange::*field>
int32_t GetGauge(ScriptCall& call) {
    const auto* gauge = OwnOfItem<GaugeRange>(call);
    return gauge != nullptr ? gauge->*field : -1;
}

int32_t SetGauge(ScriptCall& call) {
    auto* gauge = OwnOfItem<GaugeRange>(call);
    if (gauge == nullptr) {
        return -1;
    }
    gauge->position = call.Int(2);
    return 0;
}

// ---- Texts

int32_t GetControlText(ScriptCall& call) {
    const auto* control = OwnOfItem<TextControl>(call);
    if (control == nullptr) {
        return -1;
    }
    const std::string& text = control->editor.document.text;
    call.SetText(2, control->givesUtf8 ? Utf8FromWindows1252(text) : text);
    return 0;
}

enum class TextChangeKind { Set, Add, Clear };

template <TextChangeKind kind>
int32_t ChangeControlText(ScriptCall& call) {
    if (OwnOfItem<TextControl>(call) == nullptr) {
        return -1;
    }
    DialogItem& item = *DialogItemAt(call);
    if (kind != TextChangeKind::Add) {
        ClearTextControl(item);
    }
    if (kind != TextChangeKind::Clear) {
        AppendScriptText(item, call.Text(2));
    }
    return 0;
}

// ---- Lists

int32_t AddToList(ScriptCall& call) {
    if (OwnOfItem<ListBox>(call) == nullptr) {
        return -1;
    }
    AddListBoxItem(*DialogItemAt(call), call.Text(2));
    return 0;
}

int32_t ClearList(ScriptCall& call) {
    if (OwnOfItem<ListBox>(call) == nullptr) {
        return -1;
    }
    ClearListBox(*DialogItemAt(call));
    return 0;
}

int32_t GetListCount(ScriptCall& call) {
    const auto* list = OwnOfItem<ListBox>(call);
    return list != nullptr ? static_cast<int32_t>(list->items.size()) : -1;
}

int32_t GiveEntry(const ScriptCall& call, const ListBox* list, int64_t entry, int textArgument) {
    if (list == nullptr || entry < 0 || entry >= std::ssize(list->items)) {
        return -1;
    }
    call.SetText(textArgument, list->items[entry]);
    return 0;
}

int32_t GetEntry(ScriptCall& call) {
    return GiveEntry(call, OwnOfItem<ListBox>(call), call.Int(2), 3);
}

int32_t GetSelectedEntry(ScriptCall& call) {
    const auto* list = OwnOfItem<ListBox>(call);
    return GiveEntry(call, list, list != nullptr ? list->selectedIndex : -1, 2);
}

int32_t GetSelectedIndex(ScriptCall& call) {
    const auto* list = OwnOfItem<ListBox>(call);
    return list != nullptr ? list->selectedIndex : -1;
}

int32_t SetSelectedIndex(ScriptCall& call) {
    auto* list = OwnOfItem<ListBox>(call);
    if (list == nullptr) {
        return -1;
    }
    list->selectedIndex = call.Int(2);
    return 0;
}

int32_t GetFlag(ScriptCall& call) {
    auto* list = OwnOfItem<ListBox>(call);
    const uint8_t* flag = list != nullptr ? ElementAt(call, 2, list->selected) : nullptr;
    return flag != nullptr ? *flag : -1;
}

int32_t SetFlag(ScriptCall& call) {
    auto* list = OwnOfItem<ListBox>(call);
    uint8_t* flag = list != nullptr ? ElementAt(call, 2, list->selected) : nullptr;
    if (flag == nullptr) {
        return -1;
    }
    *flag = static_cast<uint8_t>(call.Int(3));
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"newStaticText", NewLabel<ItemKind::StaticText>},
    {"newStaticBox", NewLabel<ItemKind::StaticBox>},
    {"newButton", NewLabelled<ItemKind::Button>},
    {"newCheckBox", NewLabelled<ItemKind::CheckBox>},
    {"newTextCtrl", NewTextControl},
    {"newListBox", NewListBox},
    {"newFileCtrl", NewFileControl},
    {"newGauge", NewGauge},
    {"newSlider", NewSlider},
    {"getItemX", GetField<&ItemBox::x>},
    {"getItemY", GetField<&ItemBox::y>},
    {"getItemW", GetField<&ItemBox::w>},
    {"getItemH", GetField<&ItemBox::h>},
    {"setItemXY", SetFields<&ItemBox::x, &ItemBox::y>},
    {"setItemWH", SetFields<&ItemBox::w, &ItemBox::h>},
    {"setLabel", SetLabel},
    {"getCheckBoxState", GetCheckBox},
    {"setCheckBoxState", SetValue<true>},
    {"getSliderValue", GetValue},
    {"setSliderValue", SetValue<false>},
    {"getGaugeValue", GetGauge<&GaugeRange::position>},
    {"getGaugeRange", GetGauge<&GaugeRange::range>},
    {"setGaugeValue", SetGauge},
    {"getTextCtrlString", GetControlText},
    {"setTextCtrlString", ChangeControlText<TextChangeKind::Set>},
    {"addTextCtrlString", ChangeControlText<TextChangeKind::Add>},
    {"resetTextCtrl", ChangeControlText<TextChangeKind::Clear>},
    {"setListItem", AddToList},
    {"clearList", ClearList},
    {"getListItemNumber", GetListCount},
    {"getListItem", GetEntry},
    {"getListItemSelected", GetSelectedIndex},
    {"setListItemSelected", SetSelectedIndex},
    {"getListItemSel", GetSelectedEntry},
    {"getListSelection", GetFlag},
    {"setListSelection", SetFlag},
};

} // namespace

void BindWidgetsItemFunctions(Session& session) {
    BindHandlers(session, handlers);
}
