#pragma once

// The physics worlds that a game makes in a scene, its environments, with all that they hold.
//
// A body belongs to the object, clone or impostor that it moves, and is shared with its
// environment: when its owner goes or gets another one, it leaves at the next step. An object's
// body is its `impostor`, and stands in `addedProps`, too.

#include <map>
#include <memory>
#include <vector>

#include "engine/animation/keyframe_track.h"
#include "engine/physics/physics_world.h"
#include "engine/scene/object_ref.h"

struct Clone;
struct Object3D;
struct SceneRecord;

constexpr int maximumEnvironments = 8192;

struct PhysicsEnvironment {
    std::vector<std::shared_ptr<Prop>> bodies;
    std::vector<std::shared_ptr<Object3D>> meshes; // of the world's static meshes, in their order
    bool hasOwnMesh = false;                       // the first one; it was made with the world

    ObjectId mover = 0; // world object whose keyframes its own mesh follows; 0: none
    float keyTime = 0;  // in that animation, in keys
    float stepAccumulator = 0;
    bool owesCallback = false; // for a step that was started on another thread

    PhysicsWorld world; // last: a running step ends before the rest goes
};

// The copy of an object that was put into an environment last.
struct EnvironmentCopy {
    std::shared_ptr<Object3D> mesh;
    int index = 0; // among the environment's static meshes
};

// A chain of links by a handle that may outlive it.
struct ChainHandle {
    std::weak_ptr<PhysicsEnvironment> environment;
    int id = 0;
};

// A body that moves no object: scripts draw it as they like.
struct ImpostorBody {
    Vec3 position, rotation; // where it was when its body left the world
    std::shared_ptr<Prop> body;
};

// A figure whose bones are carried by bodies.
struct Deformable {
    std::vector<ObjectId> parts; // an added object for each bone
    int firstPart = -1;          // where they stood last in their table
    ObjectId figure = 0;         // world object with the bones
    bool ofClone = false;
    std::vector<Mat4> turns; // and scales of the bones when the parts were made, in the world
    std::vector<ChainHandle> links;
};

// A run share of each scene.
struct ScenePhysics {
    std::map<int, std::shared_ptr<PhysicsEnvironment>> environments;
    std::map<ObjectId, EnvironmentCopy> copies;
    std::map<ObjectId, ChainHandle> objectLinks; // what the links text of an object adds to
    std::map<int, ImpostorBody> impostors;
    std::vector<Deformable> deformables;
    std::vector<ObjectId> formerDeformables; // figures that can't become deformable again
};

// Null: there is none with this number.
std::shared_ptr<PhysicsEnvironment> FindEnvironment(const ScenePhysics& physics, int number);

// In the place of the one with this number, which is from 0 to maximumEnvironments - 1.
PhysicsEnvironment& MakeEnvironment(ScenePhysics& physics, int number);

// What the matrix that places an object does before it turns and moves it: mostly a scale.
Mat4 ShapeOfPlacement(const Object3D& object);

// The environment keeps the mesh. Its index among the static meshes.
int AddEnvironmentMesh(PhysicsEnvironment& environment, std::shared_ptr<Object3D> mesh,
                       float restitution, float friction);

// For whoever changes copies, which several environments may hold.
void WaitPhysicsSteps(ScenePhysics& physics);

// ---- Bodies

// False: the environment is full, or has it already.
[[nodiscard]] bool AddBody(PhysicsEnvironment& environment, const std::shared_ptr<Prop>& body);
void RemoveBody(PhysicsEnvironment& environment, Prop& body);
// Those that nobody else holds any more leave.
void RemoveForsakenBodies(PhysicsEnvironment& environment);

// Holders are bodies that were taken out of their environment. Others hang on them, and go along
// when keyframes or scripts move their objects.
void AddHolder(PhysicsEnvironment& environment, const std::shared_ptr<Prop>& body);
// Before each step.
void MoveHolders(const SceneRecord& scene, const PhysicsEnvironment& environment);

// The added object stays where its body has brought it, and the body leaves its environment.
void ReleaseObjectBody(SceneRecord& scene, ScenePhysics& physics, int object);
// Ends the physics of a scene's objects, clones and figures, for when the environments go.
void ForgetBodies(SceneRecord& scene, const ScenePhysics& physics);
void ForgetBody(Clone& clone);

// Moves the objects where the last finished step has brought their bodies.
void PlaceObjectsByBodies(SceneRecord& scene, const ScenePhysics& physics, int number);

// Position and Euler degrees.
ObjectPlace PlaceOfMatrix(const Mat4& matrix);

// ---- Links

ChainHandle HandleOf(const std::shared_ptr<PhysicsEnvironment>& environment,
                     const LinkChain& chain);
// Null: the chain is gone.
LinkChain* FindChain(const ChainHandle& handle);
void RemoveChain(const ChainHandle& handle);
