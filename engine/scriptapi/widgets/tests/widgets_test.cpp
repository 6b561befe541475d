// Widgets under the mouse and the keys of a player.

#include <cmath>

#include "engine/runtime/toolkit/file_control.h"
#include "engine/runtime/toolkit/interface_elements.h"
#include "engine/runtime/toolkit/menus.h"
#include "engine/scriptapi/testing/tests/test_game.h"
#include "engine/scriptapi/widgets/script_toolkit.h"
#include "platform/files/files.h"

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

// A game whose script draws its widgets in LOOP. Texts are 16 pixels high or so.
class PlayedGame {
public:
    PlayedGame(const std::string& globals, const std::string& open,
               const std::string& loop = "drawAndManageWindowing();")
        : game({.scene = TestScene::Empty, .fonts = true, .width = 640, .height = 480}) {
        game.Compile(globals + "\nvoid OPEN() { initWindowing(1023, 2, \"tahoma.ttf\"); " + open +
                     "}\nvoid LOOP() { " + loop + " }");
        game.Start();
        game.Frames(2);
    }

    Toolkit& Widgets() { return RunShare<ScriptToolkit>(game.session).toolkit; }

    void MoveTo(int x, int y) {
        game.host.input.mouseX = x;
        game.host.input.mouseY = y;
        game.Frames(1);
    }
    void Click(int x, int y) {
        MoveTo(x, y);
        game.host.input.mouseButtons[0] = 1;
        game.Frames(2);
        game.host.input.mouseButtons[0] = 0;
        game.Frames(2);
    }
    void Press(int key) {
        game.keys.keyStates[key] = 1;
        game.Frames(1);
        game.keys.keyStates[key] = 0;
    }
    // Chooses the widget with the arrows, and presses it.
    void PressItem(int dialog, int item, int key) {
        constexpr int framesBetweenKeys = 30;
        const int& chosen = Widgets().scriptDialogs[dialog]->focusIndex;
        while (chosen != item) {
            Press(chosen < item ? Key::Down : Key::Up);
            game.Frames(framesBetweenKeys);
        }
        Press(key);
        game.Frames(framesBetweenKeys);
    }
    void Type(std::string_view text) {
        for (const char c : text) {
            game.host.input.lastChar = static_cast<unsigned char>(c);
            game.host.input.charAvailable = true;
            game.Frames(1);
        }
    }
    // In the view, of a widget's middle.
    Vec2 MiddleOf(int dialog, int item) {
        const bwDialog& d = *Widgets().scriptDialogs[dialog];
        const ItemBox& box = d.items[item].box;
        const auto title =
            static_cast<int>(LineHeight(Widgets(), Widgets().windowing.textScale * d.scale));
        return {static_cast<float>(d.box.x + box.x + box.w / 2),
                static_cast<float>(d.box.y + title + box.y + box.h / 2)};
    }
    void ClickItem(int dialog, int item) {
        const Vec2 place = MiddleOf(dialog, item);
        Click(static_cast<int>(place.x), static_cast<int>(place.y));
    }

    std::vector<std::string> TakeLog() { return std::exchange(game.logged, {}); }

    TestGame game;
};

} // namespace

TEST(Widgets, ClicksActOnce) {
    PlayedGame played("void Used() { LOGi(MESSAGE_ID); }",
                      "newDialog(\"a\", 50, 50, 300, 200); newButton(0, 1, \"b\", 10, 10, 90, 30);"
                      "newCheckBox(0, 2, \"c\", 10, 50, 90, 30);"
                      "newSlider(0, 3, 0, 0, 10, 10, 100, 200, 20);"
                      "setEvent(0, 1, \"Used\"); setEvent(0, 2, \"Used\");");
    played.ClickItem(0, 0);
    EXPECT_THAT(played.TakeLog(), ElementsAre("1"));
    played.ClickItem(0, 1);
    EXPECT_THAT(played.TakeLog(), ElementsAre("2"));
    played.ClickItem(0, 2);
    const std::vector<DialogItem>& items = played.Widgets().scriptDialogs[0]->items;
    EXPECT_EQ(items[1].value, 1);
    EXPECT_EQ(items[2].value, 5);

    // Below another dialog they do nothing.
    played.Widgets().scriptDialogs[5] = std::make_unique<bwDialog>();
    played.ClickItem(0, 0);
    EXPECT_THAT(played.TakeLog(), IsEmpty());
}

// Else the button is dead, and nobody knows why.
TEST(Widgets, LogTellsOfFunctionsThatAreGone) {
    TestGame game;
    game.Run("setEvent(0, 1, \"Renamed\"); setEvent(0, 2, \"null\");");
    EXPECT_THAT(game.debugLines, ElementsAre("There is no function \"Renamed\"."));
}

// A quiz over a shop. Each press does what it is meant for, and nothing else.
TEST(Widgets, DialogsShareOutClicksAndKeys) {
    enum { Shop = 1, Quiz };
    enum { Go, Name, Points };
    PlayedGame played(
        "void Ask() { LOG(\"go\"); newMessageBox(\"A\", \"a\"); newMessageBox(\"B\", \"b\"); }"
        "void Slide() { LOG(\"points\"); } void Sell() { LOG(\"sold\"); }",
        "newDialog(\"a\", 0, 0, 9, 9); newDialog(\"shop\", 20, 20, 300, 300);"
        "newSlider(1, 1, 0, 0, 10, 10, 100, 200, 20); setEvent(1, 1, \"Sell\");"
        "newDialog(\"quiz\", 20, 20, 300, 300); newButton(2, 1, \"Go\", 10, 10, 90, 30);"
        "newTextCtrl(2, 2, \"\", 0, 10, 50, 200, 30); newSlider(2, 3, 0, 0, 10, 10, 100, 200, 20);"
        "setEvent(2, 1, \"Ask\"); setEvent(2, 3, \"Slide\"); freeDialog(0);");
    const std::vector<DialogItem>& quiz = played.Widgets().scriptDialogs[Quiz]->items;
    const auto press = [&](int dialog, int item, int key) {
        key == 0 ? played.ClickItem(dialog, item) : played.PressItem(dialog, item, key);
    };
    for (const int key : {int{Key::Space}, int{Key::Return}, 0}) {
        SCOPED_TRACE(key);
        played.ClickItem(Quiz, Points);
        EXPECT_EQ(quiz[Points].value, 5);
        EXPECT_THAT(played.TakeLog(), testing::Each("points"));
        press(Quiz, Name, key);
        played.game.keys.keyStates[Key::Space] = 1;
        played.Type(" \xE9\x80@");
        played.game.keys.keyStates[Key::Space] = 0;
        played.Click(600, 470); // beside all dialogs
        EXPECT_THAT(played.TakeLog(), testing::Each("points"));
        press(Quiz, Name, key);
        press(Quiz, Go, key); // it was made before the text that has the keys
        EXPECT_THAT(played.TakeLog(), testing::Contains("go").Times(1));
        EXPECT_EQ(played.Widgets().windowing.focusedItem, 0);
        for (const char* title : {"B", "A"}) {
            const int message = MessageBoxDialog(played.Widgets());
            ASSERT_GE(message, 0);
            EXPECT_EQ(played.Widgets().scriptDialogs[message]->text, title);
            press(message, 1, key);
        }
        EXPECT_EQ(MessageBoxDialog(played.Widgets()), -1);
        EXPECT_THAT(played.TakeLog(), testing::Each("points"));
    }
    EXPECT_EQ(std::get<TextControl>(quiz[Name].own).editor.document.text,
              " \xE9\x80@ \xE9\x80@ \xE9\x80@");
}

TEST(Widgets, EventsFreeTheirDialog) {
    PlayedGame played(
        "int menu; void Close() { LOG(\"close\"); freeAllDialog(); freeAllMenus();"
        "freeAllMenuBars(); resetEvents(); } void Never() { LOG(\"never\"); }",
        "newDialog(\"a\", 50, 50, 300, 200); newButton(0, 1, \"b\", 10, 10, 90, 30);"
        "newDialog(\"b\", 50, 50, 300, 200); newButton(1, 1, \"b\", 10, 10, 90, 30);"
        "menu = newMenu(); menuAppend(menu, 1, \"x\", 1); newMenuBar();"
        "menuBarAppendSubMenu(0, menu, \"file\");"
        "setEvent(1, 1, \"Close\"); setEvent(1, 1, \"Never\");");
    played.ClickItem(1, 0);
    EXPECT_THAT(played.TakeLog(), ElementsAre("close"));
    played.game.Frames(2);
    EXPECT_EQ(played.Widgets().scriptDialogs[0], nullptr);
}

TEST(Widgets, TypedTexts) {
    PlayedGame played("",
                      "newDialog(\"a\", 50, 50, 400, 300);"
                      "newTextCtrl(0, 1, \"ab\", 0, 10, 10, 300, 30);"
                      "newTextCtrl(0, 2, \"one\\ntwo\", 1, 10, 50, 300, 150);");
    const auto textOf = [&](int item) {
        return std::get<TextControl>(played.Widgets().scriptDialogs[0]->items[item].own)
            .editor.document.text;
    };
    played.game.keys.typedText = std::u32string(40, U'w'); // held in the game, in slow frames
    played.ClickItem(0, 0);
    played.Type("c\xE9#");
    played.Press(Key::Return);
    played.Press(Key::Home);
    played.Press(Key::Delete);
    EXPECT_EQ(textOf(0), "bc\xE9#");
    played.game.keys.keyStates[Key::Ctrl] = 1;
    played.Press('A');
    played.game.keys.keyStates[Key::Ctrl] = 0;
    played.Type("de");
    EXPECT_EQ(textOf(0), "de") << "typed in place of the selection";

    played.ClickItem(0, 1);
    played.Type("!");
    played.Press(Key::Up);
    played.Press(Key::Up);
    played.Type("0");
    played.Press(Key::Return);
    EXPECT_EQ(textOf(1), "0\none\ntwo!");

    // Pasting stops where the text is full.
    played.game.clipboard = std::string(5000, 'x');
    played.game.keys.keyStates[Key::Ctrl] = 1;
    played.Press('V');
    played.game.keys.keyStates[Key::Ctrl] = 0;
    EXPECT_EQ(textOf(1).size(), textControlLength);
}

TEST(Widgets, TheKeyboardDoesntCoverTheTextThatOneTypes) {
    PlayedGame played("",
                      "toggleVirtualKeyboard(1); newDialog(\"a\", 50, 350, 400, 90);"
                      "newTextCtrl(0, 1, \"ab\", 0, 10, 10, 300, 30);");
    played.ClickItem(0, 0);
    played.game.Frames(60);
    const WindowingContext& windowing = played.Widgets().windowing;
    EXPECT_EQ(windowing.keyboardShown, 1);
    // Somewhat above the keyboard. A click beside the text would end the typing.
    played.Click(150, 480 - windowing.keyboardHeight * 3 / 2 - 15);
    EXPECT_EQ(windowing.focusedItem, played.Widgets().scriptDialogs[0]->items[0].serial);
}

TEST(Widgets, ArrowsGiveTextsTheKeys) {
    PlayedGame played("",
                      "newDialog(\"a\", 50, 50, 400, 300);"
                      "newTextCtrl(0, 1, \"ab\", 0, 10, 10, 300, 30);");
    played.game.keys.typedText = std::u32string(40, U'w'); // held in the game, in slow frames
    played.Press(Key::Down);
    played.game.Frames(2);
    played.Type("c");
    const DialogItem& item = played.Widgets().scriptDialogs[0]->items[0];
    EXPECT_EQ(std::get<TextControl>(item.own).editor.document.text, "abc");
}

TEST(Widgets, ListsSelectByDoubleClicks) {
    PlayedGame played("",
                      "newDialog(\"a\", 50, 50, 400, 300); newListBox(0, 1, 0, 10, 10, 300, 200);"
                      "setListItem(0, 0, \"first\"); setListItem(0, 0, \"second\");");
    const auto& list = std::get<ListBox>(played.Widgets().scriptDialogs[0]->items[0].own);
    const int x = 100;
    const int y = static_cast<int>(played.MiddleOf(0, 0).y) - 100 + 4;
    played.Click(x, y);
    EXPECT_EQ(list.selectedIndex, -1);
    played.game.Frames(40);
    played.Click(x, y);
    played.Click(x, y);
    EXPECT_EQ(list.selectedIndex, 0);
}

// Also where a pixel of the bar stands for several rows.
TEST(Widgets, ScrollBarsReachTheirEnd) {
    PlayedGame played("int i;",
                      "newDialog(\"a\", 20, 20, 400, 300); newListBox(0, 1, 0, 10, 10, 200, 200);"
                      "for (i = 0; i < 1000; i++) { setListItem(0, 0, \"x\"); }");
    const auto& list = std::get<ListBox>(played.Widgets().scriptDialogs[0]->items[0].own);
    const Vec2 middle = played.MiddleOf(0, 0);
    const int x = static_cast<int>(middle.x) + 94, y = static_cast<int>(middle.y);
    const auto rows = static_cast<int>(
        200 / std::floor(LineHeight(played.Widgets(), played.Widgets().windowing.textScale)));
    played.Click(x, y + 98);
    EXPECT_EQ(list.firstVisible, 1000 - rows);
    played.Click(x, y - 98);
    EXPECT_EQ(list.firstVisible, 0);
    played.game.host.input.wheelValue = 1;
    played.game.Frames(1);
    EXPECT_EQ(list.firstVisible, 3);
}

// On a screen that is smaller than the author's.
TEST(Widgets, TallDialogsAreMovedByTheWheelAndTheArrows) {
    PlayedGame played("void Used() { LOGi(MESSAGE_ID); }",
                      "newDialog(\"a\", 20, 20, 300, 900); newButton(0, 1, \"b\", 10, 10, 90, 30);"
                      "newButton(0, 2, \"c\", 10, 860, 90, 30);"
                      "setEvent(0, 1, \"Used\"); setEvent(0, 2, \"Used\"); centerDialog(0);");
    played.MoveTo(300, 200);
    for (const int item : {0, 1}) {
        played.game.host.input.wheelValue = item == 0 ? -20 : 20;
        played.game.Frames(2);
        played.ClickItem(0, item);
    }
    EXPECT_THAT(played.TakeLog(), ElementsAre("1", "2"));
    for (const int item : {1, 0, 1}) {
        played.PressItem(0, item, Key::Space);
        const float y = played.MiddleOf(0, item).y;
        EXPECT_TRUE(y > 15 && y < 465) << item;
    }
}

TEST(Widgets, MessageBoxesRunTheScriptsFunction) {
    PlayedGame played("int MessageBoxHandlingEvents() { LOGi(MESSAGE_ID); return 1; }",
                      "newMessageBox(\"a\", \"text\");");
    played.ClickItem(0, 1);
    EXPECT_THAT(played.TakeLog(), ElementsAre("6666667"));
    EXPECT_EQ(MessageBoxDialog(played.Widgets()), -1);
}

TEST(Widgets, HiddenMenusLeaveTheKeys) {
    PlayedGame played("void Hide() { hideMenu(0); }",
                      "newMenu(); menuAppend(0, 1, \"x\", 1);"
                      "setEventMenuContextual(0, 1, \"Hide\"); newDialog(\"a\", 50, 50, 300, 200);"
                      "newTextCtrl(0, 1, \"\", 0, 10, 10, 200, 30);");
    played.ClickItem(0, 0);
    played.MoveTo(400, 300);
    OpenContextualMenu(played.Widgets(), 0);
    played.Click(410, 310);
    EXPECT_EQ(played.Widgets().openContextualMenu, -1);
    played.Type("b");
    const DialogItem& item = played.Widgets().scriptDialogs[0]->items[0];
    EXPECT_EQ(std::get<TextControl>(item.own).editor.document.text, "b");
}

TEST(Widgets, Menus) {
    PlayedGame played(
        "int file; int other; void Chosen() { LOGi(MESSAGE_ID); }",
        "file = newMenu(); menuAppend(file, 1, \"Open\", 1);"
        "menuAppend(file, 2, \"Save\", 1); newMenuBar();"
        "menuBarAppendSubMenu(0, file, \"File\"); setEventMenu(0, 2, \"Chosen\");"
        "other = newMenu(); menuAppend(other, 1, \"x\", 1); menuAppend(other, 3, \"y\", 1);"
        "setEventMenuContextual(other, 1, \"Chosen\");");
    const auto row =
        static_cast<int>(LineHeight(played.Widgets(), played.Widgets().windowing.menuTextScale));
    played.Click(8, 5);
    played.Click(20, row + row + 12); // the second row
    EXPECT_THAT(played.TakeLog(), ElementsAre("2"));
    played.Click(500, 400);
    EXPECT_FALSE(played.Widgets().scriptMenus[0]->open);

    played.MoveTo(600, 470); // it has no room there
    OpenContextualMenu(played.Widgets(), 1);
    played.Click(600, 480 - row - 12);
    EXPECT_THAT(played.TakeLog(), ElementsAre("1"));
    played.Click(10, 300);
    EXPECT_EQ(played.Widgets().openContextualMenu, -1);
}

TEST(Widgets, ClicksBesideAnOpenMenuReachTheDialog) {
    PlayedGame played(
        "void Chosen() { LOGi(MESSAGE_ID); }",
        "newMenu(); menuAppend(0, 1, \"Open\", 1); newMenuBar();"
        "menuBarAppendSubMenu(0, 0, \"File\"); setEventMenu(0, 1, \"Chosen\");"
        "newDialog(\"a\", 200, 200, 300, 200); newButton(0, 7, \"b\", 10, 10, 90, 30);"
        "setEvent(0, 7, \"Chosen\");");
    const auto row =
        static_cast<int>(LineHeight(played.Widgets(), played.Widgets().windowing.menuTextScale));
    played.Click(8, 5);
    played.Click(20, row + 8);
    played.ClickItem(0, 0);
    EXPECT_THAT(played.TakeLog(), ElementsAre("1", "7"));
    EXPECT_FALSE(played.Widgets().scriptMenus[0]->open);
}

TEST(Widgets, FilesAreChosen) {
    TestGame game({.scene = TestScene::Empty});
    EXPECT_TRUE(MakeFolder(game.folder.Path() + "/sub"));
    EXPECT_TRUE(SaveTextFile(game.folder.Path() + "/B.PNG", ""));
    EXPECT_TRUE(SaveTextFile(game.folder.Path() + "/a.jpg", ""));
    DialogItem item = {.own = FileControl()};
    SetFileControlFilter(item, "Pictures|*.png;*.jpg");
    FileBrowserChangeDir(item, game.folder.Path());
    const auto& control = std::get<FileControl>(item.own);
    EXPECT_EQ(item.text, "Pictures");
    EXPECT_THAT(control.folders, ElementsAre("..", "sub"));
    EXPECT_THAT(control.files, ElementsAre("B.PNG", "a.jpg"));

    std::get<FileControl>(item.own).chosenPath = "b.png"; // typed
    EXPECT_EQ(OpenTypedPath(item), fileChosen);
    EXPECT_EQ(control.chosenPath, game.folder.Path() + "/B.PNG");
    EXPECT_EQ(OpenListedFolder(item, "sub"), folderChanged);
    EXPECT_THAT(control.files, IsEmpty());
    OpenListedFolder(item, "..");
    EXPECT_EQ(control.folder, game.folder.Path());
    FileBrowserChangeDir(item, "/no/such/folder");
    EXPECT_THAT(control.folders, ElementsAre(".."));
}

// Sizes that leave no room for a row, a column or a thumb.
TEST(Widgets, AreDrawnInAnySize) {
    for (const int size : {0, 1, 7, 49, -50, 100000, INT32_MAX}) {
        SCOPED_TRACE(size);
        const std::string box =
            "5, 5, " + std::to_string(size) + ", " + std::to_string(size) + ");";
        PlayedGame played("int i;",
                          "newDialog(\"a\", 10, 10, 300, 300);"
                          "newListBox(0, 1, 1, " +
                              box + "newFileCtrl(0, 2, 1, " + box + "newGauge(0, 3, -5, " + box +
                              "newTextCtrl(0, 4, \"\", 1, " + box + "newSlider(0, 5, 3, 9, 1, " +
                              box + "newButton(0, 6, \"button\", " + box +
                              "newStaticText(0, \"a b c\", " + box + "newStaticBox(0, \"box\", " +
                              box + "newBitmap(0, " + box +
                              "for (i = 0; i < 900; i++) { setListItem(0, 0, \"entry\"); "
                              "addTextCtrlString(0, 3, \"\\n\"); } setWildCard(0, 1, "
                              "\"a|*\");"
                              "setDirectory(0, 1, \"/usr\"); scaleDialog(0, 3); centerDialog(0);");
        for (int place = 12; place < 480; place += 40) {
            played.Click(place, place);
            played.Press(Key::Down);
            played.Type("x");
        }
        EXPECT_THAT(played.game.logged, IsEmpty());
    }
}

TEST(Widgets, SimpleElements) {
    PlayedGame played(
        "char row[64];",
        "interface(0, 1, SET, \"10:10:100:16\"); interface(0, 3, LENGTH);"
        "interface(0, 0, FILL, \"a\"); interface(0, 1, FILL, \"b\"); interface(0, 1, EDIT);"
        "interface(0, 4, FILL, \"last\"); interface(1, 4, SET, \"200:10:60:16\");",
        "if (interface(1, 0, GETSTATE) == 1) LOG(\"pressed\"); interface(0, 0, DRAW);");
    const InterfaceElements& elements = RunShare<InterfaceElements>(played.game.session);
    played.Click(60, 34); // the second row, behind its text
    played.Type("[#c@");
    EXPECT_EQ(*InterfaceRowText(elements, 0, 1), "b[c");
    played.Click(230, 18);
    EXPECT_THAT(played.TakeLog(), ElementsAre("pressed"));
    played.Click(122, 56); // the end of the scroll bar
    EXPECT_EQ(elements.elements[0].scroll, 4);
}

// As for the other eye of a headset, between two frames.
TEST(Widgets, SecondPictureTakesNoInput) {
    PlayedGame played("void Used() { LOGi(MESSAGE_ID); }",
                      "newDialog(\"a\", 50, 50, 300, 200); newButton(0, 1, \"b\", 10, 10, 90, 30);"
                      "setEvent(0, 1, \"Used\");",
                      "");
    Session& session = played.game.session;
    GameInput& input = played.game.host.input;
    const Vec2 button = played.MiddleOf(0, 0);
    input.mouseX = static_cast<int>(button.x);
    input.mouseY = static_cast<int>(button.y);
    input.mouseButtons[0] = 1;
    DrawScriptWindowingAgain(session);
    input.foregroundInput = false; // the game of a hidden tab
    DrawScriptWindowing(session);
    EXPECT_THAT(played.TakeLog(), IsEmpty());
    input.foregroundInput = true;
    DrawScriptWindowing(session);
    EXPECT_THAT(played.TakeLog(), ElementsAre("1"));

    // The dialog is still held by its title afterwards.
    const ItemBox& box = played.Widgets().scriptDialogs[0]->box;
    input.mouseX = 100;
    input.mouseY = 55;
    for (int i = 0; i < 3; i++) {
        input.mouseButtons[0] = 1;
        DrawScriptWindowing(session);
        DrawScriptWindowingAgain(session);
        input.mouseX += 10;
    }
    EXPECT_EQ(box.x, 70);
}
