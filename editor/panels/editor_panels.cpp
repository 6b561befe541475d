#include "editor/panels/editor_panels.h"

#include <algorithm>
#include <cmath>
#include <map>
#include <utility>
#include <vector>

#include "editor/panel_kit/panel_column.h"
#include "editor/panels/informations.h"
#include "editor/panels/panel_buttons.h"
#include "editor/panels/panel_parts.h"
#include "editor/panels/panel_scripts.h"
#include "editor/panels/shortcut_pages.h"

namespace {

using CommandTest = std::function<bool(int)>;

// An item as it appears: without the buttons that have nothing to do.
struct ShownItem {
    PanelItem item;
    bool isControl = false;
    std::vector<PanelButton> buttons = {}; // from the left
};

std::string_view LabelPart(std::string_view label, int part) {
    for (; part > 1; part--) {
        label.remove_prefix(label.find(';') + 1);
    }
    return label.substr(0, label.find(';'));
}

// "Size+;Size-", "X-;Y-;Z-"
bool IsStepper(std::string_view label) {
    const std::string_view first = LabelPart(label, 1);
    const size_t last = first.find_last_not_of(' ');
    return last != first.npos && (first[last] == '+' || first[last] == '-');
}

void DropMissingButtons(ShownItem& shown) {
    constexpr std::array<int, 3> kindOfCount = {PROP_BUTTON, PROP_2BUTTONS, PROP_3BUTTONS};
    PanelItem& item = shown.item;
    std::string label;
    std::array<std::string, 3> icons;
    for (size_t i = 0; const PanelButton& button : shown.buttons) {
        label += i > 0 ? ";" : "";
        label += LabelPart(item.label.Text(), button.part);
        icons[i++] = item.icons[button.part - 1];
    }
    item.label = label;
    item.icons = icons;
    item.kind = kindOfCount[shown.buttons.size() - 1];
}

ShownItem MakeItem(const ItemRow& row, PanelTexts& texts, std::span<const PanelButton> buttons,
                   const CommandTest& commandExists) {
    ShownItem shown;
    PanelItem& item = shown.item;
    item.label = row.label.line != nullptr ? PanelLabel(&(texts.*row.label.line)) : row.label.text;
    item.id = row.id;
    item.kind = row.kind;
    item.contextMask = row.mask;
    std::tie(item.value, item.param1, item.param2, item.param3) = std::tuple_cat(row.start);
    std::ranges::copy(row.icons, item.icons.begin());
    item.repeats = IsStepper(item.label.Text());

    const int count = ButtonCount(item);
    shown.isControl = count > 0 || row.kind == PROP_SLIDER || row.kind == PROP_SWITCH;
    for (int part = count > 1 ? 1 : 0; shown.isControl && part <= (count > 1 ? count : 0); part++) {
        const auto found = std::ranges::find_if(buttons, [&](const PanelButton& button) {
            return button.id == row.id && (button.part == part || button.part == allParts);
        });
        if (found != buttons.end() &&
            (found->action.command < 0 || commandExists(found->action.command))) {
            shown.buttons.push_back(
                {row.id, part, found->action, found->part == allParts ? part : found->level});
        }
    }
    if (IsLatch(item) && std::ssize(shown.buttons) < count) {
        shown.buttons.clear(); // their parts are read by number, so they appear together
    } else if (!shown.buttons.empty() && std::ssize(shown.buttons) < count) {
        DropMissingButtons(shown);
    }
    return shown;
}

bool HasButtons(const ShownItem& shown) {
    return !shown.buttons.empty();
}

// A section reaches from its title to the next one.
std::vector<ShownItem> DropEmptySections(const std::vector<ShownItem>& items) {
    std::vector<ShownItem> kept;
    for (auto first = items.begin(); first != items.end();) {
        const auto end = std::find_if(first + 1, items.end(), [](const ShownItem& shown) {
            return shown.item.kind == PROP_CSTEXT;
        });
        if (std::any_of(first, end, HasButtons) ||
            std::none_of(first, end, std::mem_fn(&ShownItem::isControl))) {
            std::copy_if(first, end, std::back_inserter(kept), [](const ShownItem& shown) {
                return !shown.isControl || HasButtons(shown);
            });
        }
        first = end;
    }
    return kept;
}

void RunButton(EditorProgram& program, const PanelButton& button) {
    if (button.action.handler != nullptr) {
        button.action.handler(program, button.level);
    } else if (button.action.command >= 0) {
        PostCommand(program, button.action.command);
    }
}

void BuildPanel(EditorProgram& program, std::string_view title, std::span<const ItemRow> rows,
                std::span<const PanelButton> buttons, const CommandTest& commandExists) {
    std::vector<ShownItem> items;
    for (const ItemRow& row : rows) {
        items.push_back(MakeItem(row, program.shares.Get<PanelTexts>(), buttons, commandExists));
    }
    if (std::ranges::none_of(items, HasButtons)) {
        return;
    }
    EditorPanel& panel = NewPanel(Panels(program));
    std::map<int, PanelButton> buttonOfCode;
    for (ShownItem& shown : DropEmptySections(items)) {
        shown.item.index = static_cast<int>(panel.items.size());
        panel.items.push_back(shown.item);
        for (int part = shown.buttons.size() > 1 ? 1 : 0;
             const PanelButton& button : shown.buttons) {
            buttonOfCode.emplace(PanelButtonCode(shown.item.id, part++), button);
        }
    }
    SetPanelTitle(panel, std::string(title), [buttonOfCode](EditorProgram& clicked, int code) {
        if (const auto found = buttonOfCode.find(code); found != buttonOfCode.end()) {
            RunButton(clicked, found->second);
        }
    });
}

EditorPanel& NewTextPanel(EditorProgram& program, std::string_view title) {
    EditorPanel& panel = NewPanel(Panels(program));
    SetPanelTitle(panel, std::string(title));
    return panel;
}

void BuildInformations(EditorProgram& program, PanelTexts& texts) {
    constexpr std::array separators = {2, 8, 15, 18, 22, 25};
    EditorPanel& panel = NewTextPanel(program, informationsTitle);
    for (int i = 0; const std::string& line : texts.informationLines) {
        AddPanelItem(panel, &line,
                     std::ranges::count(separators, i++) > 0 ? PROP_SEPARATOR : PROP_TEXT);
    }
}

void BuildShortcuts(EditorProgram& program, PanelTexts& texts) {
    EditorPanel& panel = NewTextPanel(program, "Keyboard shortcuts");
    AddPanelItemMasked(panel, "", PROP_TEXT, PANEL_TABSTOP);
    for (const std::string& line : texts.shortcutLines) {
        AddPanelItem(panel, &line, PROP_TEXT);
    }
    AddPanelItem(panel, "", PROP_TEXT);
}

} // namespace

void BuildEditorPanels(EditorProgram& program, const std::function<bool(int id)>& commandExists) {
    PanelTexts& texts = program.shares.Get<PanelTexts>();
    const auto build = [&](std::string_view title, std::span<const ItemRow> rows,
                           std::span<const PanelButton> buttons) {
        BuildPanel(program, title, rows, buttons, commandExists);
    };
    BuildInformations(program, texts);
    build(scriptOptionsTitle, ScriptOptionsItems(), AnimationScriptOptionsButtons());
    build(optionsViewerTitle, OptionsViewerItems(), OptionsViewerButtons());
    build("Create Objects", CreateObjectsItems(), CreateObjectsButtons());
    build(modesTitle, ModesItems(), ModesButtons());
    build("Object Functions", ObjectFunctionsItems(), ObjectFunctionsButtons());
    build(paintingTitle, MapperPaintingItems(), MapperPaintingButtons());
    build(bonesEditTitle, BonesEditItems(), BonesEditButtons());
    build(bonesAndPropsTitle, BonesAndPropsItems(), BonesAndPropsButtons());
    build(attributesTitle, AttributesItems(), EventsAnimationsAttribsButtons());
    build(metaballsTitle, MetaballsItems(), MetaballsButtons());
    build(animationTitle, AnimationItems(), AnimationButtons());
    LoadPanelScripts(program);
    BuildShortcuts(program, texts);
    AddPanelItem(NewTextPanel(program, contextualTitle), &texts.contextualInfoText, PROP_TEXTBLOCK);
}

void SyncEditorPanels(EditorProgram& program) {
    if (FindPanelByTitle(Panels(program), informationsTitle) == nullptr || !program.workerDone) {
        return;
    }
    // Sliders act a frame after they were moved.
    const ScopedValue press(program.input.press, program.shares.Get<PanelColumn>().press);
    SyncAnimationPanel(program);
    SyncVisibilityButtons(program);
    SyncModesPanel(program);
    SyncPaintingPanel(program);
    SyncScriptSlotButtons(program);
    DrawInformationsPanel(program);
    DrawOptionsViewerPanel(program);
    UpdateKeyboardShortcutsPanel(program);
    SyncAttributesPanel(program);
    SyncBonesPanels(program);
    SyncMetaballsPanel(program);
}

void ScrollPanelsByKeys(EditorProgram& program) {
    KeyTable& keys = Keys(program);
    if (program.input.cursorRegion != CursorRegion::PanelColumn || !HeldKeysOf(keys).ctrl) {
        return;
    }
    constexpr float margin = 2, aligned = 10, slack = 5;
    const auto take = [&](int key) { return TakeKeyStep(program.input, key); };
    float& scroll = program.shares.Get<PanelColumn>().panelScrollY;

    // The tops of all panels below that of the first, and the end of the last.
    std::vector<float> tops = {0};
    for (const EditorPanel& panel : Panels(program)) {
        tops.push_back(tops.back() + PanelHeight(panel, CurrentPanelMetrics(program),
                                                 program.shares.Get<Canvas>()));
    }
    const auto panelAt = [&](float y) {
        return std::ranges::upper_bound(tops, y - scroll + highestPanelScroll + margin) -
               tops.begin() - 1;
    };
    const auto pointer = static_cast<float>(program.input.mouseY);
    const auto pointed = panelAt(pointer), first = panelAt(0);
    if (take(Key::Down) && pointed >= 0 && pointed + 1 < std::ssize(tops)) {
        scroll = pointer + aligned - tops[pointed + 1];
    }
    if (take(Key::Up) && first > 0) {
        const bool isAligned = std::abs(scroll + tops[first] - aligned) < slack;
        scroll = aligned - tops[isAligned ? first - 1 : first];
    }
    if (take(Key::PageUp)) {
        scroll = highestPanelScroll;
    }
    if (take(Key::PageDown)) {
        scroll = highestPanelScroll - tops.back();
    }
}
