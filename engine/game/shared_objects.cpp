#include "engine/game/shared_objects.h"

#include <tuple>

#include "engine/animation/animated_scene.h"
#include "engine/game/run_shares.h"
#include "engine/mesh/object3d.h"
#include "engine/scene/morphs.h"
#include "engine/scene/object_tables.h"
#include "engine/scene/secondary_scene.h"
#include "engine/scene/updating/still_buffers.h"

namespace {

// The shape of one of the two, when they were last alike.
struct SharedMesh {
    uint64_t stamp = 0;
    std::shared_ptr<VertexBuffer> buffer;
};

using Morph = std::tuple<int, int, float>; // from one key to another

struct Twins {
    ObjectRef object; // in both scenes
    ObjectId ownersId = 0, id = 0;
    KeptObject settings; // when they were last alike
    SharedMesh ownersMesh, mesh;
    Morph morph;                  // the same
    bool areBuffersNoted = false; // not before the scene is finished, which may make some anew
    std::unique_ptr<Skeleton> skeleton; // the same
};

// A run share of the scene with the twins.
struct SharedObjects {
    SceneRecord* owner = nullptr;
    bool ownerMayEnd = false;
    std::weak_ptr<SceneRecord> ownerLife;
    std::vector<Twins> twins;
};

// ---- Names, places and what else is set. Each scene has its own rooms and lamps for the object.

template <class Object>
auto SharedSettings(Object& object) {
    return std::tie(object.name, object.objectText, object.x, object.y, object.z, object.rx,
                    object.ry, object.rz, object.placedByMatrix, object.status, object.status2,
                    object.status3, object.sceneId, object.envMapped, object.shadowed,
                    object.skipAnimation);
}

bool HaveSameSettings(const KeptObject& a, const KeptObject& b) {
    // Draws write the matrix of objects that stand by their position.
    return SharedSettings(a) == SharedSettings(b) &&
           (!a.placedByMatrix || a.placementMatrix == b.placementMatrix);
}

void TakeSettings(KeptObject& object, const KeptObject& from) {
    SharedSettings(object) = SharedSettings(from);
    object.placementMatrix = from.placementMatrix;
    object.placementRotation = from.placementRotation;
}

void MatchSettings(Twins& twins, Object3D& own, Object3D& owners) {
    if (!HaveSameSettings(own, twins.settings)) {
        TakeSettings(owners, own);
        TakeSettings(twins.settings, own);
    } else if (!HaveSameSettings(owners, twins.settings)) {
        TakeSettings(own, owners);
        TakeSettings(twins.settings, owners);
    }
}

// ---- Meshes, and what they are drawn from

void TakeMesh(Object3D& mesh, const Object3D& from) {
    mesh.vertices = from.vertices;
    mesh.faces = from.faces;
    mesh.keys = from.keys;
    mesh.lod = from.lod != nullptr ? CopyWholeObject(*from.lod) : nullptr;
    if (from.impostorIndex < 0) { // an instance that got a shape of its own
        mesh.impostorIndex = -1;
    }
    mesh.radius = from.radius;
    mesh.hasNeighbours = false;
    mesh.sortWindow = -1;
    mesh.edgeList.clear();
    mesh.rayCache = nullptr;
    mesh.changed = true;
}

void TakeBuffers(SceneObjectState& state, const SceneObjectState& from) {
    state.buffer = from.buffer;
    state.shadowBuffer = from.shadowBuffer;
}

struct Side {
    Object3D& mesh;
    SceneObjectState& state;
    SharedMesh& last;
};

bool HasNewShape(const Side& side) {
    return side.mesh.changed.Stamp() != side.last.stamp;
}

void MatchMeshes(Side own, Side owners, bool& areBuffersNoted) {
    if (own.mesh.swapped || owners.mesh.swapped) {
        return;
    }
    if (!std::exchange(areBuffersNoted, true)) {
        own.last.buffer = own.state.buffer;
        owners.last.buffer = owners.state.buffer;
    }
    const bool isOwnNew = HasNewShape(own), isOwnBufferNew = own.state.buffer != own.last.buffer;
    if (isOwnNew || HasNewShape(owners)) {
        isOwnNew ? TakeMesh(owners.mesh, own.mesh) : TakeMesh(own.mesh, owners.mesh);
    }
    if (isOwnBufferNew || owners.state.buffer != owners.last.buffer) {
        isOwnBufferNew ? TakeBuffers(owners.state, own.state)
                       : TakeBuffers(own.state, owners.state);
    }
    for (const Side& side : {own, owners}) {
        side.last = {side.mesh.changed.Stamp(), side.state.buffer};
    }
}

// ---- Between their keys

Morph MorphOf(const SceneRecord& scene, ObjectRef object) {
    const SceneObjectState& state = StateOf(scene, object);
    return {state.morphKey1, state.morphKey2, state.morphBlend};
}

// What the scene sets wins over the owner's keyframes, as if the owner had set it.
void MatchMorphs(Twins& twins, SceneRecord& scene, SceneRecord& owner) {
    const Morph own = MorphOf(scene, twins.object), owners = MorphOf(owner, twins.object);
    const int object = twins.object.index;
    if (own != twins.morph) {
        const auto& [key1, key2, t] = twins.morph = own;
        SetAddedMorph(owner, object, key1, key2, t);
    } else if (owners != twins.morph) {
        const auto& [key1, key2, t] = twins.morph = owners;
        ShowAddedMorph(scene, {object, key1, key2, t});
    }
}

// ---- Bones

bool AreSameSkeletons(const Skeleton* a, const Skeleton* b) {
    if (a == nullptr || b == nullptr) {
        return a == b;
    }
    return static_cast<const KeptSkeleton&>(*a) == *b && a->keys == b->keys;
}

void TakeSkeleton(SceneRecord& scene, int object, const Skeleton* from) {
    Skeleton* skeleton = scene.worldSkeletons[object].get();
    if (skeleton != nullptr && from != nullptr) {
        *skeleton = *from;
    } else if (skeleton != from) {
        ReplaceWorldSkeleton(scene, object,
                             from != nullptr ? std::make_unique<Skeleton>(*from) : nullptr);
    }
}

void MatchSkeletons(Twins& twins, SceneRecord& scene, SceneRecord& owner) {
    const int object = twins.object.index;
    for (const auto& [from, to] : {std::pair(&scene, &owner), std::pair(&owner, &scene)}) {
        const Skeleton* skeleton = from->worldSkeletons[object].get();
        if (!AreSameSkeletons(skeleton, twins.skeleton.get())) {
            TakeSkeleton(*to, object, skeleton);
            if (skeleton != nullptr && twins.skeleton != nullptr) {
                *twins.skeleton = *skeleton; // mostly only the pose is new
            } else {
                twins.skeleton =
                    skeleton != nullptr ? std::make_unique<Skeleton>(*skeleton) : nullptr;
            }
            return;
        }
    }
}

// Null: it is gone, or has another number now. A sleeping one stays asleep.
Object3D* FindTwin(SceneRecord& scene, ObjectRef object, ObjectId id) {
    if (!ObjectExists(scene, object) || StateOf(scene, object).id != id) {
        return nullptr;
    }
    return (object.added ? scene.addedObjects : scene.worldObjects)[object.index].get();
}

void AddWorldTwin(SceneRecord& scene, SceneRecord& owner, int object) {
    const Skeleton* skeleton = owner.worldSkeletons[object].get();
    AddWorldObject(scene, CopyWholeObject(ObjectOf(owner, {false, object})),
                   skeleton != nullptr ? std::make_unique<Skeleton>(*skeleton) : nullptr);
    const WorldObjectState& from = owner.worldStates[object];
    WorldObjectState& state = scene.worldStates[object];
    static_cast<KeptWorldState&>(state) = from;
    state.keyBuffers = from.keyBuffers;
    state.plainBuffer = from.plainBuffer;
    state.furtherBuffer = from.furtherBuffer;
    if (from.precalculated != nullptr) {
        state.precalculated = CopyWholeObject(*from.precalculated);
    }
}

} // namespace

void ShareSceneObjects(SceneRecord& scene, const std::shared_ptr<SceneRecord>& owner) {
    SharedObjects& shared = SceneRunShare<SharedObjects>(scene);
    shared = {owner.get(), owner.use_count() > 0, owner};
    scene.superRender = owner->superRender;
    for (const bool added : {false, true}) {
        for (ObjectRef object = {added, 0}; ObjectExists(*owner, object); object.index++) {
            if (added) {
                AddAddedObject(scene, CopyWholeObject(ObjectOf(*owner, object)));
            } else {
                AddWorldTwin(scene, *owner, object.index);
            }
            const SceneObjectState& from = StateOf(*owner, object);
            SceneObjectState& state = StateOf(scene, object);
            state.buffer = from.buffer;
            state.shadowBuffer = from.shadowBuffer;
            const Object3D& mesh = ObjectOf(scene, object);
            const Skeleton* skeleton =
                object.added ? nullptr : scene.worldSkeletons[object.index].get();
            shared.twins.push_back(
                {.object = object,
                 .ownersId = from.id,
                 .id = state.id,
                 .settings = mesh,
                 .ownersMesh = {.stamp = ObjectOf(*owner, object).changed.Stamp()},
                 .mesh = {.stamp = mesh.changed.Stamp()},
                 .morph = MorphOf(scene, object),
                 .skeleton =
                     skeleton != nullptr ? std::make_unique<Skeleton>(*skeleton) : nullptr});
        }
    }
    AcceptStillBuffers(scene);
}

void MatchSharedObjects(SceneRecord& scene) {
    SharedObjects& shared = SceneRunShare<SharedObjects>(scene);
    if (shared.ownerMayEnd && shared.ownerLife.expired()) {
        return;
    }
    for (Twins& twins : shared.twins) {
        Object3D* own = FindTwin(scene, twins.object, twins.id);
        Object3D* owners = FindTwin(*shared.owner, twins.object, twins.ownersId);
        if (own == nullptr || owners == nullptr) {
            continue;
        }
        MatchSettings(twins, *own, *owners);
        MatchMeshes({*own, StateOf(scene, twins.object), twins.mesh},
                    {*owners, StateOf(*shared.owner, twins.object), twins.ownersMesh},
                    twins.areBuffersNoted);
        if (twins.object.added) {
            MatchMorphs(twins, scene, *shared.owner);
        } else {
            MatchSkeletons(twins, scene, *shared.owner);
        }
    }
}

void MatchAllSharedObjects(const Scenes& scenes) {
    for (const auto& secondary : scenes.secondaryScenes) {
        if (secondary != nullptr && secondary->sharedObjects && secondary->scene != nullptr) {
            MatchSharedObjects(*secondary->scene);
        }
    }
}
