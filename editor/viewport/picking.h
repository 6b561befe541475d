#pragma once

// Which object is under the pointer, and where the ray from the eye meets it: see RayUnderCursor.
//
// Rooms are seen from inside, all others from outside, and only faces that are turned to the eye
// are met. Objects with bones are met in their present pose. Of equally near faces the first one
// counts. Picking wakes the sleeping objects that it looks at, and changes nothing else of them.

#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "engine/mesh/ray_tests.h"
#include "engine/scene/object_ref.h"
#include "engine/scene/scene_picking.h"

struct SceneRecord;

struct PickHit {
    Vec3 hitPoint;
    Vec3 rayOrigin;
};

struct Picked {
    int object = -1; // its number; -1: nothing is there
    bool pickedTableAdded = false;
    int pickedFaceIndex = -1; // of the object; of an instance, that of its source; -1: it has none
    Vec3 grabPoint;           // where it is met
    Vec3 grabOffset;          // from the object's place to the point, for dragging
    Vec2 pickedMap;           // the face's map coordinates there
    // The same on faces that tools put something on: walls, and what isn't a wall of masses.
    std::optional<Vec3> pickedPoint;
    int pickedTexture = -1;
    int pickedTexture2 = -1;          // of objects with an environment map
    int pickedFaceTexture2 = -1;      // of any object
    std::vector<PickHit> pickHitList; // see the functions
};

// ---- The object that is edited, and others of its kind. pickHitList holds every face on the way.

Picked PickPointUnderCursor(SceneRecord& scene, const PickRay& ray);
// Faces with this texture are looked through.
Picked PickPointUnderCursorExceptTexture(SceneRecord& scene, const PickRay& ray, int texture);
// One that may be in no table: it gets this number. The side is 1 for faces that are turned to the
// eye and -1 for the others.
Picked PickGivenObjectUnderCursor(int number, Object3D& object, const PickRay& ray, float side);
// The same for one that stands for the edited object, and gets its number.
Picked PickObjectFaceUnderCursor(const SceneRecord& scene, Object3D& object, const PickRay& ray,
                                 float side);

Picked PickCurrentObjectHits(SceneRecord& scene, const PickRay& ray);
// Transparent pixels of textures are looked through.
Picked PickCurrentObjectOpaqueHits(SceneRecord& scene, const PickRay& ray);
// The object of this kind that has the number of the edited one.
Picked PickAddedObjectHits(SceneRecord& scene, const PickRay& ray);
Picked PickWorldObjectHits(SceneRecord& scene, const PickRay& ray);

// ---- All objects of the groups that are shown, also those that games don't show, such as markers.
// pickHitList holds a point of each one on the way.

// What the editor has switched off or on.
struct PickFilter {
    bool drawEmptyObjects = true; // world objects but for those below
    bool drawPlainObjects = true; // the exterior
    bool hideAddedInstances = false;
    bool multiSelectionMode = false; // only objects of the edited kind
    bool pasteMode = false;          // added objects can't be selected: something is being pasted
    std::function<bool(ObjectRef)> isLeftOut = {}; // asked about those near the ray; may be empty
};

// The balls that a surface is made around are shown in every group.
constexpr int addingBallStatus = 666, subtractingBallStatus = 667;
inline bool IsMetaball(const Object3D& mesh) {
    return mesh.status == addingBallStatus || mesh.status == subtractingBallStatus;
}

// For clicks on faces: the nearest object of the edited kind. pickHitList is that of its own faces.
Picked PickObjectUnderCursor(SceneRecord& scene, const PickRay& ray, const PickFilter& filter);

// For the resting pointer: the nearest face. Objects without faces don't count, nor those with so
// many that an outline around them would slow the view down.
Picked PickHoveredObject(SceneRecord& scene, const PickRay& ray, const PickFilter& filter);

// For a click. With switchTarget the kind of the object is edited from now on, and the journal says
// so. A world object without faces, such as a cloud of points, hides what stands before it.
Picked ToggleAddedUnderCursor(SceneRecord& scene, const PickRay& ray, const PickFilter& filter,
                              bool switchTarget, std::vector<std::string>& journal);

// For what is put onto objects. Any face gives a pickedPoint.
Picked PickObjectForPlacing(SceneRecord& scene, const PickRay& ray, const PickFilter& filter);
Picked PickWorldObjectForPlacing(SceneRecord& scene, const PickRay& ray, const PickFilter& filter);

// The number is that of the plant; pickedTableAdded is set.
Picked PickVegetalUnderCursor(const SceneRecord& scene, const PickRay& ray);

// ---- Without the pointer

// The object as it is drawn: calculated vertices and normals in the world, with its bones' pose.
struct DrawnCopy {
    std::unique_ptr<Object3D> mesh;
    float side = 1; // -1: its faces are seen from behind
};
DrawnCopy CopyAsDrawn(SceneRecord& scene, ObjectRef object);

// The distance from point - 100 * direction to the farthest face that is met on the way to point +
// 100 * direction, with the object scaled, turned and moved like this; 0: there is none.
float FarthestHitAlongLine(const Vec3& point, Object3D& object, const Vec3& translation,
                           const Vec3& direction, const Vec3& rotationDegrees, const Vec3& scale);

// By calculated positions, from the front for a side above 0, else from behind.
std::optional<RayHit> SegmentHitsFaceSided(const Object3D& object, float side, const Vec3& from,
                                           const Vec3& to, const ObjectFace& face);
