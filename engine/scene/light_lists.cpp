#include "engine/scene/light_lists.h"

#include <algorithm>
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
constexpr int ofOthers = 101;    // and more: of lights that stand nearer to other objects
constexpr size_t maximumCandidates = 15;
constexpr int storedLightCount = 6;
constexpr int roomLightCount = 3; // that objects take from their room

struct LightCandidate {
    int light;
    int rank; // the lowest first
};
using LightCandidates = std::vector<LightCandidate>;

// Finished projects look as this order leaves lights of equal rank.
void SortCandidates(LightCandidates& candidates) {
    for (size_t i = 0; i < candidates.size(); i++) {
        for (size_t later = i + 1; later < candidates.size(); later++) {
            if (candidates[later].rank < candidates[i].rank) {
                std::swap(candidates[i], candidates[later]);
            }
        }
    }
}

// When there are too many, the farthest light of others gives its place to a nearer one.
bool HasPlaceFor(LightCandidates& candidates, int rank) {
    if (candidates.size() < maximumCandidates) {
        return true;
    }
    const auto last = std::ranges::max_element(candidates, {}, &LightCandidate::rank);
    if (last->rank < ofOthers || last->rank <= rank) {
        return false;
    }
    candidates.erase(last);
    return true;
}

void StoreLights(std::array<int, maximumObjectLights>& slots, LightCandidates& candidates,
                 bool daylightFirst) {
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

// Out of doors there are no walls: lamps light all that stands in their reach, too, the nearest
// things before others. Negative: it is no such thing.
int DistanceOutside(const SceneRecord& scene, const DeviceLight& light, int room, int object) {
    constexpr int unreached = -1;
    const Object3D& mesh = *scene.worldObjects[object];
    if (scene.worldObjects[room]->status != exteriorStatus || mesh.status != exteriorStatus) {
        return unreached;
    }
    const std::array<float, 6>& box = mesh.calcBox;
    const Vec3& place = light.position;
    const Vec3 nearest = {std::clamp(place.x, box[0], box[1]), std::clamp(place.y, box[2], box[3]),
                          std::clamp(place.z, box[4], box[5])};
    const float distance = Vec3Length(nearest - place);
    return distance < light.range ? TruncateToRange(distance, 0, 32767) : unreached;
}

// For each world object, whether a light in one of these rooms can count for it.
std::vector<bool> MarkLightReachWorld(const SceneRecord& scene, std::span<const int> rooms) {
    constexpr int linkedRoomSteps = 4;
    return FindLinkedWorldObjects(scene, rooms, linkedRoomSteps);
}

void ComputeWorldLightLists(SceneRecord& scene) {
    std::vector<LightCandidates> candidates(scene.worldObjects.size());
    for (int light = 0; light < scene.lightCount; light++) {
        const std::vector<int> rooms =
            FindRoomsOfLight(scene, scene.device->lights[light].position);
        if (rooms.empty()) {
            break; // no object has faces
        }
        const int room = rooms.front();
        const std::vector<bool> linked = MarkLightReachWorld(scene, std::span(rooms).first(1));
        const std::vector<bool> reached =
            rooms.size() > 1 ? MarkLightReachWorld(scene, rooms) : linked;
        const PathsToRoom paths(scene, room);
        for (int i = 0; i < WorldObjectCount(scene); i++) {
            if (scene.worldObjects[i]->faces.empty()) {
                continue;
            }
            const int distance =
                reached[i] ? 0 : DistanceOutside(scene, scene.device->lights[light], room, i);
            if (distance < 0) {
                continue;
            }
            int rank = ofOthers + distance;
            if (linked[i]) {
                const int length = i == room ? 0 : paths.DepthBehind(-1, i, 1);
                rank = length >= 0 ? length : unreachable;
            }
            if (HasPlaceFor(candidates[i], rank)) {
                candidates[i].push_back({light, rank});
            }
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
        for (int light = 0; light < scene.lightCount && candidates.size() < maximumCandidates;
             light++) {
            const Vec3 way = scene.device->lights[light].position - StandingPosition(object);
            candidates.push_back({light, TruncateToRange(Vec3Length(way), 0, 32767)});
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
