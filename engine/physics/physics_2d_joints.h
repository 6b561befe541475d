#pragma once

// How joints move the bodies of the plane that they link: a Cholesky factorisation gives the pulls.

#include "engine/math/matrix_n.h"
#include "engine/physics/physics_2d.h"

// How fast the point of a joint moves with its bodies: 2 rows; a column for the turning, the x and
// the y of body A, and as many for body B unless the joint is fixed.
void JointJacobian2D(MatrixN& jacobian, const Joint2D& joint);

// Moves all jointed bodies by a sub-step, once for each class that has joints.
void MoveJointedBodies2D(Physics2DWorld& world, float subStep);

// The pull of the springs on their bodies' accelerations.
void PullSprings2D(Physics2DWorld& world);
