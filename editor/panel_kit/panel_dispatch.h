#pragma once

// Hands the click on a panel to whoever made the panel.

#include "editor/panel_kit/panels.h"

struct EditorProgram;

void PanelButtonDispatch(EditorProgram& program, EditorPanel& panel, int code);

// Runs the script's LOOP as one undo step: once, or in a multiple selection once for each marked
// object, which is the current one meanwhile.
void RunPanelScriptButton(EditorProgram& program, EditorPanel& panel, int code);
