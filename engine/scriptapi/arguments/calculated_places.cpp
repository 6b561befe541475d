#include "engine/scriptapi/arguments/calculated_places.h"

#include <bit>
#include <unordered_map>

#include "engine/mesh/transforms.h"
#include "engine/scene/scene_bounds.h"
#include "engine/scene/secondary_scene.h"
#include "engine/scriptapi/arguments/mesh_shares.h"
#include "platform/basics/hash.h"
#include "platform/jobs/jobs.h"

namespace {

// A run share.
struct GameFrames {
    bool haveBegun = false; // until then all stands where the game's start has calculated it
};

// A run share of each scene.
struct CalculatedPlaces {
    bool areUsed = false;
    std::unordered_map<ObjectId, uint64_t> madeFrom;
    struct Loan {
        ObjectId instance = 0;
        Mat4 placement;
    };
    std::unordered_map<ObjectId, Loan> lent; // by sources, until the next frame
};

uint64_t OriginOfCalculated(const Object3D& object) {
    uint64_t hash = object.changed.Stamp();
    const auto add = [&](float value) { hash = HashNumbers(hash, std::bit_cast<uint32_t>(value)); };
    const Mat4 placement = StandingPlacement(object);
    std::ranges::for_each(placement.m, add);
    return hash;
}

// Springs and scripts bend calculated vertices themselves.
bool IsCalculatedByPlace(SceneRecord& scene, ObjectRef object) {
    return (object.added || scene.worldStates[object.index].springs == nullptr) &&
           !SceneRunShare<PosedMeshes>(scene).posedMeshes.contains(StateOf(scene, object).id);
}

void UpdateMoved(SceneRecord& scene) {
    CalculatedPlaces& places = SceneRunShare<CalculatedPlaces>(scene);
    places.lent.clear();
    std::vector<Object3D*> moved;
    bool hasWorldMoved = false;
    for (const bool added : {false, true}) {
        for (ObjectRef object = {added, 0}; ObjectExists(scene, object); object.index++) {
            Object3D& mesh = *(added ? scene.addedObjects : scene.worldObjects)[object.index];
            if (mesh.swapped || !IsCalculatedByPlace(scene, object)) {
                continue;
            }
            const uint64_t origin = OriginOfCalculated(mesh);
            if (std::exchange(places.madeFrom[StateOf(scene, object).id], origin) != origin) {
                moved.push_back(&mesh);
                hasWorldMoved |= !added;
            }
        }
    }
    ParallelFor(static_cast<int>(moved.size()), 1, [&](int i, int) {
        const Mat4 placement = StandingPlacement(*moved[i]);
        Mat4 rotation;
        TransformObjectByMatrices(*moved[i], placement, Mat4RotationPart(placement, rotation));
        MeasureCalculatedBox(*moved[i]);
    });
    const bool isSameWorld = scene.worldBoxes != nullptr;
    const uint32_t roomsVersion = scene.roomsVersion;
    if (hasWorldMoved) {
        IndexWorldObjectBoxes(scene);
    }
    if (!moved.empty()) {
        UpdateAddedObjectBounds(scene, {}); // instances have the boxes of their sources
    }
    if (isSameWorld) {
        scene.roomsVersion = roomsVersion; // what rests keeps its room; frames notice moved rooms
    }
}

} // namespace

void UseCalculatedPlaces(Session& session, SceneRecord& scene) {
    if (!std::exchange(SceneRunShare<CalculatedPlaces>(scene).areUsed, true) &&
        RunShare<GameFrames>(session).haveBegun) {
        UpdateMoved(scene);
    }
}

void NoteCalculated(SceneRecord& scene, ObjectRef object, const Mat4& placement) {
    CalculatedPlaces& places = SceneRunShare<CalculatedPlaces>(scene);
    const ObjectRef shown = ShownObject(scene, object);
    const ObjectId id = StateOf(scene, shown).id;
    places.madeFrom.erase(id);
    if (shown == object) {
        places.lent.erase(id);
    } else {
        places.lent[id] = {StateOf(scene, object).id, placement};
    }
}

Mat4 WayToCalculated(SceneRecord& scene, ObjectRef object) {
    const auto& lent = SceneRunShare<CalculatedPlaces>(scene).lent;
    const ObjectRef shown = ShownObject(scene, object);
    const auto found = lent.find(StateOf(scene, shown).id);
    const bool isLent = found != lent.end();
    if (isLent ? found->second.instance == StateOf(scene, object).id : shown == object) {
        return {};
    }
    const Mat4 calculated =
        isLent ? found->second.placement : StandingPlacement(ObjectOf(scene, shown));
    Mat4 toObject, way;
    Mat4Inverse(toObject, StandingPlacement(ObjectOf(scene, object)));
    return Mat4Multiply(way, toObject, calculated);
}

Mat4 WayFromCalculated(const ScriptCall& call, ObjectFinder find) {
    SceneRecord& scene = CurrentScene(call);
    const ObjectRef object = {find == FindAddedMesh, call.Int(0)};
    Mat4 way;
    if (ShownObject(scene, object) != object) {
        Mat4Inverse(way, WayToCalculated(scene, object));
    }
    return way;
}

Object3D* FindMeshToRead(const ScriptCall& call, ObjectFinder find, bool readsCalculated) {
    if (readsCalculated) {
        UseCalculatedPlaces(*call.session, CurrentScene(call));
    }
    return find(call, 0);
}

void UpdateCalculatedPlaces(Session& session) {
    RunShare<GameFrames>(session).haveBegun = true;
    const auto update = [](SceneRecord& scene) {
        if (SceneRunShare<CalculatedPlaces>(scene).areUsed) {
            UpdateMoved(scene);
        }
    };
    update(*session.scenes->mainScene);
    for (const auto& secondary : session.scenes->secondaryScenes) {
        if (secondary != nullptr && secondary->scene != nullptr) {
            update(*secondary->scene);
        }
    }
}
