#pragma once

// Errors of a running game are marked where their statements stand, whatever was typed meanwhile.

#include <vector>

#include "engine/text/text_document.h"

// A share of the editor: what was done to the text of the running script since its lines were
// counted.
struct RunningScriptEdits {
    std::vector<LineEdit> edits;
};
