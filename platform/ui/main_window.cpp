#include "platform/ui/main_window.h"
#include "platform/ui/application.h"
#include "platform/ui/application_state.h"
#include "platform/ui/menus.h"
#include "platform/ui/qt_values.h"
#include "platform/ui/viewport.h"

#include <QtCore/QMimeData>
#include <QtCore/QTimer>
#include <QtGui/QAction>
#include <QtGui/QDropEvent>
#include <QtGui/QScreen>
#include <QtGui/QWindow>
#include <QtWidgets/QComboBox>
#include <QtWidgets/QLabel>
#include <QtWidgets/QMainWindow>
#include <QtWidgets/QMenu>
#include <QtWidgets/QMenuBar>
#include <QtWidgets/QToolBar>

#include <cmath>
#include <map>

namespace {

constexpr Qt::CursorShape pointerShapes[] = {
    Qt::ArrowCursor,     Qt::WaitCursor,      Qt::SizeVerCursor, Qt::SizeHorCursor,
    Qt::SizeFDiagCursor, Qt::SizeBDiagCursor, Qt::CrossCursor,   Qt::PointingHandCursor,
    Qt::IBeamCursor,     Qt::SizeAllCursor,   Qt::BlankCursor,
};

std::vector<std::string> LocalFiles(const QMimeData& data) {
    std::vector<std::string> paths;
    for (const QUrl& url : data.urls()) {
        if (url.isLocalFile()) {
            paths.push_back(FromQt(url.toLocalFile()));
        }
    }
    return paths;
}

} // namespace

struct MainWindowState : QMainWindow {
    explicit MainWindowState(MainWindowEvents events);
    ~MainWindowState() override;

    MainWindowEvents owner;
    KeyTable keys;
    Viewport* viewport = nullptr;
    std::map<int, QAction*> tools;
    std::map<int, QComboBox*> toolChoices;
    QToolBar* toolBar = nullptr;
    QLabel* tip = nullptr;

    bool frameWanted = false;
    QTimer frameTimer;
    QElapsedTimer sinceFrame;
    int reportedWidth = 0;
    int reportedHeight = 0;

    void RequestFrame();
    void RunFrame();

protected:
    bool eventFilter(QObject* object, QEvent* event) override;
    void changeEvent(QEvent* event) override;
    void closeEvent(QCloseEvent* event) override;
    void dragEnterEvent(QDragEnterEvent* event) override;
    void dropEvent(QDropEvent* event) override;
};

MainWindowState::MainWindowState(MainWindowEvents events) : owner(std::move(events)) {
    viewport = new Viewport(owner, keys, [this] { RequestFrame(); });
    setCentralWidget(viewport);
    menuBar()->setNativeMenuBar(false);
    menuBar()->hide();
    setContextMenuPolicy(Qt::NoContextMenu);
    setAcceptDrops(true);

    frameTimer.setSingleShot(true);
    frameTimer.setTimerType(Qt::PreciseTimer);
    QObject::connect(&frameTimer, &QTimer::timeout, this, [this] { RunFrame(); });

    qApp->installEventFilter(this);
    QObject::connect(qApp, &QGuiApplication::applicationStateChanged, this,
                     [this](Qt::ApplicationState state) {
                         if (state != Qt::ApplicationActive) {
                             ReleaseKeys(keys);
                         }
                     });
}

MainWindowState::~MainWindowState() {
    // Hiding the window causes events, which the owner must not get any more.
    owner = {};
    hide();
    delete viewport;
}

void MainWindowState::RequestFrame() {
    frameWanted = true;
    if (frameTimer.isActive()) {
        return;
    }
    // A little less than the screen's interval: presenting a frame waits for the rest.
    const double refreshRate = std::max(screen()->refreshRate(), 30.0);
    const qint64 interval = static_cast<qint64>(900 / refreshRate);
    const qint64 passed = sinceFrame.isValid() ? sinceFrame.elapsed() : interval;
    frameTimer.start(static_cast<int>(std::max<qint64>(interval - passed, 0)));
}

void MainWindowState::RunFrame() {
    // A hidden viewport is painted, and so asks again, when it shows.
    const QWindow* window = viewport->windowHandle();
    if (!frameWanted || window == nullptr || !window->isExposed() || isMinimized()) {
        return;
    }
    if (applicationState->keepingWindowsAlive) {
        frameTimer.start(1);
        return;
    }
    frameWanted = false;
    sinceFrame.start();
    const int width = viewport->PixelWidth();
    const int height = viewport->PixelHeight();
    if (width != reportedWidth || height != reportedHeight) {
        reportedWidth = width;
        reportedHeight = height;
        if (owner.resized) {
            owner.resized(width, height);
        }
    }
    if (owner.frame) {
        owner.frame();
    }
}

bool MainWindowState::eventFilter(QObject* object, QEvent* event) {
    const bool isKey = event->type() == QEvent::KeyPress || event->type() == QEvent::KeyRelease;
    if (isKey && object->isWindowType()) {
        viewport->WatchKey(*static_cast<QKeyEvent*>(event));
    }
    // When a modal dialog closes before the window manager has shown it, Qt can miss that the
    // keyboard is back here, and no shortcut works. A key that arrives proves where it is.
    if (event->type() == QEvent::ShortcutOverride && QApplication::activeWindow() == nullptr &&
        isVisible() && (object == windowHandle() || object->parent() == windowHandle())) {
        QApplication::setActiveWindow(this);
    }
    // Alt opens the menu bar, but not when it is one more key held with Space.
    return event->type() == QEvent::ShortcutOverride &&
           static_cast<QKeyEvent*>(event)->key() == Qt::Key_Alt && keys.keyStates[Key::Space] != 0;
}

void MainWindowState::changeEvent(QEvent* event) {
    if (event->type() == QEvent::ActivationChange && owner.activated) {
        owner.activated(isActiveWindow());
    }
    QMainWindow::changeEvent(event);
}

void MainWindowState::closeEvent(QCloseEvent* event) {
    if (applicationState->keepingWindowsAlive || (owner.closing && !owner.closing())) {
        event->ignore();
        return;
    }
    event->accept();
    QuitApplication();
}

void MainWindowState::dragEnterEvent(QDragEnterEvent* event) {
    if (owner.filesDropped && QApplication::activeModalWidget() == nullptr &&
        !LocalFiles(*event->mimeData()).empty()) {
        event->setDropAction(Qt::CopyAction);
        event->accept();
    }
}

void MainWindowState::dropEvent(QDropEvent* event) {
    event->setDropAction(Qt::CopyAction);
    event->accept();
    activateWindow();
    // Loading may take long; the program that the files come from must not wait for it.
    RunOnInterfaceThread(
        [dropped = owner.filesDropped, paths = LocalFiles(*event->mimeData())] { dropped(paths); });
}

MainWindow::MainWindow(MainWindowEvents events)
    : state(std::make_unique<MainWindowState>(std::move(events))) {
    applicationState->mainWindow = state.get();
}

MainWindow::~MainWindow() = default;

void MainWindow::Show(bool maximized) {
    if (maximized) {
        state->showMaximized();
    } else {
        state->show();
    }
    state->viewport->setFocus();
}

void MainWindow::SetTitle(std::string_view title) {
    state->setWindowTitle(ToQt(title));
}

void MainWindow::SetIcon(const RgbaPicture& icon) {
    state->setWindowIcon(QPixmap::fromImage(ToQt(icon)));
}

void MainWindow::SetSize(int width, int height) {
    state->resize(width, height);
}

void MainWindow::SetMinimumSize(int width, int height) {
    state->setMinimumSize(width, height);
}

void MainWindow::Size(int& width, int& height) const {
    const QSize size = Maximized() ? state->normalGeometry().size() : state->size();
    width = size.width();
    height = size.height();
}

bool MainWindow::Maximized() const {
    return state->isMaximized();
}

bool MainWindow::Active() const {
    return state->isActiveWindow();
}

void MainWindow::Close() {
    state->close();
}

void MainWindow::RequestFrame() {
    state->RequestFrame();
}

NativeWindow MainWindow::Viewport() const {
    NativeWindow native;
    native.width = state->viewport->PixelWidth();
    native.height = state->viewport->PixelHeight();
    if (const auto* x11 = qApp->nativeInterface<QNativeInterface::QX11Application>()) {
        native.connection = x11->connection();
        native.window = static_cast<uint32_t>(state->viewport->winId());
    }
    return native;
}

KeyTable& MainWindow::Keys() {
    return state->keys;
}

void MainWindow::PointerPosition(int& x, int& y) const {
    const double scale = state->viewport->devicePixelRatioF();
    const QPointF position = state->viewport->mapFromGlobal(QPointF(QCursor::pos()));
    x = static_cast<int>(std::floor(position.x() * scale));
    y = static_cast<int>(std::floor(position.y() * scale));
}

void MainWindow::MovePointer(int x, int y) {
    const double scale = state->viewport->devicePixelRatioF();
    QCursor::setPos(state->viewport->mapToGlobal(QPointF(x / scale, y / scale)).toPoint());
}

void MainWindow::SetPointer(PointerShape shape) {
    const QCursor cursor(pointerShapes[static_cast<int>(shape)]);
    QApplication::restoreOverrideCursor();
    if (shape == PointerShape::Wait) {
        QApplication::setOverrideCursor(cursor); // also over dialogs
    } else {
        state->setCursor(cursor);
    }
}

void MainWindow::SetPointer(const RgbaPicture& picture, int hotX, int hotY) {
    QApplication::restoreOverrideCursor();
    state->setCursor(QCursor(QPixmap::fromImage(ToQt(picture)), hotX, hotY));
}

void MainWindow::CaptureMouse(bool on) {
    if (on) {
        state->viewport->grabMouse();
    } else {
        state->viewport->releaseMouse();
    }
}

void MainWindow::SetMenu(std::span<const MenuItem> items) {
    QMenuBar& bar = *state->menuBar();
    bar.clear();
    qDeleteAll(bar.findChildren<QMenu*>(Qt::FindDirectChildrenOnly));
    AddMenuItems(bar, items, state->owner.command, true);
    bar.setVisible(!items.empty());
}

namespace {

template <typename Change>
void ChangeMenuActions(MainWindowState& state, int command, Change change) {
    for (QAction* action : state.menuBar()->findChildren<QAction*>()) {
        if (action->data().toInt() == command) {
            change(*action);
        }
    }
}

} // namespace

void MainWindow::SetMenuText(int command, std::string_view text) {
    ChangeMenuActions(*state, command, [&](QAction& action) { action.setText(ToQtLabel(text)); });
}

void MainWindow::SetMenuEnabled(int command, bool enabled) {
    ChangeMenuActions(*state, command, [&](QAction& action) { action.setEnabled(enabled); });
}

void MainWindow::SetMenuChecked(int command, bool checked) {
    ChangeMenuActions(*state, command, [&](QAction& action) {
        action.setCheckable(checked);
        action.setChecked(checked);
    });
}

void MainWindow::ShowContextMenu(std::span<const MenuItem> items, int offsetX, int offsetY) {
    auto* menu = new QMenu(state.get());
    menu->setAttribute(Qt::WA_DeleteOnClose);
    AddMenuItems(*menu, items, state->owner.command, false);
    const double scale = state->viewport->devicePixelRatioF();
    menu->popup(QCursor::pos() + QPointF(offsetX / scale, offsetY / scale).toPoint());
}

void MainWindow::SetToolBar(std::span<const ToolItem> items, const ToolIcons& icons) {
    delete state->toolBar;
    state->tools.clear();
    state->toolChoices.clear();
    state->toolBar = nullptr;
    if (items.empty()) {
        return;
    }
    QToolBar* bar = state->addToolBar(QString());
    state->toolBar = bar;
    bar->setMovable(false);
    const QImage strip = ToQt(icons.strip);
    const int points = icons.points > 0 ? icons.points : std::max(icons.iconWidth, 1);
    bar->setIconSize({points, points});

    for (const ToolItem& item : items) {
        if (item.kind == ToolKind::Gap) {
            bar->addSeparator();
            continue;
        }
        const int command = item.command;
        if (item.kind == ToolKind::Choice) {
            auto* choice = new QComboBox;
            choice->setFocusPolicy(Qt::ClickFocus);
            choice->setToolTip(ToQt(item.text));
            choice->setEnabled(item.enabled);
            choice->setSizeAdjustPolicy(QComboBox::AdjustToContents);
            QObject::connect(
                choice, &QComboBox::activated, state.get(),
                [window = state.get(), command](int index) {
                    window->viewport->setFocus();
                    RunOnInterfaceThread([chosen = window->owner.choice, command, index] {
                        if (chosen) {
                            chosen(command, index);
                        }
                    });
                });
            bar->addWidget(choice);
            state->toolChoices[command] = choice;
            continue;
        }

        auto* action = new QAction(ToQtLabel(item.text), bar);
        action->setToolTip(ToQt(item.text));
        action->setEnabled(item.enabled);
        action->setCheckable(item.kind == ToolKind::Toggle);
        action->setChecked(item.pressed);
        if (item.icon >= 0 && icons.iconWidth > 0) {
            const QImage icon =
                strip.copy(item.icon * icons.iconWidth, 0, icons.iconWidth, strip.height());
            action->setIcon(QPixmap::fromImage(icon));
        }
        QObject::connect(action, &QAction::triggered, [run = state->owner.command, command] {
            RunOnInterfaceThread([run, command] { run(command); });
        });
        bar->addAction(action);
        state->tools[command] = action;
    }
}

void MainWindow::SetToolEnabled(int command, bool enabled) {
    if (const auto tool = state->tools.find(command); tool != state->tools.end()) {
        tool->second->setEnabled(enabled);
    }
}

void MainWindow::SetToolPressed(int command, bool pressed) {
    if (const auto tool = state->tools.find(command); tool != state->tools.end()) {
        tool->second->setChecked(pressed);
    }
}

bool MainWindow::ToolEnabled(int command) const {
    const auto tool = state->tools.find(command);
    return tool != state->tools.end() && tool->second->isEnabled();
}

bool MainWindow::ToolPressed(int command) const {
    const auto tool = state->tools.find(command);
    return tool != state->tools.end() && tool->second->isChecked();
}

void MainWindow::SetToolChoices(int command, const std::vector<std::string>& texts, int selected) {
    const auto choice = state->toolChoices.find(command);
    if (choice == state->toolChoices.end()) {
        return;
    }
    choice->second->clear();
    for (const std::string& text : texts) {
        choice->second->addItem(ToQt(text));
    }
    choice->second->setCurrentIndex(selected);
}

void MainWindow::ShowTip(std::string_view text) {
    HideTip();
    auto* tip = new QLabel(ToQt(text), state.get(), Qt::ToolTip);
    state->tip = tip;
    tip->setObjectName("tip");
    tip->setTextFormat(Qt::PlainText);
    tip->setAttribute(Qt::WA_ShowWithoutActivating);
    tip->setAttribute(Qt::WA_TransparentForMouseEvents);
    constexpr int widest = 300;
    if (tip->sizeHint().width() > widest) {
        tip->setWordWrap(true);
        tip->setFixedWidth(widest);
    }
    tip->adjustSize();

    constexpr int distance = 15;
    const QRect screen = state->screen()->availableGeometry();
    QPoint corner = QCursor::pos() + QPoint(distance, distance);
    corner.setX(std::min(corner.x(), screen.right() - tip->width()));
    corner.setY(std::min(corner.y(), screen.bottom() - tip->height()));
    tip->move(corner);
    tip->show();
}

void MainWindow::HideTip() {
    delete state->tip;
    state->tip = nullptr;
}

RgbaPicture MainWindow::Photograph() {
    const bool onScreen = qApp->nativeInterface<QNativeInterface::QX11Application>() != nullptr;
    QPixmap picture = onScreen && state->isVisible() ? state->screen()->grabWindow(state->winId())
                                                     : state->grab();
    return FromQt(picture.toImage());
}
