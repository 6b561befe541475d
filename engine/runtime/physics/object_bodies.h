#pragma once

// Bodies with the shape of added objects. A new one rests until it is pushed or touched.

#include "engine/runtime/physics/environments.h"

struct Clone;
struct SceneRecord;

struct BodyRules {
    float mulMass = 1, kMass = 10; // factors of the mass, which grows with the root of the volume
    float restitution = 0.5f;
    float friction = 0.3f;
    int cellsDegree = -1; // of the cells that speed up the tests of meshes, up to 4; 0: none; -1:
                          // by the number of faces
    bool lodForPhysics = false; // an object's lower detail gives the shape
};

// Scripts hold the numbers.
enum class ObjectBodyShape { Box = 0, CylinderX, CylinderY, CylinderZ, Sphere, Mesh, FullMesh };
enum class CloneBodyShape { Box = 0, Sphere, Mesh, FullMesh };

// Each takes the place of the former body of its owner, and does nothing without the environment.

// Its navigation marker gives the shape, if it has one. The shape is the state's scriptTag.
void AddPropFromAdded(SceneRecord& scene, ScenePhysics& physics, int environment, int object,
                      const BodyRules& rules);
// The clone shows an added object.
void AddPropFromClone(SceneRecord& scene, ScenePhysics& physics, int environment, Clone& clone,
                      int shape, const BodyRules& rules);
void AddPropFromImpostor(SceneRecord& scene, ScenePhysics& physics, int environment,
                         ImpostorBody& impostor, int source, int shape, const BodyRules& rules);

// For what collides with a clone: its size is in the vertices.
std::shared_ptr<Object3D> ScaledCopy(const Object3D& mesh, const Vec3& scale);

// The object whose mesh stands for the added object in collisions: its navigation marker, or what
// it shows, or that one's marker.
int CollisionSourceOf(const SceneRecord& scene, int object);
// Of an object that shows another one; -1: it shows itself and has no marker.
int StandInOf(const SceneRecord& scene, int object);
