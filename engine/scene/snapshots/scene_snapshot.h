#pragma once

// Undo by comparison: nobody says what an edit will change, the scene is compared.
//
//     const SceneSnapshot before = TakeSnapshot(scene, last);
//     ... the edit ...
//     last = TakeSnapshot(scene, before);
//     const SceneChanges changes = CompareSnapshots(before, last);
//     MarkChangedMeshes(scene, changes);
//     if (DropOutdatedBakedCopies(scene, changes)) {
//         last = TakeSnapshot(scene, last);
//     }
//     if (ChangesProject(changes)) { ... keep `before` as a step ... }
//
//     RestoreSnapshot(scene, before, ChangedByStep(changes));
//     UpdateScene(scene);
//
// A snapshot holds what the project stores and what is selected: the bases named Kept... and what
// stands beside them as "kept, too". The shading method, glow and the state of a running game are
// not part of it. It shares with the last one all that is the same, large arrays piece by piece.

#include <memory>
#include <utility>
#include <vector>

#include "engine/scene/object_ref.h"

struct SceneRecord;
struct SnapshotContents;

// Constant, and cheap to copy. A fresh one is that of a fresh scene. It shares the buffers of
// plants: let it go on the device's thread, before the device.
struct SceneSnapshot {
    std::shared_ptr<const SnapshotContents> contents;
};

// What differs between two states of a scene. Objects are named if both states have them.
struct SceneChanges {
    bool tables = false;             // objects came or went, or have other numbers
    std::vector<ObjectId> meshes;    // vertices, faces, keys or other versions
    std::vector<ObjectId> objects;   // place, name, settings or baked copies
    std::vector<ObjectId> outdated;  // their baked copies still look as before
    std::vector<ObjectId> skeletons; // bones or poses
    std::vector<int> textures;       // slots of textures or bump maps
    bool lights = false;             // lamps, daylight or the settings of baking
    bool lightmaps = false;
    bool plants = false;
    bool links = false;
    bool keyframes = false;
    bool settings = false; // KeptProject and KeptDrawing
    bool packedFiles = false;
    bool scripts = false;
    bool thumbnail = false;

    // These are no changes of the project.
    bool selection = false; // SceneSelection, the current key, selected objects, vertices or faces
    bool camera = false;    // orbitAngles
};

// More than selection and camera differs.
bool ChangesProject(const SceneChanges& changes);

// Reads all of the scene, on all processors. `last` only saves memory: any snapshot will do.
SceneSnapshot TakeSnapshot(const SceneRecord& scene, const SceneSnapshot& last);

// Quick where one was taken with the other as its last.
SceneChanges CompareSnapshots(const SceneSnapshot& before, const SceneSnapshot& after);

// Sets `changed` of these meshes, in case the edit forgot it.
void MarkChangedMeshes(SceneRecord& scene, const SceneChanges& changes);
// These objects are shown as they are until their light is baked again. False: there are none.
bool DropOutdatedBakedCopies(SceneRecord& scene, const SceneChanges& changes);

// False: the texture's slot was free.
bool HoldsTexture(const SceneSnapshot& snapshot, int slot);

// What the snapshot alone keeps in memory while the other one stays.
size_t OwnBytes(const SceneSnapshot& snapshot, const SceneSnapshot& other);

// What users also change outside of steps. False: it stays as it is.
struct RestoreOptions {
    bool camera = true;
    bool scripts = true;
    bool thumbnail = true;
    bool files = true; // packed ones, and the parameters of scripts: games write both
    // For drags, which go back in each frame: only meshes whose `changed` was set since the
    // snapshot was taken are compared with it.
    bool readsMarkedMeshesOnly = false;
    // The scene as the step left it: scripts and files that were changed since then stay as they
    // are. Fresh: nobody knows, and all come back.
    SceneSnapshot left = {};
};
// These come back only if the step changed them.
inline RestoreOptions ChangedByStep(const SceneChanges& step, SceneSnapshot left = {}) {
    return {.camera = step.camera,
            .scripts = step.scripts,
            .thumbnail = step.thumbnail,
            .files = step.packedFiles || step.settings,
            .left = std::move(left)};
}

// Makes the scene as it was, and returns what that changed. Objects that it still has stay where
// they are in memory, and keep their buffers unless their meshes differ. The device gets textures
// and lightmaps at once; UpdateScene does the rest. No game may run.
SceneChanges RestoreSnapshot(SceneRecord& scene, const SceneSnapshot& snapshot,
                             const RestoreOptions& options = {});
// A scene of its own that no device shows, for work on other threads: the snapshot has to outlive
// it. What snapshots don't hold is that of a fresh scene.
std::unique_ptr<SceneRecord> SceneOfSnapshot(const SceneSnapshot& snapshot);
