#pragma once

// One frame of the whole toolkit.

#include <functional>

#include "engine/runtime/toolkit/toolkit_drawing.h"

enum class WindowingSource { Dialog, MenuBar, ContextualMenu, Toolbar };

struct WindowingFrame {
    float interfaceScale = 1;
    bool nativeWindows = false; // another part of the program shows dialogs and contextual menus

    // Runs a script's functions for the widget, entry or tool of that number. They may change and
    // free whatever they like.
    std::function<void(WindowingSource source, int owner, int id)> runEvents;
    // Before the events of a dialog.
    std::function<void(int resultCode)> setOption;
};

// Draws everything: open menus lie over the keyboard and the dialogs, and take the input from them.
// Otherwise the top dialog has it.
void RunWindowingFrame(Toolkit& toolkit, const WindowingFrame& frame);

// One dialog alone; gives the ids of the widgets that were used.
std::vector<int> RunSingleDialog(Toolkit& toolkit, int dialog, bool active);

void ShowVirtualKeyboard(Toolkit& toolkit, bool shown);
