#pragma once

// Puts copies of a bank's object, or of the replicate, in the place of the current object's
// selected faces.

#include "engine/edit/objects/bank_objects.h"
#include "engine/modeller/dressing/face_templates.h"
#include "engine/modeller/dressing/relief_mesh.h"

// One copy for all faces, in their middle or where the stored object lies. Objects with bones
// always take it where it lies, and it follows the bones that moved what was there.
Outcome ReplaceFaces(Edit& edit, Stock stock, bool keepsPlace);

// A copy for each connected group, or one for all of them in their common box.
struct GroupReplacement {
    GroupFit fit = GroupFit::Box;
    bool asOne = false;
};
Outcome ReplaceFaceGroups(Edit& edit, Stock stock, const GroupReplacement& options);

Outcome ReplaceQuads(Edit& edit, Stock stock, bool moveOnly);

// Copies of the replicate, or squares, as large as the groups; all parts without a selection.
struct InsideFill {
    bool byQuads = false, randomSize = false;
    bool shift = false; // turns the replicates so that they hang down; keeps squares level
};
Outcome FillFaceGroups(Edit& edit, const InsideFill& options);

constexpr std::string_view bankNotSetMessage = "You must set Bank object relative.";

struct LastRelief { // a share of the workbench
    ReliefOptions options;
};
// The relief of the bank's object in the whole surface of the current one.
Outcome CarveBankDetails(Edit& edit, int bank, ReliefOptions options);
