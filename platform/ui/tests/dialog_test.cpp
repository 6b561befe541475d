#include "platform/ui/dialog.h"
#include "platform/ui/application.h"
#include "platform/ui/messages.h"
#include "platform/ui/tests/window_test.h"

#include <algorithm>

#include <QtGui/QScreen>
#include <QtTest/QTest>
#include <QtWidgets/QApplication>
#include <QtWidgets/QLineEdit>
#include <QtWidgets/QPlainTextEdit>
#include <QtWidgets/QPushButton>
#include <QtWidgets/QScrollArea>
#include <QtWidgets/QSlider>
#include <QtWidgets/QSpinBox>

using testing::ElementsAre;

namespace {

using DialogTest = WindowTest;

constexpr DialogControl controls[] = {
    {10, ControlKind::Label, "Fish & chips"},
    {11, ControlKind::Check, "Check"},
    {0, ControlKind::Group, "Radios"},
    {12, ControlKind::Radio, "One"},
    {13, ControlKind::Radio, "Two"},
    {.kind = ControlKind::End},
    {14, ControlKind::Radio, "Outside of the group"},
    {15, ControlKind::Edit, "Name"},
    {16, ControlKind::TextBox, "Text"},
    {17, ControlKind::NumberEdit, "Number"},
    {18, ControlKind::Slider, "Slider", {}, 0, 1024},
    {19, ControlKind::List, "List", {}, 0, 0, "Name\tSize", false, true},
    {20, ControlKind::Tree, "Tree"},
    {21, ControlKind::Combo, "Combo"},
    {22, ControlKind::Progress, "", {}, 0, 1000},
    {23, ControlKind::Picture},
    {24, ControlKind::Link, "A <page>"},
    {.kind = ControlKind::ButtonRow},
    {1, ControlKind::DefaultButton, "Ok"},
    {2, ControlKind::Button, "Forget"},
};

TEST_F(DialogTest, InputMethodsWriteIntoNoTextThatIsOnlyRead) {
    for (const bool isRead : {false, true}) {
        const DialogControl box = {.id = 16, .kind = ControlKind::TextBox, .readOnly = isRead};
        const auto dialog = OpenDialog({.title = "Text", .controls = std::span(&box, 1)}, {});
        QInputMethodQueryEvent question(Qt::ImEnabled);
        QCoreApplication::sendEvent(QApplication::activeModalWidget()->findChild<QPlainTextEdit*>(),
                                    &question);
        EXPECT_EQ(question.value(Qt::ImEnabled).toBool(), !isRead);
    }
}

// Also when rows appear in an open dialog.
TEST_F(DialogTest, ClosingButtonsStayOnTheScreen) {
    constexpr int rows = 80, firstRow = 100;
    std::vector<DialogControl> tall;
    for (int i = 0; i < rows; i++) {
        tall.push_back({firstRow + i, ControlKind::Check, "Row"});
    }
    tall.insert(tall.end(),
                {{.kind = ControlKind::ButtonRow}, {1, ControlKind::DefaultButton, "Ok"}});
    const auto showAll = [](Dialog& dialog, bool visible) {
        for (int i = 1; i < rows; i++) {
            dialog.SetVisible(firstRow + i, visible);
        }
    };
    for (const bool grows : {false, true}) {
        SCOPED_TRACE(grows);
        const auto dialog =
            OpenDialog({.title = "Tall", .controls = tall}, {.opened = [&](Dialog& opened) {
                           showAll(opened, !grows);
                           opened.Focus(firstRow);
                       }});
        HandleWaitingEvents();
        showAll(*dialog, true);
        const auto isOnScreen = [] {
            const QWidget& window = *QApplication::activeModalWidget();
            const auto* button = window.findChild<QPushButton*>();
            const QRect place(button->mapToGlobal(QPoint()), button->size());
            return window.screen()->availableGeometry().contains(place);
        };
        EXPECT_TRUE(QTest::qWaitFor(isOnScreen, 2000));
        const auto* focused =
            dynamic_cast<QAbstractButton*>(QApplication::activeModalWidget()->focusWidget());
        ASSERT_NE(focused, nullptr);
        EXPECT_EQ(focused->text(), "Row") << "typing would go elsewhere";
        dialog->Press(1);
        EXPECT_FALSE(dialog->Open());
    }
}

TEST_F(DialogTest, EveryKindIsDrivenAndReadBack) {
    std::vector<int> reported;
    int result = -1;
    const auto dialog =
        OpenDialog({.title = "All", .controls = controls},
                   {.opened =
                        [](Dialog& opened) {
                            opened.SetItems(19, {{"a.obj\t12 Ko"}, {"b.obj\t3 Ko"}, {"c.obj"}});
                            opened.SetItems(20, {{"root"}, {"leaf", 0}});
                            opened.SetItems(21, {{"red"}, {"green"}});
                            opened.SetChecked(14, true);
                            opened.SetValue(22, 500);
                        },
                    .control = [&](Dialog&, const ControlEvent& e) { reported.push_back(e.id); },
                    .closed = [&](Dialog&, int button) { result = button; }});
    EXPECT_THAT(reported, ElementsAre()) << "filling is not the user's doing";

    dialog->Press(11);
    dialog->Press(12);
    dialog->Press(13);
    dialog->Enter(15, "Zoé & co");
    dialog->Enter(16, "one\ntwo");
    dialog->Enter(17, "447");
    dialog->Drag(18, 700);
    dialog->Choose(19, 1);
    dialog->Choose(20, 1);
    dialog->Choose(21, 1);
    dialog->Press(24);
    EXPECT_THAT(reported, ElementsAre(11, 12, 13, 15, 16, 17, 18, 19, 20, 21, 24));
    dialog->SelectAll(19, {0, 2});

    dialog->Press(1);
    EXPECT_EQ(result, 1);
    EXPECT_FALSE(dialog->Open());
    EXPECT_EQ(TopDialog(), nullptr);
    HandleWaitingEvents();

    // The closed dialog can still be read.
    EXPECT_EQ(dialog->Text(10), "Fish & chips");
    EXPECT_TRUE(dialog->Checked(11));
    EXPECT_FALSE(dialog->Checked(12));
    EXPECT_TRUE(dialog->Checked(13));
    EXPECT_TRUE(dialog->Checked(14)) << "another group";
    EXPECT_EQ(dialog->Text(15), "Zoé & co");
    EXPECT_EQ(dialog->Text(16), "one\ntwo");
    EXPECT_EQ(dialog->Value(17), 447);
    EXPECT_EQ(dialog->Value(18), 700);
    EXPECT_THAT(dialog->AllSelected(19), ElementsAre(0, 2));
    EXPECT_EQ(dialog->ItemText(19, 1), "b.obj\t3 Ko");
    EXPECT_EQ(dialog->Text(20), "leaf");
    EXPECT_EQ(dialog->Text(21), "green");
    EXPECT_EQ(dialog->Value(22), 500);
    EXPECT_EQ(dialog->Text(24), "A <page>");
    EXPECT_EQ(dialog->Text(999), "");
}

TEST_F(DialogTest, TypedTextTakesThePlaceOfTheFirstNumber) {
    constexpr DialogControl numbers[] = {{10, ControlKind::Label, "Size"},
                                         {13, ControlKind::Slider, ""},
                                         {11, ControlKind::NumberEdit, "X"},
                                         {12, ControlKind::NumberEdit, "Y"},
                                         {1, ControlKind::DefaultButton, "Ok"}};
    const auto dialog = OpenDialog({.title = "Numbers", .controls = numbers},
                                   {.opened = [](Dialog& opened) { opened.SetValue(11, -4); }});
    QWidget* window = QApplication::topLevelWidgets().back();
    for (QWidget* widget : QApplication::topLevelWidgets()) {
        window = widget->windowTitle() == "Numbers" ? widget : window;
    }
    ASSERT_NE(window->focusWidget(), nullptr);
    QTest::keyClicks(window->focusWidget(), "3");
    EXPECT_EQ(dialog->Value(11), 3);
    dialog->Press(1);
}

TEST_F(DialogTest, WholeNumbersTakeNoFractions) {
    constexpr DialogControl fields[] = {{17, ControlKind::NumberEdit, "Number", {}, 1, 100},
                                        {.kind = ControlKind::ButtonRow},
                                        {1, ControlKind::DefaultButton, "Ok"}};
    const auto dialog = OpenDialog({.controls = fields},
                                   {.opened = [](Dialog& opened) { opened.SetValue(17, 20); }});
    HandleWaitingEvents();
    QWidget* const number = QApplication::focusWidget();
    QTest::keyClicks(number, "0.5");
    QTest::keyClick(number, Qt::Key_Return);
    EXPECT_TRUE(dialog->Open());
    dialog->Press(1);
    EXPECT_TRUE(dialog->Open());
    EXPECT_EQ(dialog->Value(17), 20);
    QTest::keyClicks(QApplication::focusWidget(), "5");
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
    EXPECT_FALSE(dialog->Open());
    EXPECT_EQ(dialog->Value(17), 5);
}

TEST_F(DialogTest, FieldsThatLoseTheKeyboardKeepTheirFractions) {
    constexpr DialogControl fields[] = {{17, ControlKind::NumberEdit, "Number", {}, 1, 1000},
                                        {18, ControlKind::NumberEdit, "Other"},
                                        {.kind = ControlKind::ButtonRow},
                                        {1, ControlKind::DefaultButton, "Ok"}};
    const auto dialog = OpenDialog({.controls = fields},
                                   {.opened = [](Dialog& opened) { opened.SetValue(17, 20); }});
    HandleWaitingEvents();
    QTest::keyClicks(QApplication::focusWidget(), "12,5");
    QTest::keyClick(QApplication::focusWidget(), Qt::Key_Tab);
    EXPECT_EQ(dialog->Value(17), 12);
    dialog->Press(1);
    EXPECT_TRUE(dialog->Open());
}

TEST_F(DialogTest, NumbersBeyondTheLimitsCanBeTyped) {
    for (const ControlKind kind : {ControlKind::NumberEdit, ControlKind::FloatEdit}) {
        const DialogControl fields[] = {{17, kind, "Number"},
                                        {.kind = ControlKind::ButtonRow},
                                        {1, ControlKind::DefaultButton, "Ok"}};
        const auto dialog = OpenDialog({.controls = fields}, {.opened = [](Dialog& opened) {
                                           opened.SetRange(17, 1, 100);
                                           opened.SetNumberRange(17, 1, 100, 1);
                                       }});
        HandleWaitingEvents();
        QWidget* const number = QApplication::focusWidget();
        QTest::keyClicks(number, "150");
        EXPECT_EQ(dialog->Text(17), kind == ControlKind::FloatEdit ? "150" : "15");
        QTest::keyClick(number, Qt::Key_Backspace);
        QTest::keyClicks(number, "00");
        QTest::keyClick(number, Qt::Key_Return);
        EXPECT_FALSE(dialog->Open());
        EXPECT_EQ(dialog->Number(17), 100);
    }
}

TEST_F(DialogTest, EscapeIsButtonTwoAndCanBeRefused) {
    bool refuse = true;
    std::vector<int> results;
    const auto dialog = OpenDialog({.controls = controls},
                                   {.control =
                                        [&](Dialog& open, const ControlEvent&) {
                                            if (refuse) {
                                                open.KeepOpen();
                                            }
                                        },
                                    .closed = [&](Dialog&, int r) { results.push_back(r); }});
    dialog->PressEscape();
    EXPECT_TRUE(dialog->Open());
    refuse = false;
    dialog->PressEscape();
    EXPECT_THAT(results, ElementsAre(2));
}

// A dialog's last owner may let go of it from inside one of its own functions.
TEST_F(DialogTest, MayBeDroppedByItsOwnButton) {
    std::shared_ptr<Dialog> owned;
    bool nextOpened = false;
    owned =
        OpenDialog({.controls = controls}, {.control = [&](Dialog& dialog, const ControlEvent&) {
                       dialog.Close();
                       owned.reset();
                       nextOpened = OpenDialog({.controls = controls}, {})->Open();
                   }});
    const std::weak_ptr<Dialog> watched = owned;
    owned->Press(11);
    HandleWaitingEvents();
    EXPECT_TRUE(watched.expired());
    EXPECT_TRUE(nextOpened);
}

// Such as a key that waited while its dialog ended by itself. The address sanitizer sees more here.
TEST_F(DialogTest, KeysThatComeAfterTheEndDoNothing) {
    int reported = 0;
    std::shared_ptr<Dialog> dialog =
        OpenDialog({.title = "Loading...", .controls = controls},
                   {.control = [&](Dialog&, const ControlEvent&) { reported++; }});
    const QWidgetList windows = QApplication::topLevelWidgets();
    const auto window = std::ranges::find_if(
        windows, [](const QWidget* any) { return any->windowTitle() == "Loading..."; });
    ASSERT_NE(window, windows.end());
    QWidget* const button = (*window)->findChild<QPushButton*>();
    dialog->Close();
    dialog.reset();
    for (const int key : {Qt::Key_Return, Qt::Key_Space, Qt::Key_Escape}) {
        QKeyEvent press(QEvent::KeyPress, key, Qt::NoModifier);
        QKeyEvent release(QEvent::KeyRelease, key, Qt::NoModifier);
        QApplication::sendEvent(button, &press);
        QApplication::sendEvent(button, &release);
        QApplication::sendEvent(button->window(), &press);
    }
    EXPECT_EQ(reported, 0);
}

TEST_F(DialogTest, PlacedControlsAndPicturesCanBePhotographed) {
    constexpr DialogControl placed[] = {{5, ControlKind::Picture, "", {0, 0, 100, 80}},
                                        {0, ControlKind::Group, "Left", {0, 80, 50, 40}},
                                        {6, ControlKind::Radio, "a", {2, 90, 40, 10}},
                                        {7, ControlKind::Radio, "b", {52, 90, 40, 10}}};
    const auto dialog = OpenDialog({.controls = placed, .width = 100, .height = 120}, {});
    dialog->SetPicture(5, {1, 1, {10, 200, 30, 255}});
    const RgbaPicture photograph = dialog->Photograph();
    ASSERT_GT(photograph.width, 100);
    const size_t middle =
        (static_cast<size_t>(photograph.height / 3) * photograph.width + photograph.width / 2) * 4;
    EXPECT_THAT(std::vector<int>(&photograph.pixels[middle], &photograph.pixels[middle + 4]),
                ElementsAre(10, 200, 30, 255));

    dialog->Press(6);
    dialog->Press(7);
    EXPECT_TRUE(dialog->Checked(6)) << "radios in different frames don't exclude each other";
}

// Scripts place their widgets for the screens of their authors.
TEST_F(DialogTest, PlacedControlsBeyondTheScreenCanBeScrolledTo) {
    constexpr DialogControl placed[] = {{5, ControlKind::Edit, "", {10, 10, 80, 14}},
                                        {6, ControlKind::Button, "Far", {10, 1000, 80, 14}}};
    const auto dialog = OpenDialog({.controls = placed, .width = 100, .height = 1020}, {});
    HandleWaitingEvents();
    QWidget& window = *QApplication::activeModalWidget();
    EXPECT_LT(window.height(), window.screen()->availableSize().height());
    auto* button = window.findChild<QPushButton*>();
    EXPECT_TRUE(button->visibleRegion().isEmpty());
    window.findChild<QScrollArea*>()->ensureWidgetVisible(button);
    EXPECT_EQ(button->visibleRegion().boundingRect(), button->rect());
    EXPECT_TRUE(dynamic_cast<QLineEdit*>(window.focusWidget()) != nullptr);
}

TEST_F(DialogTest, TheWheelScrollsTallDialogsOverNumbers) {
    std::vector<DialogControl> tall = {{5, ControlKind::Edit, "Name"},
                                       {6, ControlKind::NumberEdit, "Number"},
                                       {7, ControlKind::Slider, "Slider"}};
    tall.resize(80, {.kind = ControlKind::Check, .text = "Row"});
    const auto dialog = OpenDialog({.controls = tall}, {});
    const QWidget& window = *QApplication::activeModalWidget();
    for (QWidget* number : {static_cast<QWidget*>(window.findChild<QSpinBox*>()),
                            static_cast<QWidget*>(window.findChild<QSlider*>())}) {
        const QPoint middle = number->rect().center();
        QWheelEvent event(middle, number->mapToGlobal(middle), {}, {0, 120}, {}, {},
                          Qt::NoScrollPhase, false);
        QApplication::sendEvent(number, &event);
        EXPECT_FALSE(event.isAccepted()) << "what lies around it doesn't get the event";
    }
    EXPECT_EQ(dialog->Value(6), 0);
    EXPECT_EQ(dialog->Value(7), 0);
}

TEST_F(DialogTest, PastedLineBreaksBecomeBlanks) {
    constexpr DialogControl edit = {.id = 5, .kind = ControlKind::Edit};
    const auto dialog = OpenDialog({.controls = std::span(&edit, 1)}, {});
    SetClipboardText("one\ntwo\n");
    auto* typed = QApplication::activeModalWidget()->findChild<QLineEdit*>();
    typed->paste();
    EXPECT_EQ(dialog->Text(5), "one two");

    // A file's name may hold some.
    dialog->SetText(5, "old\nname");
    EXPECT_EQ(dialog->Text(5), "old\nname");
    typed->setCursorPosition(3);
    typed->paste();
    EXPECT_EQ(dialog->Text(5), "oldone two\nname");
    typed->selectAll();
    typed->del();
    typed->undo();
    EXPECT_EQ(dialog->Text(5), "oldone two\nname");
}

TEST_F(DialogTest, LimitedEditsTakeNoMoreLettersThanFit) {
    constexpr DialogControl edit = {.id = 5, .kind = ControlKind::Edit, .maximum = 4};
    const auto dialog = OpenDialog({.controls = std::span(&edit, 1)}, {});
    auto* typed = QApplication::activeModalWidget()->findChild<QLineEdit*>();
    typed->insert("\u00fcx");
    typed->insert("\u00fc"); // two bytes
    EXPECT_EQ(dialog->Text(5), "\u00fcx");
    typed->insert("y");
    EXPECT_EQ(dialog->Text(5), "\u00fcxy");
    dialog->SetText(5, "an old name");
    typed->backspace();
    EXPECT_EQ(dialog->Text(5), "an old nam");
}

TEST_F(DialogTest, PicturesThatAreStillEmptyCanBeClicked) {
    constexpr DialogControl picture[] = {{5, ControlKind::Picture}};
    std::vector<int> places;
    const auto dialog =
        OpenDialog({.controls = picture}, {.control = [&](Dialog&, const ControlEvent& event) {
                       places.insert(places.end(), {event.x, event.y});
                   }});
    QWidget* window = QApplication::activeModalWidget();
    QTest::mouseClick(window->childAt(window->rect().center()), Qt::LeftButton);
    EXPECT_THAT(places, ElementsAre(0, 0));
}

TEST_F(DialogTest, MessagesWaitForTheirTurn) {
    std::vector<std::string> answers;
    ShowMessage({.text = "first"}, [&](int) { answers.push_back("first"); });
    ShowMessage({.text = "second", .buttons = {"Yes", "No", "Forget"}},
                [&](int button) { answers.push_back("second" + std::to_string(button)); });
    EXPECT_EQ(TopDialog()->Title(), "Attention");
    TopDialog()->Press(1);
    TopDialog()->Press(3);
    EXPECT_THAT(answers, ElementsAre("first", "second1"));
    EXPECT_EQ(TopDialog(), nullptr);
    ShowMessage({.text = "third", .buttons = {"Yes", "No", "Forget"}},
                [&](int button) { answers.push_back("third" + std::to_string(button)); });
    TopDialog()->PressEscape();
    EXPECT_EQ(answers.back(), "third2");
}

// Folders are read after their list got the keyboard, so that it has no current entry.
TEST_F(DialogTest, EndSelectsTheLastEntryOfAList) {
    constexpr DialogControl lists[] = {{10, ControlKind::List, ""}, {11, ControlKind::Tiles, ""}};
    for (const int id : {10, 11}) {
        for (const int last : {2, 0}) {
            const auto dialog = OpenDialog({.title = "Files", .controls = lists}, {});
            dialog->Focus(id);
            HandleWaitingEvents();
            dialog->SetItems(id, std::vector<ListItem>(last + 1, {.text = "a"}));
            QTest::keyClick(QApplication::focusWidget(), Qt::Key_End);
            EXPECT_EQ(dialog->Selected(id), last);
            dialog->Close();
        }
    }
}

TEST_F(DialogTest, KeysThatMoveSelectTheOnlyEntryOfAList) {
    constexpr DialogControl lists[] = {{10, ControlKind::List, ""}, {11, ControlKind::Tiles, ""}};
    for (const int id : {10, 11}) {
        for (const Qt::Key key : {Qt::Key_Down, Qt::Key_PageDown}) {
            const auto dialog = OpenDialog({.title = "Files", .controls = lists}, {});
            dialog->SetItems(id, std::vector<ListItem>{{.text = ".."}});
            dialog->Focus(id);
            HandleWaitingEvents();
            EXPECT_EQ(dialog->Selected(id), -1);
            QTest::keyClick(QApplication::focusWidget(), key);
            EXPECT_EQ(dialog->Selected(id), 0);
            dialog->Close();
        }
    }
}

TEST_F(DialogTest, ReturnPressesTheButtonThatHasTheKeyboard) {
    std::vector<int> answers;
    for (const int tabs : {0, 1}) {
        ShowMessage({.text = "Overwrite?", .buttons = {"Ok", "Forget"}, .defaultButton = 1},
                    [&](int button) { answers.push_back(button); });
        HandleWaitingEvents();
        for (int i = 0; i < tabs; i++) {
            QTest::keyClick(QApplication::focusWidget(), Qt::Key_Tab);
        }
        QTest::keyClick(QApplication::focusWidget(), Qt::Key_Return);
    }
    EXPECT_THAT(answers, ElementsAre(1, 0));
}

} // namespace
