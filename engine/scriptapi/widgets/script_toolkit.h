#pragma once

// A game's toolkit, and the script functions that its events run.

#include "engine/game/script_callbacks.h"
#include "engine/runtime/toolkit/windowing_frame.h"
#include "engine/scriptapi/arguments/handlers.h"

struct WindowingEvent {
    WindowingSource source = WindowingSource::Dialog;
    int owner = -1; // the dialog or the menu
    int id = -1;    // of the widget or the entry
    ScriptCallback function;
    int64_t serial = 0; // no other event ever has it
};

// What a window outside of the game's picture has reported.
struct NativeEvent {
    WindowingSource source = WindowingSource::Dialog;
    int owner = -1, id = -1;
    int resultCode = -1;
    int64_t dialogSerial = 0; // the place can have another dialog by now
};

// A run share. Everything goes with the game.
struct ScriptToolkit {
    Toolkit toolkit;
    std::vector<WindowingEvent> events; // in the order in which they were set
    int64_t lastEvent = 0;
    ScriptCallback toolbarFunction;
    ScriptCallback messageBoxFunction; // the script's own for the button of message boxes
    std::vector<int> toolEvents;       // ids of tools; one for each time that it runs the function
    bool isFrameRunning = false;
    std::vector<NativeEvent> nativeEvents;
};

// A session share, which a program with windows of its own sets.
struct WindowingHost {
    bool showsModuleWindows = false; // dialogs and pop-up menus of modules are its windows
    std::function<std::string()> textureFolder = [] { return std::string(); }; // of the user
};

// Lends the toolkit the program's device and input as they are now.
// Draws the windows and menus of the running script, and lets it hear of what was used.
void DrawScriptWindowing(Session& session);
// The same picture once more, such as for the other eye: nothing in it is used, and no time passes.
void DrawScriptWindowingAgain(Session& session);

Toolkit& ToolkitOf(Session& session);
Toolkit& ToolkitOf(const ScriptCall& call);

bool HasNativeWindows(Session& session);

// Runs the functions that are set for this, in their order. They may set and reset events.
void RunWindowingEvents(Session& session, WindowingSource source, int owner, int id);
void SetMessageOption(Session& session, int resultCode);
void AddWindowingEvent(Session& session, WindowingEvent event);
void CloseDialog(Session& session, int dialog); // with its events
// The press that closes one message doesn't close the next.
void CloseMessageBox(Session& session, int dialog);

// ---- Arguments. Null: there is no such thing.

int PixelFrom(const ScriptCall& call, int argument); // no farther away than a widget can be
ItemBox BoxFrom(const ScriptCall& call, int first);
bwDialog* DialogAt(const ScriptCall& call);       // the first argument
DialogItem* DialogItemAt(const ScriptCall& call); // the first two
// What only items of one kind have.
template <class Own>
Own* OwnOfItem(const ScriptCall& call) {
    DialogItem* item = DialogItemAt(call);
    return item != nullptr ? std::get_if<Own>(&item->own) : nullptr;
}

// The id of the button of message boxes.
constexpr int messageBoxButton = 6666667;
