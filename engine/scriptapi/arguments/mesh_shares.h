#pragma once

// Run shares between the functions on meshes and those that draw, test rays or make bodies.

#include <map>
#include <optional>
#include <set>

#include "engine/mesh/ray_tests.h"
#include "engine/scriptapi/arguments/scene_arguments.h"

// Each scene has its own: where a ray has last met each of its objects.
struct ObjectHits {
    std::map<ObjectId, RayHit> ofObject;
};

// Whoever tests a ray against an object of the current scene tells the result. A miss changes
// nothing.
inline void RememberHit(const ScriptCall& call, ObjectRef object,
                        const std::optional<RayHit>& hit) {
    if (hit) {
        SceneRecord& scene = CurrentScene(call);
        SceneRunShare<ObjectHits>(scene).ofObject[StateOf(scene, object).id] = *hit;
    }
}

// Without a face before the first one. The object may have fewer faces by now.
inline RayHit LastHitOn(const ScriptCall& call, ObjectRef object) {
    SceneRecord& scene = CurrentScene(call);
    const auto& hits = SceneRunShare<ObjectHits>(scene).ofObject;
    const auto found = hits.find(StateOf(scene, object).id);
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

// What getMappingInfos has found under a hit.
struct MappingInfos {
    Vec2 mappingInfoCoord;
    std::array<int, 4> mappingInfoColor = {}; // red, green, blue and alpha, up to 255
};

// Of the last square that was laid on a surface. The normal points into it.
struct QuadFrame {
    Vec3 rayHitPoint, quadNormal, quadTangent, quadCotangent;
};

// The buffer of an added object that a script writes into; null: none.
struct LockedBuffer {
    std::shared_ptr<VertexBuffer> lockedBuffer;
};

// For the bodies that are made next.
struct PropDefaults {
    float defaultPropResponse = 0.5f, defaultPropFriction = 0.3f;
};
