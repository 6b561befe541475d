#pragma once

// Shares between the functions on meshes and those that draw, test rays or make bodies.

#include <map>
#include <optional>
#include <set>

#include "engine/game/thread_shares.h"
#include "engine/mesh/ray_tests.h"
#include "engine/scene/scene_objects.h"
#include "engine/scene/scene_record.h"
#include "engine/scriptapi/arguments/scene_arguments.h"

// A thread share: where a ray has last met each object.
struct ObjectHits {
    std::map<ObjectId, RayHit> ofObject;
};

// Whoever tests a ray against an object of the current scene tells the result. A miss changes
// nothing.
inline void RememberHit(const ScriptCall& call, ObjectRef object,
                        const std::optional<RayHit>& hit) {
    if (hit) {
        ThreadShare<ObjectHits>(call).ofObject[StateOf(CurrentScene(call), object).id] = *hit;
    }
}

// Without a face before the first one. The object may have fewer faces by now.
inline RayHit LastHitOn(const ScriptCall& call, ObjectRef object) {
    const auto& hits = ThreadShare<ObjectHits>(call).ofObject;
    const auto found = hits.find(StateOf(CurrentScene(call), object).id);
    return found != hits.end() ? found->second : RayHit();
}

// Each scene has its own: the objects whose calculated vertices a script has bent or put elsewhere.
// Rays and collisions meet those; of all others they meet the mesh as it is and where it stands.
struct PosedMeshes {
    std::set<ObjectId> posedMeshes;
};

// Each scene has its own: the shapes that its world objects had when a script first selected them,
// or when calculateAll last showed them.
struct ShapeMark {
    uint64_t hash = 0;  // of all that baked light depends on
    uint64_t stamp = 0; // of its ChangeFlag: as long as that stays, so does the hash
};
struct SelectedShapes {
    std::map<ObjectId, ShapeMark> marks;
};
ShapeMark MarkOfShape(const Object3D& object);

// A thread share: what getMappingInfos has found under a hit.
struct MappingInfos {
    Vec2 mappingInfoCoord;
    std::array<int, 4> mappingInfoColor = {}; // red, green, blue and alpha, up to 255
};

// A thread share: of the last square that was laid on a surface. The normal points into it.
struct QuadFrame {
    Vec3 rayHitPoint, quadNormal, quadTangent, quadCotangent;
};

// A thread share: the buffer of an added object that a script writes into; null: none.
struct LockedBuffer {
    std::shared_ptr<VertexBuffer> lockedBuffer;
};

// A thread share: for the bodies that are made next.
struct PropDefaults {
    float defaultPropResponse = 0.5f, defaultPropFriction = 0.3f;
};
