#include "platform/ui/main_window.h"
#include "platform/ui/application.h"
#include "platform/ui/application_state.h"

#include <QtCore/QMimeData>
#include <QtCore/QUrl>
#include <QtGui/QDropEvent>
#include <QtGui/QScreen>
#include <QtTest/QTest>
#include <QtWidgets/QComboBox>
#include <QtWidgets/QLabel>
#include <QtWidgets/QMainWindow>
#include <QtWidgets/QMenuBar>
#include <QtWidgets/QToolButton>

#include <gmock/gmock.h>

#include <cstdlib>
#include <thread>

using testing::ElementsAre;

namespace {

class MainWindowTest : public testing::Test {
protected:
    MainWindowTest() : application((setenv("QT_QPA_PLATFORM", "offscreen", 1), "test")) {}

    // The windows' inside, for what only the user can do.
    static QMainWindow& Inside() {
        return static_cast<QMainWindow&>(*applicationState->mainWindow);
    }
    static QWidget& Viewport() { return *Inside().centralWidget(); }
    static QAction& Action(const char* text) {
        for (QAction* action : Inside().findChildren<QAction*>()) {
            if (action->text() == text) {
                return *action;
            }
        }
        throw std::runtime_error(text);
    }

    Application application;
};

TEST_F(MainWindowTest, MenusKeepTheirFontWhereTheDesktopHasAnother) {
    QApplication::setFont(QFont("DejaVu Serif", 30), "QMenuBar");
    MainWindow window({});
    window.SetMenu(std::array{MenuItem{0, 1, "Files"}});
    window.Show();
    EXPECT_EQ(Inside().menuBar()->font().family(), QApplication::font().family());
}

// Else a method for Chinese would compose text of the letters that are keys of the view.
TEST_F(MainWindowTest, InputMethodsTakeLettersOfTextsAlone) {
    const auto mayTakeLetters = [] {
        QInputMethodQueryEvent question(Qt::ImEnabled);
        QCoreApplication::sendEvent(&Viewport(), &question);
        return question.value(Qt::ImEnabled).toBool();
    };
    setenv("QT_IM_MODULE", "ibus", 1);
    MainWindow window({});
    EXPECT_FALSE(mayTakeLetters());
    window.SetTextInput(true);
    EXPECT_TRUE(mayTakeLetters());
    window.SetTextInput(false);
    EXPECT_FALSE(mayTakeLetters());
    unsetenv("QT_IM_MODULE");
}

TEST_F(MainWindowTest, MenuShortcutAndToolReachOneFunction) {
    std::vector<int> commands;
    std::vector<int> choices;
    MainWindow window({.command = [&](int command) { commands.push_back(command); },
                       .choice = [&](int, int index) { choices.push_back(index); }});
    const MenuItem menu[] = {{0, 0, "Files"},
                             {1, 0, "__Project______"},
                             {1, 40004, "Save", "Ctrl+S"},
                             {1, 0, "More"},
                             {2, 50, "Deep"},
                             {1, 40005, "Same shortcut", "Ctrl+S"},
                             {0, 0, "Bank & Replicates"},
                             {1, 51, "Set"}};
    window.SetMenu(menu);
    const ToolItem tools[] = {{ToolKind::Button, 40045, "", "Move"},
                              {ToolKind::Toggle, 40096, "tool-select-faces", "Faces"},
                              {ToolKind::Choice, 16172}};
    window.SetToolBar(tools);
    window.SetToolChoices(16172, {"a", "b"});
    window.Show();
    HandleWaitingEvents();

    Action("Deep").trigger();
    Action("Set").trigger();
    QTest::keyClick(&Viewport(), Qt::Key_S, Qt::ControlModifier);
    Action("Move").trigger();
    Action("Faces").trigger();
    EXPECT_TRUE(commands.empty()) << "commands run from the event loop, not inside the menu";
    HandleWaitingEvents();
    EXPECT_THAT(commands, ElementsAre(50, 51, 40004, 40045, 40096));
    EXPECT_TRUE(window.ToolPressed(40096));

    window.SetMenuText(51, "Ham & eggs");
    Action("Ham && eggs").trigger();
    window.SetMenuEnabled(50, false);
    Action("Deep").trigger();
    window.SetToolEnabled(40045, false);
    Action("Move").trigger();
    emit Inside().findChild<QComboBox*>()->activated(1);
    HandleWaitingEvents();
    EXPECT_THAT(commands, ElementsAre(50, 51, 40004, 40045, 40096, 51));
    EXPECT_THAT(choices, ElementsAre(1));
}

TEST_F(MainWindowTest, ShortcutsWorkWhenTheReturnOfTheKeyboardWasMissed) {
    int commands = 0;
    MainWindow window({.command = [&](int) { commands++; }});
    const MenuItem menu[] = {{0, 0, "Files"}, {1, 50, "Play", "F5"}};
    window.SetMenu(menu);
    window.Show();
    HandleWaitingEvents();

    for (QWindow* receiver : {Inside().windowHandle(), Viewport().windowHandle()}) {
        QApplication::setActiveWindow(nullptr);
        QTest::keyClick(receiver, Qt::Key_F5);
        HandleWaitingEvents();
        EXPECT_TRUE(Viewport().hasFocus());
    }
    EXPECT_EQ(commands, 2);
}

// A dialog that opens on a key press swallows the release.
TEST_F(MainWindowTest, TheMouseTellsOfModifiersThatWereLetGoElsewhere) {
    MainWindow window({});
    window.Show();
    HandleWaitingEvents();
    const QPoint place = Viewport().mapToGlobal(Viewport().rect().center());
    const auto turnWheel = [&](Qt::KeyboardModifiers held) {
        QWheelEvent turn(Viewport().rect().center(), place, {}, {0, 120}, Qt::NoButton, held,
                         Qt::NoScrollPhase, false);
        QApplication::sendEvent(&Viewport(), &turn);
        return window.Keys().keyStates[Key::LeftCtrl];
    };
    QTest::keyPress(&Viewport(), Qt::Key_Control);
    EXPECT_EQ(turnWheel(Qt::ControlModifier), 1);
    EXPECT_EQ(turnWheel(Qt::NoModifier), 0);
}

TEST_F(MainWindowTest, EscapeInAMenuGivesTheKeyboardBack) {
    MainWindow window({});
    const MenuItem menu[] = {{0, 0, "Files"}, {1, 50, "Play"}};
    window.SetMenu(menu);
    window.Show();
    HandleWaitingEvents();

    QMenuBar& bar = *Inside().menuBar();
    QTest::mouseClick(&bar, Qt::LeftButton, {}, bar.actionGeometry(&Action("Files")).center());
    ASSERT_NE(QApplication::activePopupWidget(), nullptr);
    QTest::keyClick(QApplication::activePopupWidget(), Qt::Key_Escape);
    HandleWaitingEvents();
    EXPECT_EQ(QApplication::activePopupWidget(), nullptr);
    EXPECT_EQ(bar.activeAction(), nullptr);
}

TEST_F(MainWindowTest, TallMenusScrollBelowTheBar) {
    MainWindow window({});
    std::vector<MenuItem> menu = {{0, 0, "Files"}, {0, 0, "Tall"}};
    for (int i = 1; i <= 60; i++) {
        menu.push_back({1, i, i < 60 ? "Item" : "Last"});
    }
    window.SetMenu(menu);
    window.Show();
    HandleWaitingEvents();

    QMenuBar& bar = *Inside().menuBar();
    const QRect title = bar.actionGeometry(bar.actions().back());
    for (int time = 0; time < 2; time++) {
        QTest::mouseClick(&bar, Qt::LeftButton, {}, title.center());
        auto* popup = qobject_cast<QMenu*>(QApplication::activePopupWidget());
        ASSERT_NE(popup, nullptr);
        EXPECT_EQ(popup->pos(), bar.mapToGlobal(title.bottomLeft() + QPoint(0, 1)));
        EXPECT_TRUE(popup->screen()->geometry().contains(popup->geometry()));
        EXPECT_FALSE(popup->rect().contains(popup->actionGeometry(&Action("Last"))));
        QTest::keyClick(popup, Qt::Key_Down);
        QTest::keyClick(popup, Qt::Key_Up);
        EXPECT_EQ(popup->activeAction(), &Action("Last"));
        EXPECT_TRUE(popup->rect().contains(popup->actionGeometry(&Action("Last"))));
        QTest::keyClick(popup, Qt::Key_Escape);
    }
}

// Such an item opens by itself when the pointer rests on it.
TEST_F(MainWindowTest, TheWheelTurnsTallMenusAlsoOverItemsWithSubMenus) {
    MainWindow window({});
    std::vector<MenuItem> menu = {{0, 0, "Tall"}, {1, 0, "Opens"}, {2, 1, "Inner"}};
    for (int i = 2; i <= 60; i++) {
        menu.push_back({1, i, "Item"});
    }
    window.SetMenu(menu);
    window.Show();
    HandleWaitingEvents();
    QMenuBar& bar = *Inside().menuBar();
    QTest::mouseClick(&bar, Qt::LeftButton, {}, bar.actionGeometry(bar.actions()[0]).center());
    auto& tall = *qobject_cast<QMenu*>(QApplication::activePopupWidget());
    QTest::keyClick(&tall, Qt::Key_Down);
    QTest::keyClick(&tall, Qt::Key_Right);
    QWidget* inner = QApplication::activePopupWidget();
    ASSERT_NE(inner, &tall);

    const int before = tall.actionGeometry(tall.actions()[0]).top();
    const QPoint place = tall.mapToGlobal(tall.rect().center());
    QWheelEvent turn(inner->mapFromGlobal(place), place, {}, {0, -120}, Qt::NoButton,
                     Qt::NoModifier, Qt::NoScrollPhase, false);
    QApplication::sendEvent(inner, &turn);
    EXPECT_LT(tall.actionGeometry(tall.actions()[0]).top(), before);
    EXPECT_EQ(QApplication::activePopupWidget(), &tall);
}

TEST_F(MainWindowTest, TheToolBarOpensWhatANarrowWindowHides) {
    MainWindow window({});
    std::vector<ToolItem> tools;
    for (int i = 1; i <= 30; i++) {
        tools.push_back({ToolKind::Button, i, "tool-select-faces"});
    }
    tools.push_back({ToolKind::Choice, 40});
    window.SetToolBar(tools);
    window.SetSize(500, 400);
    window.Show();
    QTest::qWait(50);

    const auto& choice = *Inside().findChild<QComboBox*>();
    EXPECT_FALSE(choice.isVisible());
    auto& more = *Inside().findChild<QToolButton*>("qt_toolbar_ext_button");
    QTest::mouseMove(&more); // the bar closes when the pointer leaves it
    QTest::qWait(50);
    more.click();
    EXPECT_TRUE(choice.isVisible());
    EXPECT_TRUE(choice.parentWidget()->rect().contains(choice.geometry()));
}

TEST_F(MainWindowTest, AChoiceOffersWhatThereIsWhenItOpens) {
    std::vector<std::string> files = {"b"};
    MainWindow window({.choices = [&](int) { return files; }});
    window.SetToolBar(std::vector<ToolItem>{{ToolKind::Choice, 40}});
    window.SetToolChoices(40, files);
    window.Show();
    auto& choice = *Inside().findChild<QComboBox*>();
    for (const auto& [now, selected] :
         {std::pair{std::vector<std::string>{"a", "b"}, "b"}, {{}, ""}, {{"c"}, "c"}}) {
        files = now;
        choice.showPopup();
        EXPECT_EQ(choice.count(), static_cast<int>(files.size()));
        EXPECT_EQ(choice.currentText(), selected);
        choice.hidePopup();
    }
}

TEST_F(MainWindowTest, AChoiceThatIsLeftGivesTheKeysBack) {
    MainWindow window({});
    window.SetToolBar(std::vector<ToolItem>{{ToolKind::Choice, 40}});
    window.SetToolChoices(40, {"a", "b"});
    window.Show();
    ASSERT_TRUE(QTest::qWaitForWindowActive(&Inside()));
    QTest::mouseClick(Inside().findChild<QComboBox*>(), Qt::LeftButton);
    ASSERT_TRUE(QTest::qWaitFor([] { return QApplication::activePopupWidget() != nullptr; }));
    QTest::keyClick(QApplication::activePopupWidget(), Qt::Key_Escape);
    EXPECT_TRUE(QTest::qWaitFor([] { return QApplication::activePopupWidget() == nullptr; }));
    EXPECT_EQ(QApplication::focusWidget(), &Viewport());
}

TEST_F(MainWindowTest, RequestsBecomeOneFrame) {
    int frames = 0;
    std::vector<int> widths;
    MainWindow window(
        {.frame = [&] { frames++; }, .resized = [&](int width, int) { widths.push_back(width); }});
    window.RequestFrame();
    QTest::qWait(50);
    EXPECT_EQ(frames, 0) << "nothing to draw on yet";

    window.SetSize(500, 400);
    window.Show();
    QTest::qWait(100);
    frames = 0;
    for (int i = 0; i < 100; i++) {
        window.RequestFrame();
    }
    window.SetSize(600, 400);
    window.SetSize(700, 400);
    QTest::qWait(100);
    EXPECT_GE(frames, 1);
    EXPECT_LE(frames, 2);
    EXPECT_THAT(widths, ElementsAre(500, 700));
}

// A window that always asks for the next frame draws at the screen's rate and still gets input.
TEST_F(MainWindowTest, FramesDontCrowdOutInput) {
    int frames = 0;
    int presses = 0;
    MainWindow* shown = nullptr;
    MainWindow window({.frame =
                           [&] {
                               frames++;
                               shown->RequestFrame();
                           },
                       .mouse = [&](const MouseEvent&) { presses++; }});
    shown = &window;
    window.Show();
    QTest::qWait(50);
    frames = 0;
    Timer mouse(10, [&] { QTest::mousePress(&Viewport(), Qt::LeftButton); });
    QTest::qWait(500);
    EXPECT_GE(frames, 5);
    EXPECT_LE(frames, 40);
    EXPECT_GE(presses, 5);
}

TEST_F(MainWindowTest, KeysAndMouseArriveInPixels) {
    std::vector<std::string> events;
    MainWindow window({.mouse = [&](const MouseEvent& event) {
        const char* const actions[] = {"move", "press", "release", "wheel", "leave"};
        std::string text = actions[static_cast<int>(event.action)];
        text += event.doubleClick ? "2 " : " ";
        text += std::to_string(event.x) + "," + std::to_string(event.y);
        if (event.action == MouseAction::Press || event.action == MouseAction::Release) {
            events.push_back(text);
        }
    }});
    window.Show();
    QTest::mouseClick(&Viewport(), Qt::LeftButton, {}, {30, 40});
    QTest::mouseDClick(&Viewport(), Qt::RightButton, {}, {31, 41});
    EXPECT_EQ(events[0], "press 30,40");
    EXPECT_EQ(events[1], "release 30,40");
    EXPECT_THAT(events, testing::Contains("press2 31,41"));

    QTest::keyPress(&Viewport(), Qt::Key_Tab);
    QTest::keyPress(&Viewport(), 'a');
    EXPECT_EQ(window.Keys().keyStates[Key::Tab], 1) << "Tab doesn't move the focus";
    EXPECT_EQ(window.Keys().keyStates['A'], 1);
    EXPECT_EQ(TakeTypedCharacter(window.Keys()), U'a');
    QTest::keyRelease(&Viewport(), 'a');
    EXPECT_EQ(window.Keys().keyStates['A'], 0);
}

TEST_F(MainWindowTest, ARestingPointerIsKnownWhenADialogHasClosed) {
    MouseEvent last;
    MainWindow window({.mouse = [&](const MouseEvent& event) { last = event; }});
    window.Show();
    QEvent leave(QEvent::Leave);
    QApplication::sendEvent(&Viewport(), &leave);
    EXPECT_EQ(last.action, MouseAction::Leave);
    QEnterEvent enter({12, 13}, {12, 13}, {12, 13});
    QApplication::sendEvent(&Viewport(), &enter);
    EXPECT_EQ(last.action, MouseAction::Move);
    EXPECT_EQ(last.x, 12);
}

TEST_F(MainWindowTest, DroppedFilesKeepTheirNames) {
    std::vector<std::string> dropped;
    MainWindow window(
        {.filesDropped = [&](const std::vector<std::string>& paths) { dropped = paths; }});
    window.Show();
    QMimeData data;
    data.setUrls({QUrl("file:///tmp/my%20scene.ovq"), QUrl("file:///tmp/%C3%A9t%C3%A9%23%25.png"),
                  QUrl("https://example.org/x")});
    QDropEvent drop({5, 5}, Qt::CopyAction, &data, Qt::LeftButton, Qt::NoModifier);
    QDragEnterEvent enter({5, 5}, Qt::CopyAction, &data, Qt::LeftButton, Qt::NoModifier);
    QApplication::sendEvent(&Inside(), &enter);
    EXPECT_TRUE(enter.isAccepted());
    QApplication::sendEvent(&Inside(), &drop);
    HandleWaitingEvents();
    EXPECT_THAT(dropped, ElementsAre("/tmp/my scene.ovq", "/tmp/été#%.png"));
}

TEST_F(MainWindowTest, TheStatusTipGoesByItself) {
    MainWindow window({});
    window.Show();
    window.ShowTip("SELECT FACES", 6);
    EXPECT_TRUE(window.TipShown());
    EXPECT_TRUE(QTest::qWaitFor([&] { return !window.TipShown(); }));
}

// Objects may have names of a hundred letters, and projects long paths.
TEST_F(MainWindowTest, LongNamesFitIntoTipsAndMenus) {
    const std::string name = std::string(100, 'W') + "1";
    MainWindow window({});
    const MenuItem menu[] = {{0, 0, "Files"}, {1, 1, name}, {1, 2, "Recent"}};
    window.SetMenu(menu);
    window.SetMenuText(2, name);
    window.Show();
    window.ShowTip(name);
    const QLabel& tip = *Inside().findChild<QLabel*>("tip");
    EXPECT_GT(tip.height(), 4 * tip.fontMetrics().height());
    for (const QAction* action : Inside().menuBar()->actions().front()->menu()->actions()) {
        EXPECT_LT(action->text().size(), 60);
        EXPECT_TRUE(action->text().endsWith('1'));
    }
}

TEST_F(MainWindowTest, ALastingTipGoesWithTheNextClickOrKeyInAnyWindow) {
    MainWindow window({});
    window.Show();
    QWidget other;
    for (const bool isKey : {false, true}) {
        window.ShowTip("MERGE. Gone: links.", 0);
        QTest::mouseMove(&other);
        EXPECT_TRUE(window.TipShown());
        isKey ? QTest::keyPress(&other, Qt::Key_Shift) : QTest::mousePress(&other, Qt::LeftButton);
        EXPECT_FALSE(window.TipShown());
    }
}

TEST_F(MainWindowTest, TheStatusTipLeavesThePointerItsClicks) {
    MainWindow window({});
    window.Show();
    const QRect screen = QGuiApplication::primaryScreen()->availableGeometry();
    for (const QPoint corner :
         {screen.topLeft(), screen.topRight(), screen.bottomLeft(), screen.bottomRight()}) {
        SCOPED_TRACE(testing::Message() << corner.x() << " " << corner.y());
        QCursor::setPos(corner);
        ASSERT_EQ(QCursor::pos(), corner);
        window.ShowTip("SELECT FACES");
        const QWidgetList widgets = QApplication::allWidgets();
        const auto tip = std::ranges::find(widgets, "tip", &QWidget::objectName);
        ASSERT_NE(tip, widgets.end());
        EXPECT_FALSE((*tip)->geometry().contains(corner));
        EXPECT_TRUE(screen.contains((*tip)->geometry()));
        window.HideTip();
        HandleWaitingEvents(); // the pointer's, which speak of this window
    }
}

TEST_F(MainWindowTest, ClosingCanBeRefused) {
    bool refuse = true;
    MainWindow window({.closing = [&] { return !refuse; }});
    window.Show();
    Timer second(20, [&] {
        window.Close();
        refuse = false;
    });
    EXPECT_EQ(application.Run(), 0);
    EXPECT_FALSE(refuse);
}

TEST_F(MainWindowTest, HandedOverWorkWaitsWhileWindowsAreKeptAlive) {
    std::vector<int> order;
    std::thread([&] {
        for (int i = 0; i < 3; i++) {
            RunOnInterfaceThread([&order, i] { order.push_back(i); });
        }
    }).join();
    KeepWindowsAlive();
    EXPECT_TRUE(order.empty());
    HandleWaitingEvents();
    EXPECT_THAT(order, ElementsAre(0, 1, 2));
}

// A script that runs long hears only Esc and F3, which the user may have let go since.
TEST_F(MainWindowTest, KeysThatAreLetGoDuringAScriptCanBePressedAgain) {
    std::vector<bool> repeated;
    MainWindow window({.key = [&](const KeyEvent& event) {
        if (event.down) {
            repeated.push_back(event.repeated);
        }
    }});
    window.Show();
    HandleWaitingEvents();
    const auto post = [](QEvent::Type type) {
        constexpr quint32 place = 69, symbol = 0xffc0;
        QCoreApplication::postEvent(Inside().windowHandle(),
                                    new QKeyEvent(type, Qt::Key_F3, {}, place, symbol, 0));
    };
    post(QEvent::KeyPress);
    HandleWaitingEvents();
    post(QEvent::KeyRelease);
    EXPECT_FALSE(KeepWindowsAliveUntilStopped());
    post(QEvent::KeyPress);
    HandleWaitingEvents();
    EXPECT_THAT(repeated, ElementsAre(false, false));
}

} // namespace
