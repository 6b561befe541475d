#pragma once

// Which object is at a point, and which rooms can be reached from one. Answers are numbers of
// objects, or -1, by the boxes of the last ComputeObjectBounds.

#include <span>
#include <vector>

#include "engine/scene/light_selection.h"

struct Object3D;
struct SceneObjects;
struct SceneRecord;

// Whether the object is a part of the world that stays as it is: one with faces, and neither bones
// nor keys. The object must exist.
bool IsStillWorldObject(const SceneObjects& scene, int object);

// The object that the point is in or above; the nearest one where there is none.
int FindWorldObjectAtPoint(const SceneRecord& scene, const Vec3& point);

// The room, or the exterior, that things at the point belong to. Figures and keyed objects are no
// rooms.
int FindWorldObjectInsider(const SceneRecord& scene, const Vec3& point);

// FirstLightSlots of a world object, which must exist.
ObjectLights StoredLightsOfRoom(const SceneRecord& scene, int room);

// While one lives, the two above give the same answers sooner, from a map of the rooms. Meanwhile
// no world object may come, go or change. It begins by comparing the map with all world objects,
// and calls ForgetRooms if a room differs: so nobody has to tell it about edits.
class ManyRoomLookups {
public:
    explicit ManyRoomLookups(SceneRecord& scene);

private:
    ScopedValue<bool> isMapInUse;
};

// Frames look only once for the room and the shade of what rests. Call this when the faces of the
// world, the boxes of objects, the shadow volumes or the plants changed.
void ForgetRooms(SceneRecord& scene);

// Else the point is out of doors, whatever stands nearest to it.
bool IsInRoom(const SceneRecord& scene, const Vec3& point);
// Whether the object stands there. So do massive ones, such as new balls.
bool IsOutOfDoors(const SceneRecord& scene, const Object3D& object);

// The room that a lamp belongs to: the one around it, or the exterior if rooms open into it, or the
// nearest object. Behind the latter come those that don't lose the lamp to it: the ground below,
// and what is nearest without figures.
std::vector<int> FindRoomsOfLight(const SceneRecord& scene, const Vec3& place);

// Sets the connectedMark of all world objects that are at most maxDepth steps away from the start,
// and of what stands in them. Steps between two small rooms are free. Marks that are set already
// stay and end the way, so clear them before the first start.
void ClearConnectedMarks(SceneRecord& scene);
void MarkConnectedWorldObjects(SceneRecord& scene, int start, int maxDepth);

// For light: a mark for each world object that is linked to a start by at most maxDepth steps from
// neighbour to neighbour. Exterior objects that stand in each other count as one.
std::vector<bool> FindLinkedWorldObjects(const SceneRecord& scene, std::span<const int> starts,
                                         int maxDepth);
