#include "engine/game/shared_objects.h"

#include <tuple>

#include "engine/game/run_shares.h"
#include "engine/scene/object_tables.h"

namespace {

struct Place {
    Vec3 position, rotation;
    bool byMatrix = false;
    Mat4 matrix; // counts only with byMatrix: else draws write it
};

struct Twins {
    ObjectRef object; // in both scenes
    ObjectId ownersId = 0, id = 0;
    Place place;
};

// A run share of the scene with the twins.
struct SharedObjects {
    SceneRecord* owner = nullptr;
    bool ownerMayEnd = false;
    std::weak_ptr<SceneRecord> ownerLife;
    std::vector<Twins> twins;
};

Place PlaceOfTwin(const Object3D& mesh) {
    return {{mesh.x, mesh.y, mesh.z},
            {mesh.rx, mesh.ry, mesh.rz},
            mesh.placedByMatrix,
            mesh.placementMatrix};
}

bool HasMoved(const Object3D& mesh, const Place& from) {
    const Place now = PlaceOfTwin(mesh);
    return now.position != from.position || now.rotation != from.rotation ||
           now.byMatrix != from.byMatrix || (now.byMatrix && now.matrix != from.matrix);
}

void PutAt(Object3D& mesh, const Place& place) {
    std::tie(mesh.x, mesh.y, mesh.z) =
        std::tie(place.position.x, place.position.y, place.position.z);
    std::tie(mesh.rx, mesh.ry, mesh.rz) =
        std::tie(place.rotation.x, place.rotation.y, place.rotation.z);
    mesh.placedByMatrix = place.byMatrix;
    mesh.placementMatrix = place.matrix;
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
    AddWorldObject(scene, CopyWholeObject(MeshOf(owner, {false, object})),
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
                AddAddedObject(scene, CopyWholeObject(MeshOf(*owner, object)));
            } else {
                AddWorldTwin(scene, *owner, object.index);
            }
            const SceneObjectState& from = StateOf(*owner, object);
            SceneObjectState& state = StateOf(scene, object);
            state.buffer = from.buffer;
            state.shadowBuffer = from.shadowBuffer;
            shared.twins.push_back({object, from.id, state.id, PlaceOfTwin(MeshOf(scene, object))});
        }
    }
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
        if (HasMoved(*own, twins.place)) {
            PutAt(*owners, twins.place = PlaceOfTwin(*own));
        } else if (HasMoved(*owners, twins.place)) {
            PutAt(*own, twins.place = PlaceOfTwin(*owners));
        }
    }
}
