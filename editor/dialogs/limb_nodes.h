#pragma once

// The bones of a figure's elbows and knees, which the gait dialog shows and edits.

#include <array>
#include <map>

#include "engine/scene/object_ref.h"

struct EditorProgram;

using LimbIndices = std::array<int, 4>; // left and right elbow, left and right knee

// A tab's share.
struct LimbNodes {
    LimbIndices limbNodeIndices = {-1, -1, -1, -1};
    std::map<ObjectId, LimbIndices> limbNodeTables; // what the user chose for each object
};

// Both are about the current world object.
void StoreLimbNodeIndices(EditorProgram& program);
// What was stored for it, unless bones have the usual names of these limbs.
void FindLimbNodeIndices(EditorProgram& program);
