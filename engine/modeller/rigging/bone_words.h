#pragma once

#include "engine/animation/skeleton.h"

// Gives bones with other programs' names, such as "LeftUpLeg", those that gaits look for. What has
// no known word stays, in lower case.
void ConvertBoneNames(Skeleton& tree);
