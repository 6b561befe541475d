#pragma once

// Small things that the code of all panels uses.

#include <string>
#include <string_view>

#include "editor/panels/item_tables.h"
#include "editor/state/editor_program.h"

// Of an item that always appears.
PanelItem& ItemOf(EditorProgram& program, std::string_view title, int id);

bool IsLatched(const PanelItem& item, int part);
// The other buttons of the row are released; all, if it has no such part.
void LatchOnly(PanelItem& item, int part);
// A button that was latched takes the place of the chosen one, which is 0 after its release.
void SyncRadioRow(PanelItem& row, int& chosen);

// Whether costly texts are to be rewritten now: while their panel is open, and at most once in so
// many sixtieths of a second. Until then it asks for frames, so that they are true when the editor
// comes to rest.
bool IsRewriteDue(EditorProgram& program, std::string_view title, int frames, double& lastSeconds);
