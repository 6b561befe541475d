#include "platform/ui/application.h"
#include "platform/ui/application_state.h"
#include "platform/ui/dialog.h"
#include "platform/ui/qt_values.h"
#include "platform/ui/theme.h"
#include "platform/ui/viewport.h"
#include "platform/ui/x11.h"

#include <QtCore/QSocketNotifier>
#include <QtCore/QThread>
#include <QtCore/QTimer>
#include <QtGui/QClipboard>
#include <QtGui/QKeyEvent>
#include <QtGui/QScreen>

#include <fcntl.h>
#include <unistd.h>

#include <array>
#include <clocale>
#include <csignal>
#include <cstdlib>
#include <deque>
#include <mutex>

ApplicationState* applicationState = nullptr;

namespace {

bool IsSet(const char* variable) {
    const char* value = std::getenv(variable);
    return value != nullptr && *value != 0;
}

class Receiver;

// Functions from all threads. It outlives the application, because jobs may still end after it.
struct HandedOver {
    std::mutex mutex;
    std::deque<std::function<void()>> functions;
    Receiver* receiver = nullptr; // null: no application runs
};

HandedOver& Queue() {
    static HandedOver queue;
    return queue;
}

// Each event runs one function of the queue.
class Receiver : public QObject {
public:
    bool event(QEvent* event) override {
        if (event->type() != QEvent::User) {
            return QObject::event(event);
        }
        if (applicationState->keepingWindowsAlive) {
            heldBack++;
        } else {
            RunNext();
        }
        return true;
    }

    void PostHeldBack() {
        for (; heldBack > 0; heldBack--) {
            QCoreApplication::postEvent(this, new QEvent(QEvent::User));
        }
    }

private:
    static void RunNext() {
        std::function<void()> function;
        {
            HandedOver& queue = Queue();
            const std::lock_guard lock(queue.mutex);
            if (queue.functions.empty()) {
                return;
            }
            function = std::move(queue.functions.front());
            queue.functions.pop_front();
        }
        function();
    }

    int heldBack = 0;
};

// Takes all of the user's input for as long as it lives.
class StopListener : public QObject {
public:
    StopListener() { qApp->installEventFilter(this); }

    bool eventFilter(QObject* object, QEvent* event) override {
        switch (event->type()) {
            case QEvent::KeyRelease:
                // Only the window hears of it, for its keys: else the next press would seem to be a
                // repetition.
                return !object->isWindowType();
            case QEvent::ShortcutOverride:
                event->accept(); // so that the key is no shortcut
                return true;
            case QEvent::KeyPress: {
                // A key that is still held has stopped something else before.
                const auto& press = *static_cast<QKeyEvent*>(event);
                if (press.key() == Qt::Key_Escape || press.key() == Qt::Key_F3) {
                    Viewport* viewport = applicationState->viewport;
                    isStopped |=
                        viewport != nullptr ? viewport->TakePress(press) : !press.isAutoRepeat();
                }
                return true;
            }
            case QEvent::Close:
                event->ignore();
                isStopped = true;
                return true;
            case QEvent::Shortcut:
            case QEvent::DragEnter:
            case QEvent::Drop:
                return true;
            default:
                return event->isInputEvent();
        }
    }

    bool isStopped = false;
};

bool MayServeWindows() {
    const ApplicationState* state = applicationState;
    return state != nullptr && QThread::currentThread() == state->qt->thread() &&
           !state->keepingWindowsAlive;
}

void ServeWindows(QEventLoop::ProcessEventsFlags flags) {
    ApplicationState* state = applicationState;
    state->keepingWindowsAlive = true;
    QCoreApplication::processEvents(flags);
    state->keepingWindowsAlive = false;
    state->sinceKeptAlive.start();
    Queue().receiver->PostHeldBack();
}

// A signal may only write a byte, which the event loop reads. Like the signals, it is the whole
// process's.
std::array<int, 2> terminationPipe = {-1, -1};

void TellOfTermination(int) {
    const char byte = 0;
    static_cast<void>(!write(terminationPipe[1], &byte, 1));
}

} // namespace

ApplicationState::ApplicationState(std::string name) : name(std::move(name)) {
    arguments = {this->name.data()};
    // The program moves the pointer and gives its viewport's window to the GPU, which only X11
    // allows; on Wayland it runs through XWayland, also where all other programs shall not.
    static char platformOption[] = "-platform";
    static char x11[] = "xcb";
    static char offscreen[] = "offscreen";
    if (MayChoosePlatform()) {
        if (IsSet("DISPLAY")) {
            arguments.insert(arguments.end(), {platformOption, x11});
        } else if (!IsSet("WAYLAND_DISPLAY")) {
            arguments.insert(arguments.end(), {platformOption, offscreen});
        }
    }
    argumentCount = static_cast<int>(arguments.size());
    arguments.push_back(nullptr);
    qt = std::make_unique<QApplication>(argumentCount, arguments.data());
    // Qt takes over the user's locale; numbers in files and scripts must not follow it.
    std::setlocale(LC_NUMERIC, "C");

    QApplication::setQuitOnLastWindowClosed(false);
    QApplication::setApplicationDisplayName({});
    ApplyTheme(*qt);
    AskForRepeatsWithoutReleases();
}

ApplicationState::~ApplicationState() {
    dialogs.clear();
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
}

Application::Application(std::string_view name)
    : state(std::make_unique<ApplicationState>(std::string(name))) {
    applicationState = state.get();
    const std::lock_guard lock(Queue().mutex);
    Queue().receiver = new Receiver;
}

Application::~Application() {
    std::deque<std::function<void()>> dropped;
    {
        HandedOver& queue = Queue();
        const std::lock_guard lock(queue.mutex);
        delete queue.receiver;
        queue.receiver = nullptr;
        dropped.swap(queue.functions);
    }
    dropped.clear();
    state.reset();
    applicationState = nullptr;
}

int Application::Run() {
    if (state->exitCode) {
        return *state->exitCode;
    }
    state->running = true;
    const int exitCode = QApplication::exec();
    state->running = false;
    return exitCode;
}

void QuitApplication(int exitCode) {
    if (applicationState->running) {
        QCoreApplication::exit(exitCode);
    } else {
        applicationState->exitCode = exitCode;
    }
}

void SetTerminationHandler(std::function<void()> function) {
    applicationState->terminated = std::move(function);
    if (terminationPipe[0] >= 0 || pipe2(terminationPipe.data(), O_CLOEXEC | O_NONBLOCK) != 0) {
        return;
    }
    auto* notifier =
        new QSocketNotifier(terminationPipe[0], QSocketNotifier::Read, applicationState->qt.get());
    QObject::connect(notifier, &QSocketNotifier::activated, [notifier] {
        notifier->setEnabled(false);
        applicationState->isTerminating = true;
        // Not amid long work that only keeps the windows alive.
        RunOnInterfaceThread([] { applicationState->terminated(); });
    });
    struct sigaction action = {};
    action.sa_handler = TellOfTermination;
    for (const int signal : {SIGTERM, SIGHUP, SIGINT}) {
        // A closing terminal sends its own twice, from the shell and from the system.
        action.sa_flags = SA_RESTART | (signal != SIGHUP ? static_cast<int>(SA_RESETHAND) : 0);
        struct sigaction before = {};
        sigaction(signal, nullptr, &before);
        if (before.sa_handler != SIG_IGN) { // nohup, and shells for what runs behind them
            sigaction(signal, &action, nullptr);
        }
    }
}

void RunOnInterfaceThread(std::function<void()> function) {
    HandedOver& queue = Queue();
    const std::lock_guard lock(queue.mutex);
    if (queue.receiver != nullptr) {
        queue.functions.push_back(std::move(function));
        QCoreApplication::postEvent(queue.receiver, new QEvent(QEvent::User));
    }
}

void KeepWindowsAlive() {
    constexpr int restMilliseconds = 40;
    if (MayServeWindows() && (!applicationState->sinceKeptAlive.isValid() ||
                              applicationState->sinceKeptAlive.elapsed() >= restMilliseconds)) {
        ServeWindows(QEventLoop::ExcludeUserInputEvents);
    }
}

bool KeepWindowsAliveUntilStopped() {
    if (!MayServeWindows()) {
        return false;
    }
    StopListener listener;
    ServeWindows(QEventLoop::AllEvents);
    return listener.isStopped || applicationState->isTerminating;
}

void HandleWaitingEvents() {
    QCoreApplication::processEvents();
    QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
}

struct Timer::State {
    QTimer* timer = new QTimer;
    std::function<void()> function;

    ~State() {
        timer->disconnect();
        timer->stop();
        timer->deleteLater();
    }
};

Timer::Timer() = default;
Timer::Timer(Timer&&) noexcept = default;
Timer& Timer::operator=(Timer&&) noexcept = default;
Timer::~Timer() = default;

Timer::Timer(int milliseconds, std::function<void()> function, bool once)
    : state(std::make_unique<State>()) {
    state->function = std::move(function);
    state->timer->setTimerType(Qt::PreciseTimer);
    State* current = state.get();
    QObject::connect(current->timer, &QTimer::timeout, [current, once] {
        if (applicationState->keepingWindowsAlive) {
            return;
        }
        if (once) {
            current->timer->stop();
        }
        // The function may destroy this timer.
        const std::function<void()> copy = current->function;
        copy();
    });
    state->timer->start(milliseconds);
}

ScreenInfo CurrentScreen() {
    const QWidget* window = applicationState->mainWindow;
    const QScreen* screen = window != nullptr ? window->screen() : QGuiApplication::primaryScreen();
    ScreenInfo info;
    if (screen != nullptr) {
        info.width = screen->availableSize().width();
        info.height = screen->availableSize().height();
        info.scale = screen->devicePixelRatio();
        info.dotsPerInch = screen->logicalDotsPerInch();
        info.refreshRate = screen->refreshRate();
        info.wholeWidth = screen->size().width();
        info.wholeHeight = screen->size().height();
        info.widthMillimetres = screen->physicalSize().width();
        info.heightMillimetres = screen->physicalSize().height();
    }
    return info;
}

void SetClipboardText(std::string_view text) {
    QGuiApplication::clipboard()->setText(ToQt(text));
}

std::string ClipboardText() {
    return FromQt(QGuiApplication::clipboard()->text().replace("\r\n", "\n"));
}
