#pragma once
// Selects objects by what they are.
#include "engine/edit/core/edit.h"

enum class Criterion {
    AllWorld,
    WorldByName, // names and scripts contain the text
    WorldByTexture,
    WorldExterior,
    WorldInterior,
    AllAdded, // from here on added objects are searched
    AddedByName,
    AddedByStrictName,
    AddedByTexture,
    AddedByScript,
    AddedByScriptLess, // they have a script without the text
    AddedWithoutScript,
    AddedWithKeys,
    AddedWithLod,
    Referents, // those that have instances
    MorphReferents,
    ReferentsWithLod
};

struct SelectOptions {
    Criterion criterion = Criterion::AllWorld;
    std::string text = {};
    int texture = 0;
    // A single object that is found becomes the current one, and none ends the multiple selection.
    bool fromMenu = false;
};

// The searched table is the edited one afterwards.
Outcome SelectObjects(Edit& edit, const SelectOptions& options);

// The source of the current instance becomes current; the second marks it and all its instances.
Outcome SelectBaseFromImpostor(Edit& edit);
Outcome SelectRelativeImpostors(Edit& edit);
// The instances of the targets join them.
Outcome SelectLinkedInstances(Edit& edit);

// From the menu, a single current object is what was selected. The plain line looks at marks alone.
Outcome InvertSelection(Edit& edit, bool fromMenu);
Outcome ToggleObjectMark(Edit& edit, int index);
// The current object becomes the second one.
Outcome SelectObjectByNumber(Edit& edit, int index);
// The current and the second object change places in their table.
Outcome ExchangeObjects(Edit& edit);

// Between world and added objects. The numbers of the current and the second object stay.
Outcome ToggleEditedTable(Edit& edit);
// Nothing is marked afterwards.
Outcome ToggleMultiSelection(Edit& edit);
