#pragma once

// What objects have beside their shape doesn't always find a place in those that an operation makes
// of them. The user has to hear of it:
//
//     const Belongings before = CountBelongings(scene);
//     ... replace objects by others ...
//     return TellLosses(scene, before, Done("MERGE"));

#include <cstdint>
#include <span>

#include "engine/edit/core/outcome.h"
#include "engine/scene/object_ref.h"

struct SceneRecord;
struct Skeleton;

struct Belongings {
    int keyframes = 0; // objects that the keyframes move or change
    int links = 0;
    int bones = 0;          // objects that have some
    int poses = 0;          // stored ones
    int lamps = 0;          // that objects carry
    int bodyLinks = 0;      // of bodies, to the world or to each other
    int texts = 0;          // that say something else
    int reflections = 0;    // objects that are glass or show an environment map
    int64_t points = 0;     // in clouds that are seen
    int64_t vertexKeys = 0; // vertices in all of them, which merged objects have together
};

int CountPoses(const Skeleton* skeleton); // stored ones; without a skeleton: none

bool HasReflection(const SceneRecord& scene, ObjectRef object);

// Of all objects in the scene.
Belongings CountBelongings(const SceneRecord& scene);

// Adds to a Done outcome what has become less: "MERGE" becomes "MERGE. Gone: keyframes, links."
// `meant` is what the operation takes away on purpose; what it adds counts negative.
Outcome TellLosses(const SceneRecord& scene, const Belongings& before, Outcome outcome,
                   const Belongings& meant = {});

// The same for what the caller knows to be gone.
void AddLosses(Outcome& outcome, std::string_view losses);

// Copies stand still: adds to the tip that these objects have keyframes, which stay theirs.
Outcome TellKeyframesStay(const SceneRecord& scene, std::span<const ObjectRef> copied,
                          Outcome outcome);

// Banks and the replicate hold a shape and its text: adds to the tip what else the stored object
// had.
struct StoredWithout {
    bool bones = false, glass = false;
    bool links = false; // of its body, to other objects
};
Outcome TellStoredWithout(Outcome outcome, const StoredWithout& lacking);

// Deletes what the operation has left without faces, and tells what goes with it.
Outcome DeleteEmptied(SceneRecord& scene, std::span<const ObjectRef> objects, Outcome outcome);

// Many operations give objects another mesh, which has no vertex keys. Whoever runs them asks for
// the objects that have some, and tells if one of these has stayed without.
std::vector<ObjectId> FindKeyedObjects(const SceneRecord& scene); // in rising order
void TellLostKeys(const SceneRecord& scene, const std::vector<ObjectId>& keyed, Outcome& outcome);
