#pragma once

// Ready-made skeletons of 17 bones, whose feet stand at y = 30. They replace the bones that are
// there.

#include "engine/animation/skeleton.h"

void BuildBipedTemplate(Skeleton& skeleton);
void BuildQuadrupedTemplate(Skeleton& skeleton);
