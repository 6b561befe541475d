#pragma once

// The dialogs of the running module, as windows of the editor, and its menus at the pointer. They
// don't stop the module: what the user does in them reaches its script in the next frame.

struct EditorProgram;
struct Session;

// After each of its frames: windows open, close and change as the script wants, and its widgets
// hold what the user has entered.
void UpdateModuleWindows(EditorProgram& program, Session& session);
void CloseModuleWindows(EditorProgram& program);

// Whether the command is an entry of a module's menu.
bool TakeModuleMenuCommand(EditorProgram& program, int command);
