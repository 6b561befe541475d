#pragma once

// What the sources of this folder share while the program runs. Interface thread only.

#include <QtCore/QElapsedTimer>
#include <QtCore/QPointer>
#include <QtWidgets/QApplication>
#include <QtWidgets/QWidget>

#include <deque>
#include <functional>
#include <memory>
#include <optional>
#include <vector>

class Dialog;
class Viewport;

struct ApplicationState {
    explicit ApplicationState(std::string name);
    ~ApplicationState();

    std::string name;
    std::vector<char*> arguments;
    int argumentCount = 0;
    std::unique_ptr<QApplication> qt;

    bool running = false;             // the event loop
    std::optional<int> exitCode;      // asked for before the event loop ran
    bool keepingWindowsAlive = false; // see KeepWindowsAlive
    QElapsedTimer sinceKeptAlive;
    std::function<void()> terminated;
    bool isTerminating = false;                   // long work has to end first
    QPointer<QWidget> mainWindow;                 // null: none
    QPointer<Viewport> viewport;                  // the main window's
    std::vector<std::shared_ptr<Dialog>> dialogs; // the open ones, newest last
    std::deque<std::function<void()>> messages;   // each shows one; the first is open
};

// Set from the making of the Application to its end; null: none.
extern ApplicationState* applicationState;
