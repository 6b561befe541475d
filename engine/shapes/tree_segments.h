#pragma once

// Open tubes along the z axis that trunks and branches are put together from, outward, with the top
// at z = length / 2 and the bottom at z = -length / 2. Their normals are left to the caller, who
// merges many of them first.

#include "platform/basics/random.h"

struct Object3D;

void CreateTaperedTubeMesh(Object3D& object, float length, float topRadius, float bottomRadius,
                           int n);

// Widens towards the roots. With three sides the roots are uneven: each takes a random number.
void CreateTrunkMesh(Object3D& object, float length, float topRadius, float bottomRadius, int n,
                     RandomGenerator& random);
