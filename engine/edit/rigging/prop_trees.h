#pragma once

// One object of all marked ones, with a temporary node for each, which its vertices follow.

#include "engine/edit/core/edit.h"

enum class PropLinks {
    Line,         // in their order along the longest side of the group
    Contacts,     // from the current one to those that it touches, and on
    FromTheLowest // the same, from the one with the largest y
};
Outcome MakeTreeOfProps(Edit& edit, PropLinks links);
