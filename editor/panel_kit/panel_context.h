#pragma once

// Which items of the panels can be used now.

struct EditorProgram;

// What libraries above this one know.
struct PanelConditions {
    bool moduleRuns = false;
    bool paintBumpMode = false;
};

// Bits of PanelContextBit.
int PanelContext(EditorProgram& program, const PanelConditions& conditions);
