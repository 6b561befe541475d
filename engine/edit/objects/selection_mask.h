#pragma once

// Keeps the tools that select from reaching beyond a part of the current object.

#include <cstdint>
#include <vector>

struct SceneRecord;

// A share of the workbench.
struct SelectionMask {
    bool selectionMaskActive = false;
    std::vector<uint8_t> selectionMask; // for each vertex or face, by the mode; 0: it is left out
};

// Deselects what is left out, and what lies beyond the mask's end.
void ApplySelectionMask(SceneRecord& scene, const SelectionMask& mask);
