#include "editor/panels/panel_parts.h"

#include <cassert>

PanelItem& ItemOf(EditorProgram& program, std::string_view title, int id) {
    EditorPanel* panel = FindPanelByTitle(Panels(program), title);
    assert(panel != nullptr && FindPanelItem(*panel, id) != nullptr);
    return *FindPanelItem(*panel, id);
}

bool IsLatched(const PanelItem& item, int part) {
    return ButtonState(item, part) == buttonPressed;
}

void LatchOnly(PanelItem& item, int part) {
    for (int each = 1; each <= ButtonCount(item); each++) {
        SetButtonPressed(item, each, each == part);
    }
}

void SyncRadioRow(PanelItem& row, int& chosen) {
    for (int part = 1; part <= ButtonCount(row); part++) {
        if (IsLatched(row, part) && chosen != part) {
            chosen = part;
            LatchOnly(row, part);
        }
    }
    chosen = chosen != 0 && IsLatched(row, chosen) ? chosen : 0;
}

bool IsRewriteDue(EditorProgram& program, std::string_view title, int frames, double& lastSeconds) {
    constexpr double framesPerSecond = 60;
    if (!FindPanelByTitle(Panels(program), title)->open) {
        lastSeconds = 0;
        return false;
    }
    if (lastSeconds != 0 && (program.input.seconds - lastSeconds) * framesPerSecond < frames) {
        RequestFrame(program);
        return false;
    }
    lastSeconds = program.input.seconds;
    return true;
}
