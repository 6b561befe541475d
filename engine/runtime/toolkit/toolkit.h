#pragma once

// The dialogs, menus and tools that a game shows over its picture. The engine draws them, and what
// the user does with them is returned as the number of a widget, an entry or a tool.
//
// Scripts hold positions in these tables. Widgets, menus and dialogs can go whenever a script runs:
// nothing here keeps a pointer to one from one call to the next.

#include <array>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "engine/image/image_buffer.h"
#include "engine/render/bitmap_font.h"
#include "engine/render/textures.h"
#include "engine/text/text_editing.h"
#include "platform/input/game_input.h"

struct RenderDevice;

constexpr int dialogLimit = 512;
constexpr int menuLimit = 512;
constexpr int dialogItemLimit = 4096;
constexpr int menuEntryLimit = 512;
constexpr int toolLimit = 128;
constexpr int listItemLimit = 16384;
constexpr int textControlLength = 4095;

// ---- Widgets

enum class ItemKind : int {
    StaticText = 0,
    TextControl = 1,
    CheckBox = 2,
    StaticBox = 3,
    Bitmap = 5,
    Button = 6,
    Slider = 7,
    FileControl = 8,
    ListBox = 9,
    Gauge = 10
};

// Pixels from the dialog's left side and the bottom of its title bar.
struct ItemBox {
    int x = 0, y = 0, w = 0, h = 0;
};

// Farther away nothing is seen, and sums of places stay numbers.
constexpr int farthestPixel = 1 << 20;

struct TextControl {
    TextEditor editor;
    bool multiLine = false;
    bool givesUtf8 = false; // the script gave accents as UTF-8, and gets them back so
};

struct BitmapView {
    ImageBuffer picture;
    int textureSlot = -1;                 // of the toolkit's own table; -1: there was no room
    bool isUploaded = false;              // the texture shows the picture as it is
    std::optional<int> shownTexture = {}; // of the device, such as a render target's
};

struct SliderRange {
    int minimum = 0, maximum = 0; // never less than the minimum
};

struct FileControl {
    std::vector<std::string> wildcards;
    std::string filterSpec;             // that the wildcards come from
    std::string folder;                 // with slashes
    std::vector<std::string> folders;   // names in it; the first one can be ".."
    std::vector<std::string> files;     // that match a wildcard
    std::vector<uint8_t> selected = {}; // a flag for each file
    int firstColumn = 0;
    std::string chosenPath; // the chosen file, or what is being typed
    TextEditor nameField;
    bool multiSelect = false;
};

struct ListBox {
    std::vector<std::string> items;
    std::vector<uint8_t> selected; // a flag for each item
    int firstVisible = 0;
    int selectedIndex = -1;
    bool multiSelect = false;
};

struct GaugeRange {
    int range = 0, position = 0;
};

struct DialogItem {
    ItemKind kind = ItemKind::StaticText;
    int id = -1; // that events name
    std::string text;
    ItemBox box, baseBox; // the second one before scaling
    int value = 0;        // of a check box or a slider
    bool changed = false; // by the script: the picture or the native control has to follow
    int64_t serial = 0;   // no other item ever has it
    std::variant<std::monostate, TextControl, BitmapView, SliderRange, FileControl, ListBox,
                 GaugeRange>
        own = {};
};

struct bwDialog {
    std::string text;     // the title
    ItemBox box, baseBox; // in the view; the height is that of the area below the title bar
    float scale = 1;
    int focusIndex = -1;    // the item that the arrow keys have chosen
    bool isMessage = false; // lies over all others until its button is pressed
    int64_t serial = 0;
    std::vector<DialogItem> items;
};

// ---- Menus

struct ScriptMenuEntry {
    std::string text;
    int id = -1;
    int subMenu = -1; // in scriptMenus; -1: none
    bool enabled = true;
};

struct ScriptMenu {
    bool isBar = false;
    std::vector<ScriptMenuEntry> entries;
    bool open = false;
    int scroll = 0; // the first entry that is shown
    bool opensLeft = false;
};

struct ToolbarTool {
    int id = 0;
    bool toggle = false;
    bool enabled = true, checked = false;
    float press = 0; // 1 when it was clicked, then less and less
};

struct ScriptToolbar {
    bool shown = false;
    int cellW = 0, pictureW = 1;
    std::vector<ToolbarTool> tools;
};

// ---- All of them

// What MESSAGE_OPTION tells about file controls.
constexpr int folderChanged = 111, fileChosen = 222;

struct WindowingContext {
    BitmapFont mainFont, keyFont;
    std::string fontName; // that they were made from; empty: there are none
    float fontScale = 0;
    float textScale = 1, menuTextScale = 1;
    int keyboardHeight = 200;
    int viewWidth = 0, viewHeight = 0;

    int dialogTexture = 1023, buttonTexture = 1023;
    Vec4 titleColour = {1, 0.13f, 0.13f, 1}, dialogColour = {0.13f, 0.13f, 0.13f, 1};
    Vec4 buttonColour = {0, 1, 0, 1}, menuColour = {0.13f, 0.13f, 0.13f, 1};
    bool frameLines = true, frameBlack = false;
    int reliefSize = 0; // of a bevel in the place of lines

    int64_t focusedItem = 0; // the serial of the item that has the text cursor; 0: none
    int focusBottom = 0;     // of that item
    float caretClock = 0;
    int resultCode = 0;
    bool inactive = false; // what is being drawn takes no input

    // Frames of a 60th of a second, and a click that waits for the next one.
    float frameUnits = 1;
    float clickTimer = 0, clickDelay = 0;
    bool doubleClick = false;
    bool clickTaken = false;

    bool dragging = false;
    int dragX = 0, dragY = 0;
    float avoidSlide = 0; // 1: the dialog has moved out of the keyboard's way

    // The keyboard on the screen.
    bool keyboardEnabled = false, keyboardRequested = false, keyboardOn = false;
    float keyboardShown = 0, keyboardSpeed = 0;

    bool menuBarShown = false, menuOpen = false;
    int contextualX = 0, contextualY = 0;
};

struct Toolkit {
    // Lent for each call; never null then.
    RenderDevice* device = nullptr;
    GameInput* input = nullptr;
    Vec2 pointer; // in pixels of what is drawn into
    TextClipboard clipboard;

    std::array<std::unique_ptr<bwDialog>, dialogLimit> scriptDialogs;
    std::array<std::unique_ptr<ScriptMenu>, menuLimit> scriptMenus, scriptMenuBars;
    ScriptToolbar toolbar;
    WindowingContext windowing;
    std::vector<std::string> systemFontNames;
    int openContextualMenu = -1;

    int64_t lastSerial = 0;
    std::shared_ptr<TextureManager> textures = std::make_shared<TextureManager>();
};

// The lowest free place; -1: there is none.
template <class Table>
int FirstFreePlace(const Table& table) {
    for (size_t i = 0; i < table.size(); i++) {
        if (table[i] == nullptr) {
            return static_cast<int>(i);
        }
    }
    return -1;
}

// ---- Dialogs and widgets

// Their places; -1: the table is full.
int AddDialog(Toolkit& toolkit, std::string_view title, const ItemBox& box);
int AddDialogItem(Toolkit& toolkit, bwDialog& dialog, DialogItem item);
void FreeDialog(Toolkit& toolkit, int dialog);
// Null if it is gone, whatever has its place by now.
bwDialog* FindDialog(Toolkit& toolkit, int place, int64_t serial);
// The places of all, the top one last: messages lie over the others, and the newest over the older.
std::vector<int> StackDialogs(const Toolkit& toolkit);
int MessageBoxDialog(const Toolkit& toolkit); // the top message; -1: none

void CenterDialog(bwDialog& dialog, int viewWidth, int viewHeight);
// From the sizes at creation, so scaling twice is not more than once.
void ScaleDialogItems(bwDialog& dialog, float scale);

// At the end; what is too long is cut.
void AppendTextControlString(DialogItem& item, std::string_view text);
void ClearTextControl(DialogItem& item);
void AddListBoxItem(DialogItem& item, std::string_view text);
void ClearListBox(DialogItem& item);
// Stretched to the bitmap's size.
void SetBitmapPicture(DialogItem& item, const ImageBuffer& picture);
std::vector<std::string> CollectSelectedFiles(const DialogItem& item);

// ---- Menus. Whatever doesn't fit is refused.

int AddMenu(Toolkit& toolkit);    // -1: there is no room
int AddMenuBar(Toolkit& toolkit); // the same
bool AppendMenuItem(ScriptMenu& menu, int id, std::string_view text);
// Also refuses a menu that would hold itself.
bool AppendSubMenu(Toolkit& toolkit, ScriptMenu& menu, int subMenu, std::string_view text);
// In the menu and those below it.
void SetMenuItemEnabled(Toolkit& toolkit, ScriptMenu& menu, int id, bool enabled);
// Entries that led to it stay, without it.
void FreeMenu(Toolkit& toolkit, int menu);

// An entry of a menu that another part of the program shows: the levels in one row.
struct FlatMenuEntry {
    enum class Kind { Entry, BeginSubMenu, EndSubMenu } kind = Kind::Entry;
    int id = -1;
    std::string text;
    bool enabled = true;
};
std::vector<FlatMenuEntry> FlattenScriptMenu(const Toolkit& toolkit, const ScriptMenu& menu);

void AddToolbarTool(ScriptToolbar& toolbar, int id, bool toggle);
ToolbarTool* FindTool(ScriptToolbar& toolbar, int id); // the first one; null: there is none
