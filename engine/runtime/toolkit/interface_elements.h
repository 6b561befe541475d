#pragma once

// Lists, check boxes, sliders and buttons that scripts set up and draw with the one function
// "interface".

#include "engine/runtime/toolkit/toolkit_drawing.h"

constexpr int interfaceElementCount = 512;
constexpr int interfaceRowLimit = 4096;
constexpr size_t interfaceRowLength = 1023;

// Scripts hold these numbers.
enum class InterfaceKind : int { None = -1, List = 1, CheckBox = 2, Slider = 3, Button = 4 };

enum class InterfaceOperation : int {
    Set = 1,
    SetName,
    Length,
    GetState,
    SetText,
    GetInt,
    SetInt,
    GetCheck,
    SetCheck,
    SetSlider,
    GetSlider,
    Fill,
    FillFolders,
    FillFiles,
    FillText,
    Selected,
    Position,
    Draw,
    SetTexture,
    Edit,
    Free,
    GetText
};

struct InterfaceRow {
    std::string text;
    bool exists = false;
    bool editable = false;
};

struct InterfaceElement {
    InterfaceKind kind = InterfaceKind::None;
    std::string label;
    int x = 0, y = 0, width = 128, rowHeight = 16;
    Vec3 colour; // what is marked has the opposite one
    int textureSlot = 1023;
    int sliderValue = 0; // 0 to 100
    int checked = 0;
    bool pressed = false; // in this pass
    int intValue = 0;     // the script's own

    std::vector<InterfaceRow> rows;
    int visibleRows = 0;
    int scroll = 0;
    int selectedRow = 0; // counted from the first one that is shown
    TextEditor editor;   // of the selected row
};

struct InterfaceElements {
    std::array<InterfaceElement, interfaceElementCount> elements;
    int lastUsedList = -1; // gets the keys; -1: the first one
    float blink = 0;
};

struct InterfaceFiles {
    std::string workFolder; // that folders and files are listed from
    std::string text;       // that rows are made of
};

// All operations but Draw and GetText. Gives the operation's answer, or -1.
int InterfaceCommand(InterfaceElements& interface, int element, int value,
                     InterfaceOperation operation, std::string_view text,
                     const InterfaceFiles& files);
// Null: there is no such row.
const std::string* InterfaceRowText(const InterfaceElements& interface, int element, int row);

struct InterfaceInput {
    Toolkit& toolkit;       // for what it is lent
    const BitmapFont& font; // white letters
    float frameUnits = 1;
};
void DrawInterfaceElements(InterfaceElements& interface, const InterfaceInput& input);
