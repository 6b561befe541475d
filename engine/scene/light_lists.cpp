#include "engine/scene/light_lists.h"

#include <algorithm>
#include <tuple>
#include <utility>

#include "engine/mesh/transforms.h"
#include "engine/render/render_device.h"
#include "engine/scene/room_lookups.h"
#include "engine/scene/scene_bounds.h"
#include "platform/basics/convert.h"

namespace {

constexpr int daylitStatus = 2; // in the lowest two bits of status2
constexpr int longestPath = 5;
constexpr int unreachable = 100; // behind all lights with a path
constexpr int ofOthers = 101;    // lights that stand nearer to other objects
constexpr size_t maximumCandidates = 15;
constexpr int storedLightCount = 6;
constexpr int roomLightCount = 3; // that objects take from their room

struct LightCandidate {
    int light;
    int rank; // the lowest first
    // Out of doors there are no walls: the nearest lamps come first, whichever object they are at.
    // All that stand over the object, such as a ground, count as equally near.
    bool isInOpen = false;
    float aside = 0; // from the object's box, seen from above
    bool isBeyondReach = false;
    float distance = 0; // from the object's box

    bool IsBefore(const LightCandidate& other) const {
        const auto order = [](const LightCandidate& candidate) {
            return std::tuple(candidate.isBeyondReach, candidate.isInOpen ? 0 : candidate.rank,
                              candidate.aside, candidate.rank, candidate.distance);
        };
        return order(*this) < order(other);
    }
};
using LightCandidates = std::vector<LightCandidate>;

// Finished projects look as this order leaves lights that are equally good.
void SortCandidates(LightCandidates& candidates) {
    for (size_t i = 0; i < candidates.size(); i++) {
        for (size_t later = i + 1; later < candidates.size(); later++) {
            if (candidates[later].IsBefore(candidates[i])) {
                std::swap(candidates[i], candidates[later]);
            }
        }
    }
}

// When there are too many, the last one gives its place to a better one.
void AddCandidate(LightCandidates& candidates, const LightCandidate& candidate) {
    if (candidates.size() == maximumCandidates) {
        const auto last = std::ranges::max_element(
            candidates, [](const auto& a, const auto& b) { return a.IsBefore(b); });
        if (!candidate.IsBefore(*last)) {
            return;
        }
        candidates.erase(last);
    }
    candidates.push_back(candidate);
}

void StoreLights(std::array<int, maximumObjectLights>& slots, LightCandidates& candidates,
                 bool daylightFirst) {
    const size_t drawnLamps = daylightFirst ? 2 : 3;
    if (candidates.size() <= drawnLamps) { // baked light knows them by their order
        for (LightCandidate& candidate : candidates) {
            candidate = {candidate.light, candidate.rank};
        }
    }
    SortCandidates(candidates);
    slots = Object3D::MakeEmptySlots();
    int count = 0;
    if (daylightFirst) {
        slots[count++] = daylightNumber;
    }
    for (const LightCandidate& candidate : candidates) {
        if (count < storedLightCount) {
            slots[count++] = candidate.light;
        }
    }
}

// ---- Rooms

// Lengths of paths from room to room that end in the target. Of several paths the last one counts,
// in the order of the neighbours, not the shortest.
struct PathsToRoom {
    const SceneRecord& scene;
    std::vector<int> steps; // at least, from each room; longestPath + 1: too many

    PathsToRoom(const SceneRecord& itsScene, int target)
        : scene(itsScene), steps(itsScene.worldObjects.size(), longestPath + 1) {
        if (!IsWorldObject(scene, target)) {
            return;
        }
        steps[target] = 0;
        std::vector<int> reached = {target};
        for (size_t i = 0; i < reached.size() && steps[reached[i]] < longestPath; i++) {
            for (const int next : scene.worldStates[reached[i]].neighbours) {
                if (steps[next] > longestPath) {
                    steps[next] = steps[reached[i]] + 1;
                    reached.push_back(next);
                }
            }
        }
    }

    // -1: there is none.
    int RoomPathDepth(int previous, int room, int depth) const {
        if (depth + steps[room] > longestPath) {
            return -1;
        }
        return steps[room] == 0 ? depth : DepthBehind(previous, room, depth + 1);
    }

    int DepthBehind(int previous, int room, int depth) const {
        const std::vector<int>& neighbours = scene.worldStates[room].neighbours;
        for (auto next = neighbours.rbegin(); next != neighbours.rend(); ++next) {
            const int length = *next != previous ? RoomPathDepth(room, *next, depth) : -1;
            if (length >= 0) {
                return length;
            }
        }
        return -1;
    }
};

// For each world object, whether a light in one of these rooms can count for it.
std::vector<bool> MarkLightReachWorld(const SceneRecord& scene, std::span<const int> rooms) {
    constexpr int linkedRoomSteps = 4;
    return FindLinkedWorldObjects(scene, rooms, linkedRoomSteps);
}

void ComputeWorldLightLists(SceneRecord& scene) {
    std::vector<LightCandidates> candidates(scene.worldObjects.size());
    std::vector<bool> isOutOfDoors;
    for (const std::unique_ptr<Object3D>& object : scene.worldObjects) {
        isOutOfDoors.push_back(IsOutOfDoors(scene, *object));
    }
    for (int light = 0; light < scene.lightCount; light++) {
        const DeviceLight& lamp = scene.device->lights[light];
        const std::vector<int> rooms = FindRoomsOfLight(scene, lamp.position);
        if (rooms.empty()) {
            break; // no object has faces
        }
        const int room = rooms.front();
        const std::vector<bool> linked = MarkLightReachWorld(scene, std::span(rooms).first(1));
        const std::vector<bool> reached =
            rooms.size() > 1 ? MarkLightReachWorld(scene, rooms) : linked;
        const bool isLampOutside = !IsInRoom(scene, lamp.position);
        const PathsToRoom paths(scene, room);
        for (int i = 0; i < WorldObjectCount(scene); i++) {
            const Object3D& object = *scene.worldObjects[i];
            if (object.faces.empty()) {
                continue;
            }
            LightCandidate candidate = {light, ofOthers};
            if (isOutOfDoors[i]) {
                candidate.distance = DistanceToBox(lamp.position, object.calcBox);
                candidate.isBeyondReach = !(candidate.distance < lamp.range);
            }
            // Out of doors, lamps light all that stands in their reach, too.
            candidate.isInOpen = isLampOutside && isOutOfDoors[i];
            if (candidate.isInOpen) {
                const Vec3 below = {lamp.position.x, object.calcBox[2], lamp.position.z};
                candidate.aside = DistanceToBox(below, object.calcBox);
            }
            if (!reached[i] && (!candidate.isInOpen || candidate.isBeyondReach)) {
                continue;
            }
            if (linked[i]) {
                const int length = i == room ? 0 : paths.DepthBehind(-1, i, 1);
                candidate.rank = length >= 0 ? length : unreachable;
            }
            AddCandidate(candidates[i], candidate);
        }
    }
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        Object3D& object = *scene.worldObjects[i];
        StoreLights(object.lightSlots, candidates[i],
                    object.status == exteriorStatus || object.faces.empty());
    }
}

// ---- Added objects and figures

void TakeLightsOfRoom(SceneRecord& scene, Object3D& object) {
    object.worldIndex = FindWorldObjectInsider(scene, StandingPosition(object));
    if (object.worldIndex >= 0) {
        const Object3D& room = *scene.worldObjects[object.worldIndex];
        std::copy_n(room.lightSlots.begin(), roomLightCount, object.lightSlots.begin());
    }
}

void ComputeAddedLists(SceneRecord& scene, int first, bool daylightFirst) {
    for (int i = std::max(first, 0); i < AddedObjectCount(scene); i++) {
        Object3D& object = *scene.addedObjects[i];
        LightCandidates candidates;
        for (int light = 0; light < scene.lightCount; light++) {
            const Vec3 way = scene.device->lights[light].position - StandingPosition(object);
            AddCandidate(candidates, {light, TruncateToRange(Vec3Length(way), 0, 32767)});
        }
        StoreLights(object.secondLightSlots, candidates, daylightFirst);
        TakeLightsOfRoom(scene, object);
    }
}

bool IsDaylightFirst(const SceneRecord& scene) {
    const auto isExterior = [](const auto& object) { return object->status == exteriorStatus; };
    const auto isDaylit = [](const auto& object) { return (object->status2 & 3) == daylitStatus; };
    const auto isLarge = [](const auto& object) { return object->radius > largeRadius; };
    return std::ranges::any_of(scene.worldObjects, isExterior) ||
           (std::ranges::any_of(scene.addedObjects, isDaylit) &&
            (scene.worldObjects.empty() || std::ranges::any_of(scene.addedObjects, isLarge)));
}

} // namespace

void ComputeLightLists(SceneRecord& scene) {
    if (scene.device == nullptr) {
        return;
    }
    ComputeWorldLightLists(scene);
    for (const std::unique_ptr<Object3D>& object : scene.addedObjects) {
        object->lightSlots = Object3D::MakeEmptySlots();
    }
    ComputeAddedLists(scene, 0, IsDaylightFirst(scene));
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        if (scene.worldSkeletons[i] != nullptr) {
            TakeLightsOfRoom(scene, *scene.worldObjects[i]);
        }
    }
}

void ComputeAddedLightLists(SceneRecord& scene, int first) {
    if (scene.device != nullptr) {
        ComputeAddedLists(scene, first, scene.worldObjects.empty());
    }
}
