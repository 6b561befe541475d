#include "engine/scene/room_lookups.h"

#include <algorithm>
#include <cstring>
#include <limits>
#include <utility>

#include "engine/geometry/footprint_grid.h"
#include "engine/mesh/item_groups.h"
#include "engine/mesh/ray_tests.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/box_sides.h"
#include "engine/scene/object_prefetch.h"
#include "engine/scene/scene_bounds.h"
#include "platform/basics/convert.h"

// What lookups of rooms ask of a world object.
struct PlaceInWorld {
    enum Kind : uint8_t { Neither, Room, Exterior };
    Kind kind = Neither;
    Vec3 position; // this and the box stay 0 for what is neither: figures move all the time
    PositionBox box;
};

struct RoomMap {
    bool isInUse = false; // else the objects may have changed since
    std::vector<PlaceInWorld> places;
    std::vector<ObjectLights> lights; // stored ones, of each object
    FootprintGrid rooms, grounds;     // grounds: the exterior, with farExteriorMargin
    BoxTree crowdedRooms;             // all rooms again, if their grid has crowds: as in towers
};

namespace {

constexpr float anyHeight = std::numeric_limits<float>::max();
constexpr float groundDepth = 4; // exterior reaches this far above its highest point
constexpr float exteriorMargin = 2.5f;
constexpr float farExteriorMargin = 6;
constexpr float noHitDistance = 10000;
constexpr float farthestHit = 1000;
constexpr float footprintMargin = 0.3f;
constexpr float smallRoomArea = 18;

PositionBox Around(const Vec3& p, float margin, float height) {
    return {{p.x - margin, p.y - height, p.z - margin}, {p.x + margin, p.y + height, p.z + margin}};
}

// The lowest number for which the test holds, or -1.
template <typename Test>
int FindFirst(const SceneRecord& scene, const PositionBox& bounds, Test test) {
    int first = -1;
    ForEachWorldObjectNear(scene, bounds, [&](int object) {
        if ((first < 0 || object < first) && test(*scene.worldObjects[object])) {
            first = object;
        }
    });
    return first;
}

// The object with the lowest value; of equal ones the first.
struct LowestValue {
    int object = -1;
    float value = std::numeric_limits<float>::max();

    void Offer(int candidate, float itsValue) {
        if (itsValue < value || (itsValue == value && candidate < object)) {
            object = candidate;
            value = itsValue;
        }
    }
};

float HitDistance(const Object3D& object, const Vec3& from, const Vec3& to) {
    if (object.swapped) {
        return noHitDistance;
    }
    const std::optional<RayHit> hit = RayHitsObject(object, from, to, from);
    return hit ? Vec3Length(hit->point - from) : noHitDistance;
}

// Whether the surface of the exterior stands between the point and the room's. Rays towards the
// nearer of the two tell; where one passes by, others are tried.
bool IsExteriorFirst(const Object3D& room, const Object3D& exterior, const Vec3& point) {
    const bool roomIsNearer = Vec3LengthSquared(StandingPosition(room) - point) <
                              Vec3LengthSquared(StandingPosition(exterior) - point);
    const Object3D& nearer = roomIsNearer ? room : exterior;
    const std::array<float, 6>& box = nearer.calcBox;
    const Vec3 middle = StandingPosition(nearer);
    const auto towards = [](float side, float from) { return 0.85f * side + 0.15f * from; };
    const float left = towards(box[0], middle.x), right = towards(box[1], middle.x);
    const float front = towards(box[4], middle.z), back = towards(box[5], middle.z);
    const float y = middle.y;
    // Mostly the ground lies below all rays.
    const PositionBox ground = CalculatedBoxOf(exterior);
    const float slack =
        0.01f + 1e-5f * (Vec3Length(ground.min) + Vec3Length(ground.max)); // rounding
    if (std::max(point.y, y) < ground.min.y - slack) {
        return false;
    }
    const Vec3 targets[] = {middle,
                            {left, y, front},
                            {right, y, front},
                            {left, y, back},
                            {right, y, back},
                            {left, y, middle.z},
                            {right, y, middle.z},
                            {middle.x, y, front},
                            {middle.x, y, back}};
    for (const Vec3& target : targets) {
        const float toRoom = HitDistance(room, point, target);
        const float toExterior =
            toRoom <= farthestHit ? HitDistance(exterior, point, target) : noHitDistance;
        const bool bothHit = toRoom <= farthestHit && toExterior <= farthestHit;
        if (bothHit && toRoom > toExterior) {
            return true;
        }
        if (bothHit && &target == targets) {
            return false; // the first ray decides either way
        }
    }
    return false;
}

float FootprintArea(const Object3D& object) {
    const std::array<float, 6>& box = object.calcBox;
    return (box[1] - box[0]) * (box[5] - box[4]);
}

// Sleeping objects are rooms and ground as before: their boxes stay.
bool HasFaces(const Object3D& object) {
    return !object.faces.empty() || object.swapped;
}

PlaceInWorld PlaceInWorldOf(const SceneRecord& scene, int i) {
    const Object3D& object = *scene.worldObjects[i];
    if (!HasFaces(object) || !object.keys.empty() || scene.worldSkeletons[i] != nullptr) {
        return {};
    }
    return {object.status == exteriorStatus ? PlaceInWorld::Exterior : PlaceInWorld::Room,
            StandingPosition(object), CalculatedBoxOf(object)};
}

// By their bits, so that what is no number stays the same, too.
template <typename Numbers>
bool AreSame(const Numbers& a, const Numbers& b) {
    return std::memcmp(&a, &b, sizeof(Numbers)) == 0;
}

// A room counts from a little below its highest point to a little below its floor.
PositionBox SpaceOfRoom(const PositionBox& box) {
    const Vec3 shift = {0, 0.05f * (box.max.y - box.min.y), 0};
    return {box.min + shift, box.max + shift};
}

void IndexPlaces(RoomMap& map) {
    constexpr PositionBox leftOut = {{1, 1, 1}, {}};
    std::vector<PositionBox> rooms, grounds;
    for (const auto& [kind, position, box] : map.places) {
        rooms.push_back(kind == PlaceInWorld::Room ? SpaceOfRoom(box) : leftOut);
        grounds.push_back(kind == PlaceInWorld::Exterior ? WidenedBox(box, farExteriorMargin)
                                                         : leftOut);
    }
    map.rooms = BuildFootprintGrid(rooms);
    map.grounds = BuildFootprintGrid(grounds);
    map.crowdedRooms = map.rooms.hasCrowds ? BuildBoxTree(rooms) : BoxTree();
}

RoomMap& UpdateRoomMap(SceneRecord& scene) {
    if (scene.roomMap == nullptr) {
        scene.roomMap = std::make_shared<RoomMap>();
    }
    if (scene.worldBoxes == nullptr) { // objects came or went
        IndexWorldObjectBoxes(scene);
    }
    RoomMap& map = *scene.roomMap;
    bool hasOtherBoxes = map.places.size() != scene.worldObjects.size();
    bool hasMoved = false;
    map.places.resize(scene.worldObjects.size());
    map.lights.resize(scene.worldObjects.size());
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        FetchAhead<&Object3D::faces, &Object3D::keys, &Object3D::x, &Object3D::calcBox,
                   &Object3D::lightSlots, &Object3D::status>(scene.worldObjects, i);
        const PlaceInWorld now = PlaceInWorldOf(scene, i);
        PlaceInWorld& known = map.places[i];
        hasOtherBoxes |= now.kind != known.kind || !AreSame(now.box, known.box);
        hasMoved |= !AreSame(now.position, known.position);
        known = now;
        map.lights[i] = FirstLightSlots(*scene.worldObjects[i]);
    }
    if (hasOtherBoxes) {
        IndexPlaces(map);
    }
    if (hasOtherBoxes || hasMoved) {
        ForgetRooms(scene);
    }
    return map;
}

// Null: the objects themselves are looked at.
const RoomMap* MapInUse(const SceneRecord& scene) {
    return scene.roomMap != nullptr && scene.roomMap->isInUse ? scene.roomMap.get() : nullptr;
}

// The best of the objects that were offered as the room of a point, in any order.
struct RoomSearch {
    Vec3 point;
    LowestValue interior, exterior;
    int farExterior = maximumSceneObjects; // the first one; this number: none

    int AxesWithin(const PositionBox& box, float margin) const {
        return AxesInside(LanesOf(point), LanesOf(box.min) - margin, LanesOf(box.max) + margin);
    }
    bool IsOver(const PositionBox& box, float margin) const {
        return (AxesWithin(box, margin) | axisY) == allAxes;
    }

    void OfferRoom(int object, const PlaceInWorld& place) {
        if (AxesWithin(SpaceOfRoom(place.box), 0) == allAxes) {
            interior.Offer(object, -place.box.max.y);
        }
    }

    void OfferExterior(int object, const PlaceInWorld& place) {
        if (AxesWithin(place.box, exteriorMargin) == allAxes) {
            exterior.Offer(object, Vec3LengthSquared(place.position - point));
        }
        const int penalty =
            IsOver(place.box, farExteriorMargin) ? 0 : maximumSceneObjects; // no branch
        farExterior = std::min(farExterior, object + penalty);
    }
};

// Marks of objects that are linked to a start.
struct LinkMarks {
    const SceneRecord& scene;
    std::vector<bool> marks;
    struct Ground { // side by side, since each one is compared with most others
        int object;
        Vec3 position;
        std::array<float, 6> box;
    };
    std::vector<Ground> unmarkedExterior;

    explicit LinkMarks(const SceneRecord& itsScene)
        : scene(itsScene), marks(itsScene.worldObjects.size()) {
        for (int i = 0; i < WorldObjectCount(scene); i++) {
            const Object3D& object = *scene.worldObjects[i];
            if (object.status == exteriorStatus) {
                unmarkedExterior.push_back({i, StandingPosition(object), object.calcBox});
            }
        }
    }

    void MarkSameExterior(int object) {
        const Object3D& ground = *scene.worldObjects[object];
        if (ground.status != exteriorStatus) {
            return;
        }
        const Vec3 position = StandingPosition(ground);
        std::erase_if(unmarkedExterior, [&](const Ground& other) {
            if (IsInsideBox(other.position, ground.calcBox, 1) ||
                IsInsideBox(position, other.box, 1)) {
                marks[other.object] = true;
            }
            return marks[other.object];
        });
    }

    void MarkLinked(int object, int steps) {
        if (steps == 0) {
            return;
        }
        std::vector<int> next;
        for (const int neighbour : scene.worldStates[object].neighbours) {
            if (!marks[neighbour]) {
                marks[neighbour] = true;
                next.push_back(neighbour);
            }
        }
        for (const int neighbour : next) {
            MarkSameExterior(neighbour);
        }
        for (const int neighbour : next) {
            MarkLinked(neighbour, steps - 1);
        }
    }
};

// The world objects by the square that their position is in, seen from above. Squares that are far
// apart share a list.
class ObjectsBySquare {
public:
    explicit ObjectsBySquare(const SceneRecord& itsScene) : scene(itsScene) {
        std::vector<int> listOf(scene.worldObjects.size());
        for (int i = 0; i < WorldObjectCount(scene); i++) {
            const Vec3 place = StandingPosition(*scene.worldObjects[i]);
            listOf[i] = ListOf(SquareAt(place.x), SquareAt(place.z));
        }
        lists = GroupNumbers(listOf, listCount);
    }

    // Those without a connectedMark that stand over the box or close to it, in ascending order.
    void FindUnmarkedOver(const std::array<float, 6>& box, std::vector<int>& found) const {
        found.clear();
        const auto offer = [&](int object) {
            if (!scene.worldStates[object].connectedMark &&
                IsOverBox(StandingPosition(*scene.worldObjects[object]), box, footprintMargin)) {
                found.push_back(object);
            }
        };
        const int left = SquareAt(box[0] - footprintMargin);
        const int right = SquareAt(box[1] + footprintMargin);
        const int front = SquareAt(box[4] - footprintMargin);
        const int back = SquareAt(box[5] + footprintMargin);
        if (right - left >= rowLength || back - front >= listCount / rowLength) {
            std::ranges::for_each(lists.items, offer); // so large that lists would come twice
        } else {
            for (int row = front; row <= back; row++) {
                for (int column = left; column <= right; column++) {
                    std::ranges::for_each(lists[ListOf(column, row)], offer);
                }
            }
        }
        std::ranges::sort(found);
    }

private:
    static constexpr int listCount = 4096, rowLength = 65;

    static int SquareAt(float place) {
        constexpr double width = 8;
        constexpr int middle = 1 << 23;
        return TruncateToRange(place / width + middle, 0, 2 * middle);
    }
    static int ListOf(int column, int row) { return (column + row * rowLength) % listCount; }

    const SceneRecord& scene;
    GroupedNumbers lists;
};

} // namespace

bool IsStillWorldObject(const SceneObjects& scene, int object) {
    const Object3D& mesh = *scene.worldObjects[object];
    return mesh.keys.empty() && !mesh.faces.empty() && scene.worldSkeletons[object] == nullptr;
}

int FindWorldObjectAtPoint(const SceneRecord& scene, const Vec3& point) {
    const PositionBox here = {point, point};
    int found = FindFirst(scene, here, [&](const Object3D& object) {
        return object.status != exteriorStatus && IsInsideBox(point, object.calcBox);
    });
    if (found < 0) {
        found = FindFirst(scene, Around(point, 0, groundDepth), [&](const Object3D& object) {
            std::array<float, 6> box = object.calcBox;
            box[2] -= groundDepth;
            return object.status == exteriorStatus && IsInsideBox(point, box);
        });
    }
    if (found < 0) {
        found = FindFirst(scene, Around(point, 0, anyHeight), [&](const Object3D& object) {
            return object.status != exteriorStatus && IsOverBox(point, object.calcBox) &&
                   point.y > object.calcBox[2];
        });
    }
    if (found >= 0) {
        return found;
    }
    LowestValue nearest;
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        nearest.Offer(i, Vec3LengthSquared(StandingPosition(*scene.worldObjects[i]) - point));
    }
    return nearest.object;
}

int FindWorldObjectInsider(const SceneRecord& scene, const Vec3& point) {
    RoomSearch search = {point};
    if (const RoomMap* map = MapInUse(scene)) {
        const auto offerRoom = [&](int i) { search.OfferRoom(i, map->places[i]); };
        if (IsCrowdedAt(map->rooms, point)) {
            ForEachFaceInBounds(map->crowdedRooms, {point, point}, offerRoom);
        } else {
            ForEachItemOver(map->rooms, point, offerRoom);
        }
        ForEachItemOver(map->grounds, point,
                        [&](int i) { search.OfferExterior(i, map->places[i]); });
    } else {
        ForEachWorldObjectNear(scene, Around(point, farExteriorMargin, anyHeight), [&](int i) {
            const PlaceInWorld place = PlaceInWorldOf(scene, i);
            if (place.kind == PlaceInWorld::Room) {
                search.OfferRoom(i, place);
            } else if (place.kind == PlaceInWorld::Exterior) {
                search.OfferExterior(i, place);
            }
        });
    }
    const LowestValue &interior = search.interior, &exterior = search.exterior;
    if (interior.object >= 0 && exterior.object >= 0) {
        return IsExteriorFirst(*scene.worldObjects[interior.object],
                               *scene.worldObjects[exterior.object], point)
                   ? exterior.object
                   : interior.object;
    }
    const int farExterior = search.farExterior < maximumSceneObjects ? search.farExterior : -1;
    return interior.object >= 0   ? interior.object
           : exterior.object >= 0 ? exterior.object
                                  : farExterior;
}

ObjectLights StoredLightsOfRoom(const SceneRecord& scene, int room) {
    const RoomMap* map = MapInUse(scene);
    return map != nullptr ? map->lights[room] : FirstLightSlots(*scene.worldObjects[room]);
}

ManyRoomLookups::ManyRoomLookups(SceneRecord& scene)
    : isMapInUse(UpdateRoomMap(scene).isInUse, true) {}

void ForgetRooms(SceneRecord& scene) {
    scene.roomsVersion++;
}

bool IsInRoom(const SceneRecord& scene, const Vec3& point) {
    bool isInside = false;
    ForEachWorldObjectNear(scene, {point, point}, [&](int i) {
        const Object3D& room = *scene.worldObjects[i];
        isInside =
            isInside || (room.status == roomStatus && HasFaces(room) &&
                         scene.worldSkeletons[i] == nullptr && IsInsideBox(point, room.calcBox));
    });
    return isInside;
}

bool IsOutOfDoors(const SceneRecord& scene, const Object3D& object) {
    const PositionBox box = CalculatedBoxOf(object);
    return object.status == exteriorStatus ||
           (object.status == solidStatus && !IsInRoom(scene, (box.min + box.max) * 0.5f));
}

std::vector<int> FindRoomsOfLight(const SceneRecord& scene, const Vec3& place) {
    int room = -1, ground = -1;
    const auto isEarlier = [](int object, int found) { return found < 0 || object < found; };
    ForEachWorldObjectNear(scene, {place, place}, [&](int i) {
        const Object3D& object = *scene.worldObjects[i];
        if (!HasFaces(object) || scene.worldSkeletons[i] != nullptr ||
            !IsInsideBox(place, object.calcBox)) {
            return;
        }
        if (object.status == roomStatus && isEarlier(i, room)) {
            room = i;
        }
        const auto isOpenRoom = [&](int neighbour) {
            const Object3D& other = *scene.worldObjects[neighbour];
            return other.status == roomStatus && other.keys.empty();
        };
        if (object.status == exteriorStatus && isEarlier(i, ground) &&
            std::ranges::any_of(scene.worldStates[i].neighbours, isOpenRoom)) {
            ground = i;
        }
    });
    if (room >= 0 || ground >= 0) {
        return {room >= 0 ? room : ground};
    }
    LowestValue nearest, nearestStill, nearestBelow;
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        const Object3D& object = *scene.worldObjects[i];
        if (!HasFaces(object)) {
            continue;
        }
        const float distance = Vec3LengthSquared(StandingPosition(object) - place);
        nearest.Offer(i, distance);
        if (scene.worldSkeletons[i] == nullptr) {
            nearestStill.Offer(i, distance);
            if (object.status == exteriorStatus && place.y < object.calcBox[3] &&
                IsOverBox(place, object.calcBox)) {
                nearestBelow.Offer(i, distance);
            }
        }
    }
    std::vector<int> rooms;
    for (const int object : {nearest.object, nearestStill.object, nearestBelow.object}) {
        if (object >= 0 && std::ranges::count(rooms, object) == 0) {
            rooms.push_back(object);
        }
    }
    return rooms;
}

void ClearConnectedMarks(SceneRecord& scene) {
    for (WorldObjectState& state : scene.worldStates) {
        state.connectedMark = false;
    }
}

void MarkConnectedWorldObjects(SceneRecord& scene, int start, int maxDepth) {
    if (!IsWorldObject(scene, start)) {
        return;
    }
    const ObjectsBySquare squares(scene);

    // The way is walked to its end before the next one begins, so a room can be reached first by a
    // longer way, and end it.
    struct Step {
        int object, previous, depth;
    };
    std::vector<Step> steps = {{start, -1, 0}};
    std::vector<int> inside;
    while (!steps.empty()) {
        const Step step = steps.back();
        steps.pop_back();
        WorldObjectState& state = scene.worldStates[step.object];
        if (step.depth > maxDepth || state.connectedMark) {
            continue;
        }
        state.connectedMark = true;
        const Object3D& room = *scene.worldObjects[step.object];

        const size_t firstOfRoom = steps.size();
        for (const int next : state.neighbours) {
            if (next != step.previous) {
                const bool isFree = FootprintArea(room) < smallRoomArea &&
                                    FootprintArea(*scene.worldObjects[next]) < smallRoomArea;
                steps.push_back({next, step.object, step.depth + (isFree ? 0 : 1)});
            }
        }
        squares.FindUnmarkedOver(room.calcBox, inside);
        for (const int object : inside) {
            steps.push_back({object, step.object, step.depth});
        }
        std::reverse(steps.begin() + static_cast<ptrdiff_t>(firstOfRoom), steps.end());
    }
}

std::vector<bool> FindLinkedWorldObjects(const SceneRecord& scene, std::span<const int> starts,
                                         int maxDepth) {
    std::vector<bool> marks(scene.worldObjects.size());
    for (const int start : starts) {
        LinkMarks links(scene); // marks of an earlier start would end the way
        links.marks[start] = true;
        links.MarkSameExterior(start);
        links.MarkLinked(start, std::max(maxDepth, 0));
        for (size_t i = 0; i < marks.size(); i++) {
            marks[i] = marks[i] || links.marks[i];
        }
    }
    return marks;
}
