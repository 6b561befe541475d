#pragma once

// The program's place on the desktop: the event loop, work handed over from other threads, timers,
// the clipboard. All of platform/ui belongs to the interface thread, the one that made the
// Application, save for RunOnInterfaceThread.
//
// There is one event loop. Nothing here waits for the user: dialogs, messages and choosers return
// at once and call a function when they close.

#include "platform/ui/look.h"
#include "platform/ui/rgba_picture.h"

#include <functional>
#include <memory>
#include <string>
#include <string_view>

struct ApplicationState;

// Why no window could be seen, in one line; empty: all is well. Programs that need the user ask
// before they make the Application.
std::string DisplayProblem();

// Make one at the program's start and keep it until its end. Without a display the windows exist
// in memory only and can still be driven and photographed.
class Application {
public:
    explicit Application(std::string_view name);
    ~Application();

    // Serves the windows until QuitApplication; gives its exit code.
    int Run();

private:
    std::unique_ptr<ApplicationState> state;
};

void QuitApplication(int exitCode = 0);

// Runs the function on the interface thread when the system ends the program, at logout or with the
// terminal that it was started from. Nobody can be asked any more, and scripts are stopped. The
// second time it ends at once.
void SetTerminationHandler(std::function<void()> function);

// Runs the function soon on the interface thread, in the order of the calls. From any thread.
void RunOnInterfaceThread(std::function<void()> function);

// For long work that must stay on the interface thread: repaints the windows and answers the
// system. The user's input, frames, timers and handed-over functions wait until the work is done.
// Does nothing on other threads.
void KeepWindowsAlive();

// The same for work that the user may stop: Esc, F3 and a window's close box say so, and true is
// the answer. All other input is dropped, the releases of keys and buttons too.
bool KeepWindowsAliveUntilStopped();

// Handles what waits now, then returns. For tests and for programs that show only a few frames.
void HandleWaitingEvents();

// Calls a function after each interval for as long as it lives, or once.
class Timer {
public:
    Timer();
    Timer(int milliseconds, std::function<void()> function, bool once = false);
    Timer(Timer&&) noexcept;
    Timer& operator=(Timer&&) noexcept;
    ~Timer();

private:
    struct State;
    std::unique_ptr<State> state;
};

// The screen that holds the main window, or the first one.
struct ScreenInfo {
    int width = 0; // without panels and docks; in points, of which the system makes scale pixels
    int height = 0;
    double scale = 1;
    double dotsPerInch = 96; // of the text size that the user chose, 96 being the usual one
    double refreshRate = 60;
    int wholeWidth = 0, wholeHeight = 0;                // with panels and docks, in points
    double widthMillimetres = 0, heightMillimetres = 0; // 0: unknown
};
ScreenInfo CurrentScreen();

// Text is UTF-8 with \n as line end.
void SetClipboardText(std::string_view text);
std::string ClipboardText(); // empty: none
