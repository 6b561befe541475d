#pragma once

// Ready-made pieces of scripts, whose parts go to their places in the script that is edited.

#include <optional>
#include <string>
#include <string_view>

#include "engine/text/text_editing.h"

// A part without a value is left out, and so is one whose function the script doesn't have.
struct ScriptTemplate {
    std::optional<std::string> cursorText;                    // at the cursor
    std::optional<std::string> openText, loopText, closeText; // at the ends of OPEN, LOOP and CLOSE
    std::optional<std::string> functionsText;                 // behind OPEN
    std::optional<std::string> initText;                      // before OPEN
};

// One step of undo. The parts outside of functions become sections of this name; empty: they don't.
void InsertScriptTemplate(TextEditor& editor, const ScriptTemplate& parts,
                          std::string_view sectionName = {});
