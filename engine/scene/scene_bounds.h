#pragma once

// Boxes of objects, and the graph of rooms that touch each other. Both are as old as the last call:
// objects that moved since still have their old box.

#include <algorithm>
#include <span>

#include "engine/mesh/object3d.h"
#include "engine/scene/scene_record.h"

// Half the diagonal of the box of the object's vertices.
inline float BoxRadius(const Object3D& object) {
    return Vec3Length(object.boxMax - object.boxMin) / 2;
}

inline bool IsInsideBox(const Vec3& p, const std::array<float, 6>& box, float margin = 0) {
    return p.x > box[0] - margin && p.x < box[1] + margin && p.y > box[2] - margin &&
           p.y < box[3] + margin && p.z > box[4] - margin && p.z < box[5] + margin;
}

// The same, seen from above.
inline bool IsOverBox(const Vec3& p, const std::array<float, 6>& box, float margin = 0) {
    return p.x > box[0] - margin && p.x < box[1] + margin && p.z > box[4] - margin &&
           p.z < box[5] + margin;
}

// The point itself, if it is inside.
inline Vec3 NearestPointInBox(const Vec3& p, const std::array<float, 6>& box) {
    return {std::clamp(p.x, box[0], box[1]), std::clamp(p.y, box[2], box[3]),
            std::clamp(p.z, box[4], box[5])};
}

inline float DistanceToBox(const Vec3& p, const std::array<float, 6>& box) {
    return Vec3Length(NearestPointInBox(p, box) - p);
}

inline PositionBox CalculatedBoxOf(const Object3D& object) {
    const std::array<float, 6>& box = object.calcBox;
    return {{box[0], box[2], box[4]}, {box[1], box[3], box[5]}};
}

// Around a box of the object's own space that is turned as the object stands now.
PositionBox BoxInWorld(const Object3D& object, const Vec3& min, const Vec3& max);

// Boxes, radii and neighbours of the world objects. TransformObjectVertices comes first.
void ComputeObjectBounds(SceneRecord& scene);

// The same without neighbours, which stay as they are.
void ComputeWorldObjectBoxes(SceneRecord& scene);

// Calculated vertices, boxes and radii of these objects alone, and what follows from them: the
// neighbours of all world objects, and the boxes of all instances.
void UpdateWorldObjectBounds(SceneRecord& scene, std::span<const int> objects);
void UpdateAddedObjectBounds(SceneRecord& scene, std::span<const int> objects);

// The box of its calculated vertices as they are now.
void MeasureCalculatedBox(Object3D& object);

// Makes worldBoxes of the boxes as they are.
void IndexWorldObjectBoxes(SceneRecord& scene);

// Boxes and radii of the added objects from this one on, and of all instances, which have those of
// their source, moved to their place.
void ComputeAddedObjectBounds(SceneRecord& scene, int first = 0);

// Whether one can go from one object to the other. Two exterior ones need ground between them.
bool AreWorldObjectsJoined(const SceneRecord& scene, int a, int b);

// Calls use(object) for all world objects whose boxes meet the bounds, and maybe for others, in any
// order.
template <typename Use>
void ForEachWorldObjectNear(const SceneObjects& scene, const PositionBox& bounds, Use use) {
    if (scene.worldBoxes != nullptr) {
        ForEachFaceInBounds(*scene.worldBoxes, bounds, use);
        return;
    }
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        use(i);
    }
}
