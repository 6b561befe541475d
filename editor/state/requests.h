#pragma once

// What any part of the editor may ask for. It is served around the next frame.

#include <string>
#include <string_view>

#include "editor/state/command_ids.h"
#include "editor/state/held_keys.h"

struct EditorProgram;

struct PostedCommand {
    int id = 0;
    HeldKeys keys;
    int press = 0; // that it comes from; see EditorInput
};

struct StatusTip {
    std::string statusTipText;
    float statusTipCountdown = 0; // 60ths of a second that it is still shown for
    bool isNew = false;           // no frame has shown it yet
    float statusTipHold = 0;      // and until an arrow may show its tip again
};

// Whoever changes what is seen asks for a frame, and whoever moves asks again in each.
void RequestFrame(EditorProgram& program);

// The command runs after the frame, with the keys that are held now, or with these.
void PostCommand(EditorProgram& program, int id);
void PostCommand(EditorProgram& program, int id, HeldKeys keys);

// A few words beside the pointer, for about a second, or a sentence until the next click or key. A
// tip that is still shown stays, but words make way for a sentence.
void ShowStatusText(EditorProgram& program, std::string_view text);
void HideStatusTip(EditorProgram& program);
// With each frame.
void UpdateStatusTip(EditorProgram& program);

// In the box "Attention". Without a window it is kept in the program's unseenMessages.
void ShowMessageText(EditorProgram& program, std::string_view text);
// The same with a text that scrolls, such as a list of errors.
void ShowLongMessage(EditorProgram& program, std::string_view text);

void SetArrowCursor(EditorProgram& program);
// For short work on the interface thread. The arrow comes back by itself afterwards.
void SetWaitCursor(EditorProgram& program);
void ShowEditorCursor(EditorProgram& program, bool show);
