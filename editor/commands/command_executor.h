#pragma once

// The frame around every command: what is refused, what waits, and what all of them do first.

#include "editor/state/held_keys.h"

struct EditorProgram;

// After each frame: advances long work, and runs what was posted, in its order.
void RunPostedCommands(EditorProgram& program);

// Runs the command now; never from inside a frame or another command, which post it instead. An id
// without a row does nothing. While long work runs, or a project is opened, all are refused.
void CommandExecutor(EditorProgram& program, int id, HeldKeys keys = {});
