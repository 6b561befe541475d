#pragma once

// What a snapshot holds of the objects of a scene. The operators == tell whether two records share
// all of their parts.

#include <array>
#include <memory>
#include <string>
#include <vector>

#include "engine/mesh/object3d.h"
#include "engine/scene/scene_objects.h"
#include "engine/scene/snapshots/array_pieces.h"
#include "engine/scene/snapshots/scene_snapshot.h"

struct SceneRecord;

struct VertexKeySnapshot {
    std::string name;
    ArrayPieces<KeyVertex> vertices;
    bool operator==(const VertexKeySnapshot&) const = default;
};

struct MeshSnapshot {
    std::shared_ptr<const KeptObject> settings;
    ArrayPieces<KeptVertex> vertices;
    ArrayPieces<KeptFace> faces;
    std::vector<VertexKeySnapshot> keys;
    std::array<std::shared_ptr<const MeshSnapshot>, objectVersions.size()> versions;
    bool operator==(const MeshSnapshot&) const = default;
};

struct SkeletonSnapshot {
    std::shared_ptr<const KeptSkeleton> bones;
    std::vector<ArrayPieces<BonePose>> keys;
    bool operator==(const SkeletonSnapshot&) const = default;
};

// Of either kind: what belongs to the other one is fresh.
struct ObjectSnapshot {
    KeptObjectState state;
    KeptWorldState worldState;
    KeptAddedState addedState;
    uint8_t animated = 1;
    std::shared_ptr<const MeshSnapshot> mesh, precalculated, precalculatedBump;
    std::shared_ptr<const SkeletonSnapshot> skeleton, boneList;
    bool operator==(const ObjectSnapshot&) const = default;
};

struct TablesSnapshot {
    std::vector<std::shared_ptr<const ObjectSnapshot>> objects; // the world objects come first
    std::vector<uint64_t> stamps;                               // of their meshes then
    int worldCount = 0;
};

// Marked: those whose `changed` was set since the last snapshot, which has the others. Only to go
// back to that one: what has changed in them isn't copied.
enum class MeshesToRead { All, Marked };

TablesSnapshot TakeTables(const SceneObjects& scene, const TablesSnapshot& last,
                          MeshesToRead meshes);
// Adds to the changes.
void CompareTables(const TablesSnapshot& before, const TablesSnapshot& after,
                   SceneChanges& changes);
// Of the meshes that the snapshot alone holds.
size_t OwnBytes(const TablesSnapshot& snapshot, const TablesSnapshot& other);
// `present` is the scene as it is. Links, tracks and the selection follow the objects to their
// numbers.
void RestoreTables(SceneRecord& scene, const TablesSnapshot& wanted, const TablesSnapshot& present);
