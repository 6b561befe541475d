#pragma once

// Panels that users write as scripts: each file "Panels/*.panel" of the program or of the user
// builds one in OPEN, and its LOOP answers the buttons. docs/panel-scripts.md tells how.

#include <string>
#include <string_view>
#include <vector>

struct EditorProgram;

// In the order of their names, those of the program first. At most 16.
void LoadPanelScripts(EditorProgram& program);

// Adds the panel of one text. Errors stand in the panel, under this title.
void AddPanelScript(EditorProgram& program, std::string_view text, std::string title);
