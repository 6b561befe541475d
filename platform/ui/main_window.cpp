#include "platform/ui/main_window.h"
#include "platform/ui/application.h"
#include "platform/ui/application_state.h"
#include "platform/ui/menus.h"
#include "platform/ui/qt_values.h"
#include "platform/ui/tool_bar.h"
#include "platform/ui/viewport.h"
#include "platform/ui/x11.h"

#include <QtCore/QMimeData>
#include <QtCore/QTimer>
#include <QtGui/QAction>
#include <QtGui/QDropEvent>
#include <QtGui/QScreen>
#include <QtGui/QWindow>
#include <QtWidgets/QAbstractItemView>
#include <QtWidgets/QComboBox>
#include <QtWidgets/QLabel>
#include <QtWidgets/QMainWindow>
#include <QtWidgets/QMenu>
#include <QtWidgets/QMenuBar>

namespace {

constexpr Qt::CursorShape pointerShapes[] = {
    Qt::ArrowCursor,     Qt::WaitCursor,      Qt::SizeVerCursor, Qt::SizeHorCursor,
    Qt::SizeFDiagCursor, Qt::SizeBDiagCursor, Qt::CrossCursor,   Qt::PointingHandCursor,
    Qt::IBeamCursor,     Qt::SizeAllCursor,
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

// Along one axis: behind the pointer, or before it where the screen has no room. Over the pointer a
// tip would take its clicks.
int StartOfTip(int pointer, int size, int screenStart, int screenSize) {
    constexpr int distance = 15;
    const bool hasRoom = pointer + distance + size <= screenStart + screenSize;
    return hasRoom ? pointer + distance : std::max(pointer - distance - size, screenStart);
}

} // namespace

struct MainWindowState : QMainWindow {
    explicit MainWindowState(MainWindowEvents events);
    ~MainWindowState() override;

    MainWindowEvents owner;
    KeyTable keys;
    Viewport* viewport = nullptr;
    ToolBar* toolBar = nullptr;
    QPointer<QWidget> tip; // a label, which gets events until it is only a widget
    bool tipWaitsForInput = false;
    QPoint pointerTarget;                           // of the last MovePointer
    std::optional<X11PointerPosition> movedPointer; // where it was then

    bool frameWanted = false;
    QTimer frameTimer;
    QElapsedTimer sinceFrame;
    int reportedWidth = 0;
    int reportedHeight = 0;

    void RequestFrame();
    void RunFrame();
    QAction* Tool(int command) const; // null: none
    QSize WithinScreen(QSize size) const;
    void PlaceTip();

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
    setAnimated(false); // further rows of the tool bar open at once
    setAcceptDrops(true);

    frameTimer.setSingleShot(true);
    frameTimer.setTimerType(Qt::PreciseTimer);
    QObject::connect(&frameTimer, &QTimer::timeout, this, [this] { RunFrame(); });

    qApp->installEventFilter(this);
    QObject::connect(qApp, &QGuiApplication::applicationStateChanged, this,
                     [this](Qt::ApplicationState state) {
                         if (state != Qt::ApplicationActive) {
                             ReleaseKeys(keys);
                             delete tip; // it would stay above the other program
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

QAction* MainWindowState::Tool(int command) const {
    return toolBar != nullptr && toolBar->tools.contains(command) ? toolBar->tools[command]
                                                                  : nullptr;
}

QSize MainWindowState::WithinScreen(QSize size) const {
    constexpr QSize titleAndBorders(8, 40);
    return size.boundedTo(screen()->availableSize() - titleAndBorders);
}

void MainWindowState::PlaceTip() {
    const QRect area = screen()->availableGeometry();
    const QPoint pointer = QCursor::pos();
    tip->move(StartOfTip(pointer.x(), tip->width(), area.x(), area.width()),
              StartOfTip(pointer.y(), tip->height(), area.y(), area.height()));
}

bool MainWindowState::eventFilter(QObject* object, QEvent* event) {
    if (tip != nullptr && event->type() == QEvent::MouseMove) {
        PlaceTip();
    } else if (tip != nullptr && event->type() == QEvent::WindowBlocked) {
        tip->hide();
    }
    const bool isKey = event->type() == QEvent::KeyPress || event->type() == QEvent::KeyRelease;
    const bool isNewPress = event->type() == QEvent::MouseButtonPress ||
                            (event->type() == QEvent::KeyPress &&
                             !viewport->IsRepeated(*static_cast<QKeyEvent*>(event)));
    if (isNewPress && tipWaitsForInput) { // in any window
        delete tip;
    }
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
    applicationState->viewport = state->viewport;
}

MainWindow::~MainWindow() = default;

void MainWindow::Show(bool maximized) {
    // Qt tells the window manager the smallest size in the pixels of the screen that it leaves.
    state->winId(); // makes the handle
    QWindow* handle = state->windowHandle();
    QObject::connect(
        handle, &QWindow::screenChanged, handle,
        [handle] {
            const QSize smallest = handle->minimumSize();
            handle->setMinimumSize({});
            handle->setMinimumSize(smallest);
        },
        Qt::QueuedConnection);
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

void MainWindow::SetSize(int width, int height) {
    state->resize(state->WithinScreen({width, height}));
    if (!state->isVisible()) {
        const QRect area = state->screen()->availableGeometry();
        state->move(area.center() - state->rect().center());
    }
}

void MainWindow::SetMinimumSize(int width, int height) {
    state->setMinimumSize(state->WithinScreen({width, height}));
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

void MainWindow::SetTextInput(bool isWanted) {
    state->viewport->SetTextInput(isWanted);
}

void MainWindow::PointerPosition(int& x, int& y) const {
    const QPointF points = state->viewport->mapFromGlobal(QPointF(QCursor::pos()));
    const std::optional<X11PointerPosition> pointer = FindX11Pointer(Viewport().window);
    const QPoint pixel = pointer ? pointer->inWindow : state->viewport->PixelAt(points);
    x = pixel.x();
    y = pixel.y();
}

void MainWindow::MovePointer(int x, int y) {
    const uint32_t window = Viewport().window;
    if (!MoveX11Pointer(window, {x, y})) {
        const double scale = state->viewport->devicePixelRatioF();
        QCursor::setPos(state->viewport->mapToGlobal(QPointF(x / scale, y / scale)).toPoint());
    }
    state->pointerTarget = {x, y};
    state->movedPointer = FindX11Pointer(window);
}

void MainWindow::SteeringPointerPosition(int& x, int& y) const {
    const std::optional<X11PointerPosition> pointer = FindX11Pointer(Viewport().window);
    if (!pointer || !state->movedPointer) {
        PointerPosition(x, y);
        return;
    }
    const QPoint way = pointer->onScreen - state->movedPointer->onScreen;
    x = state->pointerTarget.x() + way.x();
    y = state->pointerTarget.y() + way.y();
}

bool MainWindow::MovesHiddenPointerOnly() const {
    return !qEnvironmentVariableIsEmpty("WAYLAND_DISPLAY");
}

bool MainWindow::ReachesPointer() const {
    return !MovesHiddenPointerOnly() || IsX11PointerOverAnyWindow();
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

void MainWindow::ShowPointer(bool isShown) {
    if (isShown) {
        state->viewport->unsetCursor(); // that of the window shows through
    } else {
        state->viewport->setCursor(Qt::BlankCursor);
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
    ChangeMenuActions(*state, command,
                      [&](QAction& action) { action.setText(ToQtMenuItem(text)); });
}

void MainWindow::SetMenuEnabled(int command, bool enabled) {
    ChangeMenuActions(*state, command, [&](QAction& action) { action.setEnabled(enabled); });
}

void MainWindow::ShowContextMenu(std::span<const MenuItem> items, int offsetX, int offsetY) {
    QMenu* menu = NewMenu(*state);
    menu->setAttribute(Qt::WA_DeleteOnClose);
    AddMenuItems(*menu, items, state->owner.command, false);
    const double scale = state->viewport->devicePixelRatioF();
    menu->popup(QCursor::pos() + QPointF(offsetX / scale, offsetY / scale).toPoint());
}

void MainWindow::SetToolBar(std::span<const ToolItem> items) {
    delete state->toolBar;
    state->toolBar = nullptr;
    if (!items.empty()) {
        state->toolBar = new ToolBar(items, state->owner);
        state->addToolBar(state->toolBar);
    }
}

void MainWindow::SetToolEnabled(int command, bool enabled) {
    if (QAction* tool = state->Tool(command)) {
        tool->setEnabled(enabled);
    }
}

void MainWindow::SetToolPressed(int command, bool pressed) {
    if (QAction* tool = state->Tool(command)) {
        tool->setChecked(pressed);
    }
}

bool MainWindow::ToolEnabled(int command) const {
    const QAction* tool = state->Tool(command);
    return tool != nullptr && tool->isEnabled();
}

bool MainWindow::ToolPressed(int command) const {
    const QAction* tool = state->Tool(command);
    return tool != nullptr && tool->isChecked();
}

bool MainWindow::ToolPosition(int command, int& x, int& y) const {
    QAction* tool = state->Tool(command);
    const QWidget* button = tool != nullptr ? state->toolBar->widgetForAction(tool) : nullptr;
    if (button == nullptr || !button->isVisible()) {
        return false;
    }
    const QPoint middle = button->mapToGlobal(button->rect().center());
    const QPoint pixel = state->viewport->PixelAt(state->viewport->mapFromGlobal(QPointF(middle)));
    x = pixel.x();
    y = pixel.y();
    return true;
}

void MainWindow::SetToolChoices(int command, const std::vector<std::string>& texts, int selected) {
    if (state->toolBar == nullptr || !state->toolBar->choices.contains(command)) {
        return;
    }
    FillChoice(*state->toolBar->choices[command], texts, selected);
}

void MainWindow::ShowTip(std::string_view text, int frames) {
    constexpr int widest = 300, longestWord = 22;
    constexpr int framesPerSecond = 60;
    HideTip();
    if (text.empty() || QApplication::activeModalWidget() != nullptr) {
        return;
    }
    auto* tip = new QLabel(state.get(), Qt::ToolTip);
    state->tip = tip;
    tip->setObjectName("tip");
    tip->setTextFormat(Qt::PlainText);
    tip->setText(WithBreaksInWords(ToQt(text), longestWord));
    tip->setAttribute(Qt::WA_ShowWithoutActivating);
    if (tip->sizeHint().width() > widest) {
        tip->setWordWrap(true);
        tip->setFixedWidth(widest);
    }
    tip->adjustSize();
    state->PlaceTip();
    tip->show();
    // Clicks go through it, also where the pointer is quicker. Under X11 Qt forgets this when it
    // shows a window.
    tip->windowHandle()->setFlag(Qt::WindowTransparentForInput);
    state->tipWaitsForInput = frames == 0;
    if (frames > 0) {
        QTimer::singleShot(frames * 1000 / framesPerSecond, tip, &QObject::deleteLater);
    }
}

void MainWindow::HideTip() {
    delete state->tip;
}

bool MainWindow::TipShown() const {
    return state->tip != nullptr;
}

RgbaPicture MainWindow::Photograph() {
    const bool onScreen = qApp->nativeInterface<QNativeInterface::QX11Application>() != nullptr;
    QPixmap picture = onScreen && state->isVisible() ? state->screen()->grabWindow(state->winId())
                                                     : state->grab();
    return FromQt(picture.toImage());
}
