#pragma once

// The panels of the column at the right: their records, and how they are built and found.
//
//     EditorPanel& panel = NewPanel(Panels(program));
//     SetPanelTitle(panel, "Create Objects", CreateObjectsClick);
//     AddPanelItem(panel, "Primitives", PROP_CSTEXT);
//     AddPanelItemMasked(panel, "Cube;Cone", PROP_2BUTTONS, PANEL_WORLD).icons = {"cube.png",
//     "cone.png"}; AddPanelItem(panel, &texts.selectionLine, PROP_TEXT);
//
// The handler gets a click's code, PanelButtonCode(id, part), and edits by RunEdit or PostCommand.

#include <array>
#include <deque>
#include <functional>
#include <string>
#include <string_view>

struct EditorProgram;

// Panel scripts know these names and numbers.
enum PanelItemKind : int {
    PROP_TEXT = 0,
    PROP_BUTTON = 1,
    PROP_SEPARATOR = 2,
    PROP_3BUTTONS = 3, // the label has a part for each button, with ";" between them
    PROP_2BUTTONS = 4,
    PROP_CTEXT = 5,        // centred
    PROP_CSTEXT = 6,       // the title of a section
    PROP_BUTTON_CHECK = 7, // this and the next two stay pressed until they are clicked again
    PROP_3BUTTONS_CHECK = 8,
    PROP_2BUTTONS_CHECK = 9,
    PROP_SLIDER = 10,
    PROP_SWITCH = 11, // one button that shows the part of its label that its value names
    PROP_TEXTBLOCK = 12,
    PROP_BLANK = PROP_SEPARATOR + 0x40000 // an empty row, as every unknown kind is
};

// What the editor is doing (PanelContext). An item can be used while its mask shares a bit with it.
enum PanelContextBit : int {
    PANEL_VOID = -1,
    PANEL_OBJNULL = 0x1,
    PANEL_WORLD = 0x2,
    PANEL_ADDED = 0x4,
    PANEL_NKEYS = 0x8, // never set
    PANEL_OBJ = 0x10,
    PANEL_SELPREV = 0x20,
    PANEL_MAPPEREDIT = 0x40,
    PANEL_SPRAY = 0x80,
    PANEL_BONES = 0x100,
    PANEL_NODING = 0x200,
    PANEL_NOTBONES = 0x400,
    PANEL_SPRAYBUMP = 0x800,
    PANEL_LIGHTS = 0x1000,
    PANEL_SELECTFACES = 0x2000,
    PANEL_SELECTVERTEX = 0x4000,
    PANEL_EDITING = 0x8000,
    PANEL_ALWAYS = 0x10000,
    PANEL_POSEREPLICATES = 0x20000,
    PANEL_TABSTOP = 0x40000 // never set; the Tab key stops at items with exactly this mask
};

// The state of a button. A push button climbs back from pressed in a sixth of a second.
constexpr int buttonPressed = -10, buttonReleased = 0, buttonHovered = 1;

constexpr int noPanelClick = -1;
// The part is 1 to 3 for the buttons of a row, else 0.
constexpr int PanelButtonCode(int id, int part = 0) {
    return id * 256 + part;
}
constexpr int IdOfPanelCode(int code) {
    return code >> 8;
}
constexpr int PartOfPanelCode(int code) {
    return code & 255;
}

// A text of its own, or the address of one that others rewrite and that outlives the panel.
struct PanelLabel {
    PanelLabel(const char* text = "") : own(text) {}
    PanelLabel(std::string text) : own(std::move(text)) {}
    PanelLabel(const std::string* line) : line(line) {}
    const std::string& Text() const { return line != nullptr ? *line : own; }

    std::string own;
    const std::string* line = nullptr;
};

struct PanelItem {
    PanelLabel label;
    int index = -1;
    int id = -1; // its index; 512 more for texts and lines
    int kind = PROP_TEXT;
    // A button: its state in value. A row: those of its buttons in the params. A slider: value,
    // minimum, maximum, and whether the pointer is on its knob. A switch: 0 or 1, and in param1
    // whether the pointer is on it.
    int value = 0;
    int param1 = 0, param2 = 0, param3 = 0;
    int contextMask = PANEL_VOID;
    std::array<std::string, 3> icons; // of its parts; see tool_icons.h
    bool changed = false;             // the user moved this slider; its owner sets it back
    bool repeats = false;             // its push buttons click again while they are held: steppers
};

constexpr float noPanelAnimation = -666;

struct EditorPanel {
    std::string title;
    bool open = false;
    float openProgress = 0; // from closed to open, 0 to 1, or noPanelAnimation
    float top = 0;          // of its title bar in the last frame, in pixels
    std::deque<PanelItem> items;
    std::array<std::string, 3> pendingIcons; // each new item gets these

    std::function<void(EditorProgram&, int code)> click; // may be empty
    // Of a panel that a script made: sets COMMAND and PARAM, and runs its LOOP once.
    std::function<void(int command, int param)> scriptLoop;
    bool scriptPanel = false;
};

// From the top. Panels and items keep their addresses.
using PanelList = std::deque<EditorPanel>;
PanelList& Panels(EditorProgram& program);

EditorPanel& NewPanel(PanelList& panels);
void SetPanelTitle(EditorPanel& panel, std::string title,
                   std::function<void(EditorProgram&, int code)> click = {});

PanelItem& AddPanelItem(EditorPanel& panel, PanelLabel label, int kind);
PanelItem& AddPanelItemMasked(EditorPanel& panel, PanelLabel label, int kind, int mask);
PanelItem& AddPanelValueItemMasked(EditorPanel& panel, PanelLabel label, int kind, int value,
                                   int mask);
PanelItem& AddPanelValueItem(EditorPanel& panel, PanelLabel label, int kind, int value, int param1,
                             int param2, int param3);
PanelItem& AddPanelValueItemFull(EditorPanel& panel, PanelLabel label, int kind, int value,
                                 int param1, int param2, int param3, int mask);
// For all items that are added until it is set again; an empty name is no icon.
void SetPanelItemIcon(EditorPanel& panel, int slot, std::string_view fileName);

// The last one of this title that no script made; null: none.
EditorPanel* FindPanelByTitle(PanelList& panels, std::string_view title);
// The first one with this id; null: none.
PanelItem* FindPanelItem(EditorPanel& panel, int id);

// 1 for a single button, 2 or 3 for a row, else 0.
int ButtonCount(const PanelItem& item);
bool IsLatch(const PanelItem& item);
// Part 0 is a single button.
int& ButtonState(PanelItem& item, int part);
int ButtonState(const PanelItem& item, int part);
// Shows a mode as on or off. A button that the pointer is on stays lit.
void SetButtonPressed(PanelItem& item, int part, bool pressed);
