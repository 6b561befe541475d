#include "engine/scene/room_lookups.h"

#include <algorithm>
#include <limits>
#include <utility>

#include "engine/mesh/item_groups.h"
#include "engine/mesh/ray_tests.h"
#include "engine/scene/scene_bounds.h"
#include "engine/scene/secondary_scene.h"
#include "platform/basics/convert.h"

namespace {

constexpr float anyHeight = std::numeric_limits<float>::max();
constexpr float groundDepth = 4; // exterior reaches this far above its highest point
constexpr float exteriorMargin = 2.5f;
constexpr float farExteriorMargin = 6;
constexpr float noHitDistance = 10000;
constexpr float farthestHit = 1000;
constexpr float footprintMargin = 0.3f;
constexpr float smallRoomArea = 18;

Vec3 PositionOf(const Object3D& object) {
    return {object.x, object.y, object.z};
}

PositionBox Around(const Vec3& p, float margin, float height) {
    return {{p.x - margin, p.y - height, p.z - margin}, {p.x + margin, p.y + height, p.z + margin}};
}

std::array<float, 6> SidesOf(const PositionBox& box) {
    return {box.min.x, box.max.x, box.min.y, box.max.y, box.min.z, box.max.z};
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

float HitDistance(Object3D& object, const Vec3& from, const Vec3& to) {
    return RayHitsObject(object, from, to, from) ? Vec3Length(object.hit.point - from)
                                                 : noHitDistance;
}

// Whether the surface of the exterior stands between the point and the room's. Rays towards the
// nearer of the two tell; where one passes by, others are tried.
bool IsExteriorFirst(Object3D& room, Object3D& exterior, const Vec3& point) {
    const bool roomIsNearer = Vec3LengthSquared(PositionOf(room) - point) <
                              Vec3LengthSquared(PositionOf(exterior) - point);
    const Object3D& nearer = roomIsNearer ? room : exterior;
    const std::array<float, 6>& box = nearer.calcBox;
    const Vec3 middle = PositionOf(nearer);
    const auto towards = [](float side, float from) { return 0.85f * side + 0.15f * from; };
    const float left = towards(box[0], middle.x), right = towards(box[1], middle.x);
    const float front = towards(box[4], middle.z), back = towards(box[5], middle.z);
    const float y = middle.y;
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
        const float toExterior = HitDistance(exterior, point, target);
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

PlaceInWorld PlaceInWorldOf(const SceneRecord& scene, int i) {
    const Object3D& object = *scene.worldObjects[i];
    return {PositionOf(object), !IsStillWorldObject(scene, i)     ? PlaceInWorld::Neither
                                : object.status == exteriorStatus ? PlaceInWorld::Exterior
                                                                  : PlaceInWorld::Room};
}

// Null: the objects themselves are looked at. Reading all of them pays after some lookups.
const std::vector<PlaceInWorld>* PlacesForLookup(const SceneRecord& scene) {
    constexpr int objectsPerLookup = 32;
    PlacesInWorld* const known = scene.placesInWorld.get();
    if (known == nullptr) {
        return nullptr;
    }
    if (known->places.empty() &&
        ++known->lookupCount * objectsPerLookup > WorldObjectCount(scene)) {
        for (int i = 0; i < WorldObjectCount(scene); i++) {
            known->places.push_back(PlaceInWorldOf(scene, i));
        }
    }
    return known->places.empty() ? nullptr : &known->places;
}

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
                unmarkedExterior.push_back({i, PositionOf(object), object.calcBox});
            }
        }
    }

    void MarkSameExterior(int object) {
        const Object3D& ground = *scene.worldObjects[object];
        if (ground.status != exteriorStatus) {
            return;
        }
        const Vec3 position = PositionOf(ground);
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

// Strips of the world along x. A few of them share a number.
constexpr int stripCount = 1024;
constexpr double stripWidth = 8;

int StripAt(float x) {
    constexpr int middle = 1 << 29;
    return TruncateToRange(x / stripWidth + middle, 0, 2 * middle);
}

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
        nearest.Offer(i, Vec3LengthSquared(PositionOf(*scene.worldObjects[i]) - point));
    }
    return nearest.object;
}

int FindWorldObjectInsider(const SceneRecord& scene, const Vec3& point) {
    const std::vector<PlaceInWorld>* const places = PlacesForLookup(scene);
    LowestValue interior, exterior;
    int farExterior = -1; // the first one
    ForEachWorldBoxNear(
        scene, Around(point, farExteriorMargin, anyHeight), [&](int i, const PositionBox& bounds) {
            const PlaceInWorld place = places != nullptr ? (*places)[i] : PlaceInWorldOf(scene, i);
            const std::array<float, 6> box = SidesOf(bounds);
            if (place.kind == PlaceInWorld::Room) {
                // It counts from a little below its highest point to a little below its floor.
                const float shift = 0.05f * (box[3] - box[2]);
                if (IsOverBox(point, box) && point.y > box[2] + shift && point.y < box[3] + shift) {
                    interior.Offer(i, -box[3]);
                }
            } else if (place.kind == PlaceInWorld::Exterior) {
                if (IsInsideBox(point, box, exteriorMargin)) {
                    exterior.Offer(i, Vec3LengthSquared(place.position - point));
                }
                if ((farExterior < 0 || i < farExterior) &&
                    IsOverBox(point, box, farExteriorMargin)) {
                    farExterior = i;
                }
            }
        });
    if (interior.object >= 0 && exterior.object >= 0) {
        return IsExteriorFirst(*scene.worldObjects[interior.object],
                               *scene.worldObjects[exterior.object], point)
                   ? exterior.object
                   : interior.object;
    }
    return interior.object >= 0   ? interior.object
           : exterior.object >= 0 ? exterior.object
                                  : farExterior;
}

ManyRoomLookups::ManyRoomLookups(SceneRecord& itsScene) : scene(itsScene) {
    scene.placesInWorld = std::make_unique<PlacesInWorld>();
}

ManyRoomLookups::~ManyRoomLookups() {
    scene.placesInWorld.reset();
}

void ForgetRooms(SceneRecord& scene) {
    for (AddedObjectState& state : scene.addedStates) {
        state.foundRoom = {};
    }
    const auto forgetOfClones = [](SceneClones& record) {
        for (Clone& clone : record.clones) {
            clone.insiderDirty = true;
        }
    };
    forgetOfClones(scene);
    for (SceneRecord* inside : FollowingScenes(scene)) { // their clones stand in this world
        forgetOfClones(*inside);
    }
}

int FindRoomOfLight(const SceneRecord& scene, const Vec3& place) {
    int room = -1, ground = -1;
    const auto isEarlier = [](int object, int found) { return found < 0 || object < found; };
    ForEachWorldObjectNear(scene, {place, place}, [&](int i) {
        const Object3D& object = *scene.worldObjects[i];
        if (object.faces.empty() || scene.worldSkeletons[i] != nullptr ||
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
        return room >= 0 ? room : ground;
    }
    LowestValue nearest;
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        const Object3D& object = *scene.worldObjects[i];
        if (!object.faces.empty()) {
            nearest.Offer(i, Vec3LengthSquared(PositionOf(object) - place));
        }
    }
    return nearest.object;
}

int FindAddedObjectAtPoint(const SceneRecord& scene, const Vec3& point) {
    LowestValue nearest;
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        const Object3D& object = *scene.addedObjects[i];
        const float distance = Vec3Length(PositionOf(object) - point);
        if (distance < 1.1f * object.radius) {
            nearest.Offer(i, distance);
        }
    }
    return nearest.object;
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
    // To find what stands in a room.
    std::vector<int> stripOf;
    for (const std::unique_ptr<Object3D>& object : scene.worldObjects) {
        stripOf.push_back(StripAt(object->x) % stripCount);
    }
    const GroupedNumbers strips = GroupNumbers(stripOf, stripCount);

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
        inside.clear();
        const int firstStrip = StripAt(room.calcBox[0] - footprintMargin);
        const int lastStrip =
            std::min(StripAt(room.calcBox[1] + footprintMargin), firstStrip + stripCount - 1);
        for (int strip = firstStrip; strip <= lastStrip; strip++) {
            for (const int object : strips[strip % stripCount]) {
                if (object != step.object && IsOverBox(PositionOf(*scene.worldObjects[object]),
                                                       room.calcBox, footprintMargin)) {
                    inside.push_back(object);
                }
            }
        }
        std::ranges::sort(inside);
        for (const int object : inside) {
            steps.push_back({object, step.object, step.depth});
        }
        std::reverse(steps.begin() + static_cast<ptrdiff_t>(firstOfRoom), steps.end());
    }
}

std::vector<bool> FindLinkedWorldObjects(const SceneRecord& scene, int start, int maxDepth) {
    LinkMarks links(scene);
    if (IsWorldObject(scene, start)) {
        links.marks[start] = true;
        links.MarkSameExterior(start);
        links.MarkLinked(start, std::max(maxDepth, 0));
    }
    return std::move(links.marks);
}
