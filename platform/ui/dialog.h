#pragma once

// Dialogs from tables: each control has a number, a kind, a text and maybe a place. Controls
// without places are laid out by themselves. Opening returns at once; the events tell the rest.
//
//   constexpr DialogControl controls[] = {
//       {1004, ControlKind::Edit, "Texture number:"},
//       {.kind = ControlKind::ButtonRow},
//       {1, ControlKind::DefaultButton, "Get"},
//       {2, ControlKind::Button, "Forget"},
//   };
//   OpenDialog({.title = "Select Faces", .controls = controls},
//              {.closed = [](Dialog& dialog, int result) { ... dialog.Text(1004) ... }});

#include "platform/ui/rgba_picture.h"

#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>
#include <vector>

enum class ControlKind {
    Label,
    Link,
    Button,
    DefaultButton, // also pressed by Return
    Check,
    Radio, // a click unchecks the other radios of its group; SetChecked changes only its own
    Edit,
    NumberEdit, // whole numbers within the range
    FloatEdit,  // see SetNumber
    TextBox,    // edit with many lines
    Slider,
    List,
    Tree,
    Tiles, // a list whose items are pictures with a name below
    Combo,
    Progress,
    Picture, // shows SetPicture and reports clicks
    Swatch,  // a small Picture, filled by SetPicture whatever its shape
    Group,   // a titled frame
    // The following only arrange controls without places: they hold those up to their End, and so
    // does Group. What isn't in a Row stands one below the other.
    Row,
    Column,
    ButtonRow, // at the right edge, for the buttons that close the dialog; a label goes left
    End        // may be left out at the end of the table
};

// In dialog units: a quarter of a letter's usual width and an eighth of its height.
struct DialogPlace {
    int x = 0;
    int y = 0;
    int width = 0;
    int height = 0;
};

struct DialogControl {
    int id = 0;
    ControlKind kind = ControlKind::Label;
    // Of an edit, slider, list or the like: the caption before it, unless the control has a place.
    std::string_view text = {};
    DialogPlace place = {};
    int minimum = 0;               // of sliders, progress and number edits
    int maximum = 0;               // both 0: 0 to 100, or any number; of text edits: most bytes
    std::string_view columns = {}; // titles of a list's or tree's columns, with tabs between them
    bool readOnly = false;
    bool several = false;  // more than one item of a list can be chosen
    int lines = 0;         // height of text boxes, lists, trees and pictures in lines; 0: usual
    bool typesTab = false; // a text box takes the Tab key as a character
    int letters = 0;       // width of edits, labels and lists in letters; 0: usual
    bool monospaced = false;
    bool centred = false;       // a label
    bool takesReturn = false;   // an edit reports Entered, and the default button isn't pressed
    bool narrow = false;        // in a row, it leaves spare width to the others
    bool sizesColumn = false;   // the second column of a list holds sizes of files
    std::string_view icon = {}; // of a button; see icons.h
};

struct DialogDescription {
    std::string_view title = {};
    std::span<const DialogControl> controls = {};
    int width = 0; // dialog units; 0: the controls are laid out by themselves
    int height = 0;
    bool modal = true; // the other windows take no input
};

struct ListItem {
    std::string text = {};     // one for each column, with tabs between them
    int parent = -1;           // in a tree: the index of the item above it, which comes earlier
    std::string iconName = {}; // in the place of the icon; see icons.h

    bool operator==(const ListItem&) const = default;
};

enum class ControlAction {
    Clicked,       // buttons, links, checks, radios, pictures
    Changed,       // text, slider position, chosen items
    DoubleClicked, // lists, trees, pictures
    Wheel,         // pictures
    Entered        // edits that take Return
};

struct ControlEvent {
    int id = 0;
    ControlAction action = ControlAction::Clicked;
    int x = 0; // in a picture, in its own pixels
    int y = 0;
    float wheel = 0; // notches; away from the user is positive
};

class Dialog;

struct DialogEvents {
    std::function<void(Dialog&)> opened = {}; // before it shows: fill the controls here
    // What the user does; the program's own changes are not reported. After it, the buttons 1 and 2
    // close the dialog with their number, unless KeepOpen was called. Escape and the window's close
    // button count as button 2.
    std::function<void(Dialog&, const ControlEvent&)> control = {};
    std::function<void(Dialog&, int result)> closed = {}; // the controls can still be read
};

constexpr int tilePoints = 72; // side of the pictures of tiles

struct DialogState;

// An open dialog, or a closed one whose controls can still be read. An id that the dialog doesn't
// have is ignored and reads as empty, so one set of functions can serve similar dialogs.
class Dialog {
public:
    explicit Dialog(std::unique_ptr<DialogState> state);
    ~Dialog();

    bool Open() const;
    void Close(int result = 2);
    void KeepOpen(); // see DialogEvents::control
    void SetTitle(std::string_view title);
    std::string Title() const;

    bool Has(int id) const;
    // The first control with this text or caption; 0: none.
    int IdOf(std::string_view text) const;
    void SetEnabled(int id, bool enabled);
    void SetVisible(int id, bool visible);
    bool Enabled(int id) const;
    void Focus(int id);

    // Label, button, check, edits and links have a text; a list or combo gives its chosen item's.
    void SetText(int id, std::string_view text);
    std::string Text(int id) const;
    void SetChecked(int id, bool checked);
    bool Checked(int id) const;
    // Number edits, sliders and progress; an edit gives the number that its text starts with.
    void SetValue(int id, int value);
    int Value(int id) const;
    void SetRange(int id, int minimum, int maximum);
    // Float edits. Their arrows add the step.
    void SetNumber(int id, float number);
    float Number(int id) const;
    void SetNumberRange(int id, float minimum, float maximum, float step);

    // Lists, trees and combos.
    void SetItems(int id, const std::vector<ListItem>& items);
    void AddItem(int id, const ListItem& item);
    // Gives an item of tiles a picture in the place of its icon.
    void SetItemPicture(int id, int index, const RgbaPicture& picture);
    int ItemCount(int id) const;
    std::string ItemText(int id, int index) const;
    int Selected(int id) const; // -1: none
    std::vector<int> AllSelected(int id) const;
    void Select(int id, int index); // -1: none
    void SelectAll(int id, const std::vector<int>& indices);

    void SetPicture(int id, const RgbaPicture& picture);
    void PixelSize(int id, int& width, int& height) const;

    // What the user would do, with the same events. For tests and recorded steps.
    void Press(int id);
    void Enter(int id, std::string_view text, bool thenReturn = false);
    void Drag(int id, int value);
    void Choose(int id, int index, bool doubleClick = false);
    void PressReturn();
    void PressEscape();

    RgbaPicture Photograph();
    // A line for each control that is cut or overlaps another, and one when the dialog doesn't fit
    // a small screen. Empty: all is well.
    std::string LayoutFaults();

private:
    friend std::shared_ptr<Dialog> OpenDialog(const DialogDescription&, DialogEvents);
    friend bool IsModalDialogOpen();
    std::unique_ptr<DialogState> state;
};

// The dialog stays open without its owner keeping the pointer.
std::shared_ptr<Dialog> OpenDialog(const DialogDescription& description, DialogEvents events);

// The dialog that takes the input now, messages included; null: none.
std::shared_ptr<Dialog> TopDialog();
// Whether a dialog keeps the other windows from all input.
bool IsModalDialogOpen();
