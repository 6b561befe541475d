#pragma once
// Writes lines into the texts of added objects, which the scene and scripts read.
#include "engine/edit/core/edit.h"

// Ties the selected vertices of the current object to the world, or to the second object.
struct PhysicsLine {
    std::string_view word; // such as "LINK" or "PIVOTX"
    bool toSecond = false;
    bool isSpring = false;
};
Outcome AddPhysicsLine(Edit& edit, const PhysicsLine& line);

// The current object bends, and in the wind, too.
Outcome AddDeformableLine(Edit& edit, bool inWind);

// The targets stand in the way from the start on.
Outcome SetBlockingScript(Edit& edit);

// The numbers of the marked objects, for the current one's script.
Outcome AddSelectionContext(Edit& edit);

// One of the words about drawing, such as "DRAWAFTER", for the current object.
Outcome AddDrawingWord(Edit& edit, std::string_view word);
// The word "DRAWFLAT" of each target.
Outcome ToggleDrawFlat(Edit& edit);

// What scripts and the scene read, for the targets; those that contain it already stay as they are.
Outcome AddTextToObjects(Edit& edit, std::string_view text);

// Another line at the end of the targets' texts, whatever they hold.
Outcome AppendLineToObjects(Edit& edit, std::string_view line);

// The targets among the added objects lose their texts. A single marker named "TAG" keeps its own.
Outcome ResetObjectTexts(Edit& edit);
