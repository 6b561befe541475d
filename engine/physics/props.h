#pragma once

// Single bodies: shape, mass and place. Whoever makes one sets the shape, its mesh, radius, mass
// and material, then calls ResetPropMotion and ComputePropInertia, and adds it to a world.

#include "engine/math/vectors.h"

struct Prop;

// ---- Shape and mass

// Spheres and boxes let go of a mesh. The others get theirs from the caller, in reducedMesh.
void SetPropShapeSphere(Prop& prop);
void SetPropShapeTreeBox(Prop& prop);
void SetPropShapeMesh(Prop& prop);
void SetPropShapeFullMesh(Prop& prop); // meets others like it face by face
void SetPropRadius(Prop& prop, float radius);
// From the position to the farthest point that can touch something. Of a mesh's box the corners lie
// beyond the radius, which holds the vertices.
float PropReach(const Prop& prop);
// Of its thinnest side, or the radius of a sphere.
float SmallestHalfSize(const Prop& prop);
// Returns 1 / mass. A mass that isn't positive makes the body immovable: both become 0.
float SetPropMass(Prop& prop, float mass);
void SetPropRestitution(Prop& prop, float restitution);
void ComputePropInertia(Prop& prop);

// ---- Place and motion

void ResetPropMotion(Prop& prop);
// From the body's space to the world.
Mat4& GetPropMatrix(const Prop& prop, Mat4& out);
Mat4& GetPropOrientationMatrix(const Prop& prop, Mat4& out); // without the position
void StorePropDisplayMatrices(Prop& prop);
// Brings all that tests read of the body up to date with its place.
void RefreshPropWorldState(Prop& prop);

// (0, v) * q. Half of it, with the angular velocity, is how fast an orientation turns.
Quat QuaternionTimesVector(const Vec3& v, const Quat& q);
// Turns the orientation by an angular velocity for a time.
void TurnOrientation(Quat& orientation, const Vec3& angularVelocity, float time);
