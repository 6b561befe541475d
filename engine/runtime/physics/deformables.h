#pragma once

// Figures whose bones are carried by bodies: each bone gets a small sphere, an added object with a
// body, and links join those of a bone and its children. Each frame the bones follow their bodies,
// and the mesh follows the bones.

#include "engine/runtime/physics/object_bodies.h"

struct Clone;
struct SceneRecord;

constexpr int maximumDeformables = 1024;

struct DeformableRules {
    float springStiffness = -1;                        // not positive: the parts hang on joints
    bool fixedUp = false;                              // the highest parts stay in the air
    float normalFriction = 0.9f, fixedFriction = 0.1f; // the second while fixedUp
    bool collisions = false;                           // between parts of one figure
    int propShape = 0;                                 // see ObjectBodyShape
    bool realLinks = true;                             // false: joints bend little
    bool relax = false;                                // links keep places firmly, speeds loosely
    float size = 1;                                    // of the spheres
};

enum class DeformableRefusal { None, TableFull, Refused };

struct MadeDeformable {
    DeformableRefusal refusal = DeformableRefusal::None;
    int number = -1;
    int firstPart = -1, endPart = -1; // added objects that have no buffers yet
};

// Refused: the figure is deformable already, or was so before in this game.
MadeDeformable MakeDeformableFromWorldObject(SceneRecord& scene, ScenePhysics& physics,
                                             int environment, int figure,
                                             const DeformableRules& rules, const BodyRules& bodies);
// The bones are those of the figure. Refused: it has vertex keys, or the clone is deformable.
MadeDeformable MakeDeformableFromClone(SceneRecord& scene, ScenePhysics& physics, int environment,
                                       int figure, Clone& clone, const DeformableRules& rules,
                                       const BodyRules& bodies);

// The added object of a bone; -1: it is gone.
int PartOf(const SceneRecord& scene, const Deformable& deformable, int bone);

// With its parts. Later ones move down by one number, and the added objects behind the parts close
// the gap in their order. False: a part was gone already.
bool DeleteDeformable(SceneRecord& scene, ScenePhysics& physics, int number);

// The bones follow their bodies. A figure or clone that isn't deformable stays as it is.
void UpdateDeformableAdded(SceneRecord& scene, const ScenePhysics& physics, int figure);
void UpdateDeformables(SceneRecord& scene, const ScenePhysics& physics); // all figures, no clones
void SetCloneBoneMatrices(const SceneRecord& scene, const ScenePhysics& physics, Clone& clone);
