#pragma once

// Makes an Android package of a game.

#include "editor/dialog_kit/dialog_flow.h"

struct EditorProgram;

DialogFlow AndroidBuildDialog(EditorProgram& program);
