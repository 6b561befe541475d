#include "engine/scene/object_tables.h"

#include <algorithm>
#include <atomic>
#include <cassert>
#include <numeric>
#include <set>
#include <string>
#include <unordered_map>
#include <utility>

#include "engine/animation/key_turns.h"
#include "engine/animation/skeleton_tools.h"
#include "engine/mesh/object3d.h"
#include "engine/render/render_device.h"
#include "engine/scene/instance_places.h"
#include "engine/scene/name_tags.h"
#include "engine/scene/object_names.h"
#include "engine/scene/scene_claims.h"
#include "engine/scene/scene_record.h"
#include "platform/basics/text_numbers.h"

namespace {

// Lists of light numbers at the start of lightSlots and secondLightSlots.
constexpr int storedLightCount = 6;

// ---- Tables

ObjectId NewObjectId() {
    static std::atomic<ObjectId> lastId = 0; // projects are read on other threads
    return ++lastId;
}

template <typename Table>
void MoveLastInto(Table& table, int index) {
    if (static_cast<size_t>(index) + 1 < table.size()) {
        table[index] = std::move(table.back());
    }
    table.pop_back();
}

// ---- What names objects by their numbers. The functions get a functor that gives an object its
// new number, or -1.

// The object is gone, and the last one has its number.
struct ObjectRemoval {
    int removed, last;

    void operator()(int& number) const {
        if (number == removed) {
            number = -1;
        } else if (number == last) {
            number = removed;
        }
    }
};

struct AllRemoved {
    void operator()(int& number) const { number = -1; }
};

struct NumberShift {
    int shift;

    void operator()(int& number) const { number += number >= 0 ? shift : 0; }
};

// By the old number.
struct NewNumbers {
    std::vector<int> numbers;

    void operator()(int& number) const {
        if (number >= 0 && static_cast<size_t>(number) < numbers.size()) {
            number = numbers[number];
        }
    }
};

template <typename Renumber>
void RenumberSelections(SceneRecord& scene, bool isAdded, const Renumber& renumber) {
    for (GroupSelection& selection : scene.groupSelections) {
        if (selection.isAdded == isAdded) {
            renumber(selection.object);
        }
    }
}

template <typename Link, typename Renumber>
void RenumberLinks(std::vector<Link>& links, const Renumber& renumber) {
    for (Link& link : links) {
        renumber(link.parent);
        renumber(link.child);
    }
    std::erase_if(links, [](const Link& link) { return link.parent < 0 || link.child < 0; });
}

template <typename Renumber>
void RenumberWorldObjects(SceneRecord& scene, const Renumber& renumber) {
    for (const auto& object : scene.worldObjects) {
        renumber(object->worldIndex);
    }
    for (WorldObjectState& state : scene.worldStates) {
        std::ranges::for_each(state.neighbours, renumber);
        std::erase(state.neighbours, -1);
    }
    for (const auto& object : scene.addedObjects) {
        renumber(object->worldIndex);
    }
    for (AddedObjectState& state : scene.addedStates) {
        renumber(state.foundRoom.room);
    }
    for (Clone& clone : scene.clones) {
        renumber(clone.insider);
        if (!ShowsAddedObject(clone.kind)) {
            renumber(clone.source);
        }
    }
    RenumberLinks(scene.worldLinks, renumber);
    RenumberSelections(scene, false, renumber);
    renumber(scene.reflectionPlaneIndex);
}

template <typename Renumber>
void RenumberAddedObjects(SceneRecord& scene, const Renumber& renumber) {
    for (const auto* table : {&scene.worldObjects, &scene.addedObjects}) {
        for (const auto& object : *table) {
            renumber(object->impostorIndex);
            renumber(object->collisionSource);
        }
    }
    for (const auto& object : scene.addedObjects) {
        RenumberSourceTags(object->objectText, renumber);
    }
    for (Clone& clone : scene.clones) {
        if (ShowsAddedObject(clone.kind)) {
            renumber(clone.source);
        }
    }
    RenumberLinks(scene.addedLinks, renumber);
    RenumberSelections(scene, true, renumber);
    renumber(scene.lodRedirectIndex);
    renumber(scene.cloneShadowMappedAdded);
}

// Before the mesh goes; null: all meshes of a table do.
void ForgetMesh(SceneRecord& scene, const Object3D* mesh) {
    for (const auto* table : {&scene.worldObjects, &scene.addedObjects}) {
        for (const auto& object : *table) {
            if (mesh == nullptr || object->sharedBuffer == mesh) {
                object->sharedBuffer = nullptr;
            }
        }
    }
}

// ---- Deleting

void RemoveWorldObject(SceneRecord& scene, int object) {
    RenumberWorldNavigationMarkers(scene, object);
    RemoveWorldObjectTrack(scene.keyframeTrack, AnimatedSceneOf(scene), object);
    ForgetMesh(scene, scene.worldObjects[object].get());
    const int last = WorldObjectCount(scene) - 1;
    MoveLastInto(scene.worldObjects, object);
    MoveLastInto(scene.worldSkeletons, object);
    MoveLastInto(scene.worldAnimated, object);
    MoveLastInto(scene.worldStates, object);
    scene.worldBoxes.reset();
    RenumberWorldObjects(scene, ObjectRemoval{object, last});
    assert(CheckScene(scene));
}

void RemoveAddedObject(SceneRecord& scene, int object) {
    RenumberNavigationMarkers(scene, object);
    RemoveAddedObjectTrack(scene.keyframeTrack, AnimatedSceneOf(scene), object);
    ForgetMesh(scene, scene.addedObjects[object].get());
    const int last = AddedObjectCount(scene) - 1;
    MoveLastInto(scene.addedObjects, object);
    MoveLastInto(scene.addedAnimated, object);
    MoveLastInto(scene.addedProps, object);
    MoveLastInto(scene.addedStates, object);
    RenumberAddedObjects(scene, ObjectRemoval{object, last});
    scene.editTargetAdded = scene.editTargetAdded && last > 0;
    assert(CheckScene(scene));
}

// The object, which will be deleted, has another number then. Games would run into its navigation
// marker, and show it. What is selected stays so.
ObjectRef WithoutMarker(SceneRecord& scene, ObjectRef object) {
    const std::optional<ObjectRef> marker = NavigationMarkerOf(scene, object);
    if (!marker) {
        return object;
    }
    const ObjectRemoval renumber = {marker->index, AddedObjectCount(scene) - 1};
    RemoveAddedObject(scene, marker->index);
    if (scene.editTargetAdded && !scene.vegetalEditMode) {
        std::ranges::for_each(scene.selectedObjectIndex, renumber);
    }
    if (object.added) {
        renumber(object.index);
    }
    return object;
}

// Instances of what is deleted go on showing its shape, unless they are deleted as well.
void KeepShownShapes(SceneRecord& scene, const std::set<ObjectId>& deleted) {
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        const int source = SourceOfInstance(scene, i);
        if (source >= 0 && deleted.contains(scene.addedStates[source].id) &&
            !deleted.contains(scene.addedStates[i].id)) {
            KeepShownShape(scene, {true, i});
        }
    }
}

// As it will be numbered when the object is deleted; -1: there is no other.
int NearestOther(const std::vector<std::unique_ptr<Object3D>>& objects, int object) {
    const Vec3 place = PlaceOf(*objects[object]).position;
    int nearest = -1;
    float nearestDistance = 0;
    for (int i = 0; i < static_cast<int>(objects.size()); i++) {
        const float distance = Vec3LengthSquared(PlaceOf(*objects[i]).position - place);
        if (i != object && (nearest < 0 || distance < nearestDistance)) {
            nearest = i;
            nearestDistance = distance;
        }
    }
    return nearest == static_cast<int>(objects.size()) - 1 ? object : nearest;
}

// The second object stays the same one.
void SelectAfterCurrent(SceneRecord& scene, int removed, int last, int nearest) {
    scene.selectedObjectIndex[0] = nearest;
    ObjectRemoval{removed, last}(scene.selectedObjectIndex[1]);
}

void SelectWithoutWorldObject(SceneRecord& scene, int object) {
    const int last = WorldObjectCount(scene) - 1;
    for (int& selected : scene.selectedObjectIndex) {
        if (selected > object) {
            selected = selected == last ? object : selected - 1;
        }
        selected = std::min(selected, last - 1);
    }
}

void SelectFromAddedObjects(SceneRecord& scene) {
    const int count = AddedObjectCount(scene);
    for (int& selected : scene.selectedObjectIndex) {
        if (selected >= count) {
            selected = count > 0 ? 0 : -1;
        }
    }
}

// ---- Markers

void RenumberMarkers(SceneObjects& scene, const std::string& prefix, int object, int last) {
    const std::string ofObject = prefix + std::to_string(object);
    const std::string ofLast = prefix + std::to_string(last);
    for (const auto& marker : scene.addedObjects) {
        if (marker->name == ofObject) {
            marker->name = "TRASH" + std::to_string(object);
        } else if (marker->name == ofLast) {
            marker->name = ofObject;
        }
    }
}

std::string MarkerPrefix(bool ofAdded) {
    return ofAdded ? "NAVADD" : "NAV";
}

// The number of the object that it marks; -1: it is no marker of this kind.
int MarkedObject(const Object3D& marker, const std::string& prefix) {
    if (!marker.name.starts_with(prefix)) {
        return -1;
    }
    const int object = ParseInt(marker.name.substr(prefix.size()), -1);
    const bool isNumber = object >= 0 && object < maximumSceneObjects;
    return isNumber && marker.name == prefix + std::to_string(object) ? object : -1;
}

template <typename Renumber>
void RenumberAllMarkers(SceneObjects& scene, bool ofAdded, const Renumber& renumber) {
    const std::string prefix = MarkerPrefix(ofAdded);
    for (const auto& marker : scene.addedObjects) {
        const int object = MarkedObject(*marker, prefix);
        if (object >= 0) {
            int number = object;
            renumber(number);
            marker->name =
                number >= 0 ? prefix + std::to_string(number) : "TRASH" + std::to_string(object);
        }
    }
}

// ---- Another order

template <typename Table>
void Reorder(Table& table, const std::vector<int>& order) {
    Table reordered;
    reordered.reserve(order.size());
    for (const int old : order) {
        reordered.push_back(std::move(table[old]));
    }
    table = std::move(reordered);
}

std::unique_ptr<Object3D>& MeshEntry(SceneObjects& scene, ObjectRef object) {
    return (object.added ? scene.addedObjects : scene.worldObjects)[object.index];
}

// An empty one stays behind, for whoever walks over the table.
std::unique_ptr<Object3D> TakeMesh(SceneRecord& scene, ObjectRef object) {
    Object3D& mesh = ObjectOf(scene, object);
    ForgetMesh(scene, &mesh);
    PutObject(mesh, PlaceOf(mesh)); // world objects have no matrix of their own
    return std::exchange(MeshEntry(scene, object), std::make_unique<Object3D>());
}

// -1: the table is full.
int AddObject(SceneRecord& scene, bool added, std::unique_ptr<Object3D> mesh) {
    return added ? AddAddedObject(scene, std::move(mesh)) : AddWorldObject(scene, std::move(mesh));
}

void DeleteObject(SceneRecord& scene, ObjectRef object) {
    object.added ? DeleteAddedObject(scene, object.index) : DeleteWorldObject(scene, object.index);
}

std::unordered_map<ObjectId, ObjectRef> PlacesById(const SceneObjects& scene) {
    std::unordered_map<ObjectId, ObjectRef> places;
    for (const bool added : {false, true}) {
        for (ObjectRef object = {added, 0}; ObjectExists(scene, object); object.index++) {
            places[StateOf(scene, object).id] = object;
        }
    }
    return places;
}

// Leaves only these objects in a table. Those that it lacks get one of the meshes, or an empty one.
void ArrangeTable(SceneRecord& scene, bool added, std::span<const ObjectId> ids,
                  const std::unordered_map<ObjectId, ObjectRef>& places,
                  std::unordered_map<ObjectId, std::unique_ptr<Object3D>>& meshes) {
    const auto oldNumber = [&](ObjectId id) {
        const auto found = places.find(id);
        return found != places.end() && found->second.added == added ? found->second.index : -1;
    };
    // Deleting comes first, as the table may be full.
    std::vector<int> staying;
    for (const ObjectId id : ids) {
        if (oldNumber(id) >= 0) {
            staying.push_back(oldNumber(id));
        }
    }
    ReorderObjects(scene, added, staying);

    std::vector<int> order;
    int nextStaying = 0;
    for (const ObjectId id : ids) {
        if (oldNumber(id) >= 0) {
            order.push_back(nextStaying++);
            continue;
        }
        std::unique_ptr<Object3D>& mesh = meshes[id];
        order.push_back(
            AddObject(scene, added, mesh ? std::move(mesh) : std::make_unique<Object3D>()));
        StateOf(scene, {added, order.back()}).id = id;
    }
    ReorderObjects(scene, added, order);
}

// ---- Converting

void ConvertTrack(const ObjectTrack<WorldObjectKey>& from, ObjectTrack<AddedObjectKey>& to) {
    to.start = from.start;
    to.shown = from.shown;
    std::ranges::transform(from.keys, to.keys.begin(), KeyAt<AddedObjectKey>);
}

// The keys of world objects have no orientation beside their rotation, whose angles are blended.
void ConvertTrack(const ObjectTrack<AddedObjectKey>& from, ObjectTrack<WorldObjectKey>& to) {
    to.start = from.start;
    to.shown = from.shown;
    Vec3 rotation = from.start.rotation;
    for (size_t i = 0; i < from.keys.size(); i++) {
        rotation = WholeRotation(from.keys[i], rotation);
        to.keys[i] = KeyAt<WorldObjectKey>({from.keys[i].position, rotation});
    }
}

// What follows an object into the other table, beside its mesh.
void HandOver(SceneRecord& scene, ObjectRef from, ObjectRef to) {
    static_cast<KeptObjectState&>(StateOf(scene, to)) = StateOf(scene, from);
    CopyKeyframes(scene, from, to);
    if (to.added) {
        scene.addedAnimated[to.index] = scene.worldAnimated[from.index];
    } else {
        scene.worldAnimated[to.index] = scene.addedAnimated[from.index] != 0 ? 1 : 0;
    }
    for (GroupSelection& selection : scene.groupSelections) {
        if (selection == GroupSelection{from.index, from.added}) {
            selection = {to.index, to.added};
        }
    }
    for (const auto& marker : scene.addedObjects) {
        if (MarkedObject(*marker, MarkerPrefix(from.added)) == from.index) {
            marker->name = MarkerPrefix(to.added) + std::to_string(to.index);
        }
    }
}

// ---- Lights

void RemoveStoredLight(std::array<int, maximumObjectLights>& slots, const ObjectRemoval& renumber) {
    const auto end = slots.begin() + storedLightCount;
    std::for_each(slots.begin(), end, renumber);
    std::fill(std::remove(slots.begin(), end, -1), end, -1);
}

} // namespace

int AddWorldObject(SceneRecord& scene, std::unique_ptr<Object3D> object,
                   std::unique_ptr<Skeleton> skeleton) {
    if (WorldObjectCount(scene) >= maximumSceneObjects) {
        return -1;
    }
    scene.worldObjects.push_back(std::move(object));
    scene.worldSkeletons.push_back(std::move(skeleton));
    scene.worldAnimated.push_back(1);
    scene.worldStates.emplace_back().id = NewObjectId();
    scene.worldBoxes.reset();
    return WorldObjectCount(scene) - 1;
}

int AddAddedObject(SceneRecord& scene, std::unique_ptr<Object3D> object) {
    if (AddedObjectCount(scene) >= maximumSceneObjects) {
        return -1;
    }
    scene.addedObjects.push_back(std::move(object));
    scene.addedAnimated.push_back(1);
    scene.addedProps.push_back(nullptr);
    scene.addedStates.emplace_back().id = NewObjectId();
    return AddedObjectCount(scene) - 1;
}

std::optional<ObjectRef> FindObjectById(const SceneObjects& scene, ObjectId id) {
    for (const bool added : {false, true}) {
        for (ObjectRef object = {added, 0}; ObjectExists(scene, object); object.index++) {
            if (StateOf(scene, object).id == id) {
                return object;
            }
        }
    }
    return std::nullopt;
}

void ShiftObjectNumbers(SceneRecord& scene, int worldShift, int addedShift) {
    RenumberWorldObjects(scene, NumberShift{worldShift});
    RenumberAddedObjects(scene, NumberShift{addedShift});
    RenumberAllMarkers(scene, false, NumberShift{worldShift});
    RenumberAllMarkers(scene, true, NumberShift{addedShift});
}

void DeleteWorldObject(SceneRecord& scene, int object) {
    if (!IsWorldObject(scene, object)) {
        return;
    }
    if (!scene.editTargetAdded) {
        SelectWithoutWorldObject(scene, object);
    }
    RemoveWorldObject(scene, object);
}

void DeleteAddedObject(SceneRecord& scene, int object) {
    if (!IsAddedObject(scene, object)) {
        return;
    }
    const bool isEdited = scene.editTargetAdded;
    RemoveAddedObject(scene, object);
    if (isEdited) {
        SelectFromAddedObjects(scene);
    }
}

void DeleteCurrentWorldObject(SceneRecord& scene) {
    if (!IsWorldObject(scene, scene.selectedObjectIndex[0])) {
        return;
    }
    const int object = WithoutMarker(scene, {false, scene.selectedObjectIndex[0]}).index;
    const int nearest = NearestOther(scene.worldObjects, object);
    RemoveWorldObject(scene, object);
    SelectAfterCurrent(scene, object, WorldObjectCount(scene), nearest);
}

void DeleteCurrentAddedObject(SceneRecord& scene) {
    if (!IsAddedObject(scene, scene.selectedObjectIndex[0])) {
        return;
    }
    const int object = WithoutMarker(scene, {true, scene.selectedObjectIndex[0]}).index;
    const int nearest = NearestOther(scene.addedObjects, object);
    KeepShownShapes(scene, {scene.addedStates[object].id});
    RemoveAddedObject(scene, object);
    SelectAfterCurrent(scene, object, AddedObjectCount(scene), nearest);
}

void DeleteObjects(SceneRecord& scene, std::span<const ObjectRef> objects) {
    std::vector<ObjectId> ids;
    for (const ObjectRef object : objects) {
        if (ObjectExists(scene, object)) {
            ids.push_back(StateOf(scene, object).id);
        }
    }
    KeepShownShapes(scene, {ids.begin(), ids.end()});
    for (const ObjectId id : ids) {
        if (const std::optional<ObjectRef> object = FindObjectById(scene, id)) {
            DeleteObject(scene, WithoutMarker(scene, *object));
        }
    }
}

void DeleteAllWorldObjects(SceneRecord& scene) {
    ForgetMesh(scene, nullptr);
    scene.worldObjects.clear();
    scene.worldSkeletons.clear();
    scene.worldAnimated.clear();
    scene.worldStates.clear();
    scene.worldBoxes.reset();
    RenumberWorldObjects(scene, AllRemoved());
    FollowObjects(scene.keyframeTrack, AnimatedSceneOf(scene));
    assert(CheckScene(scene));
}

void DeleteAllAddedObjects(SceneRecord& scene) {
    ForgetMesh(scene, nullptr);
    scene.addedObjects.clear();
    scene.addedAnimated.clear();
    scene.addedProps.clear();
    scene.addedStates.clear();
    scene.editTargetAdded = false;
    RenumberAddedObjects(scene, AllRemoved());
    FollowObjects(scene.keyframeTrack, AnimatedSceneOf(scene));
    assert(CheckScene(scene));
}

void ReplaceWorldObject(SceneRecord& scene, int object, std::unique_ptr<Object3D> mesh) {
    if (!IsWorldObject(scene, object)) {
        return;
    }
    ForgetMesh(scene, scene.worldObjects[object].get());
    scene.worldObjects[object] = std::move(mesh);
    scene.worldBoxes.reset();
    WorldObjectState& state = scene.worldStates[object];
    state.keyBuffers.clear();
    for (auto* buffer :
         {&state.buffer, &state.shadowBuffer, &state.plainBuffer, &state.furtherBuffer,
          &state.pointCloudBuffer, &state.vegetalShadowBuffer, &state.emittanceBuffer}) {
        buffer->reset();
    }
    state.precalculated.reset();
    state.precalculatedBump.reset();
    state.springs.reset();
    state.cloneOcclusion = {};
    assert(CheckScene(scene));
}

void ReplaceAddedObject(SceneRecord& scene, int object, std::unique_ptr<Object3D> mesh) {
    if (!IsAddedObject(scene, object)) {
        return;
    }
    ForgetMesh(scene, scene.addedObjects[object].get());
    scene.addedObjects[object] = std::move(mesh);
    AddedObjectState& state = scene.addedStates[object];
    for (auto* buffer :
         {&state.buffer, &state.shadowBuffer, &state.deformableBuffer, &state.diffuseBuffer}) {
        buffer->reset();
    }
    state.cloneOcclusion = {};
    assert(CheckScene(scene));
}

void RestoreBaseAdded(SceneRecord& scene) {
    // From the end on: the objects that move have been looked at.
    for (int i = AddedObjectCount(scene) - 1; i >= 0; i--) {
        if (scene.addedStates[i].createdInRun) {
            DeleteAddedObject(scene, i);
        }
    }
}

void DeleteSceneLight(SceneRecord& scene, int light) {
    if (!IsSceneLight(scene, light)) {
        return;
    }
    const int last = scene.lightCount - 1;
    if (scene.device != nullptr) {
        RenderDevice& device = *scene.device;
        const DeviceLight moved = device.lights[last];
        DisableLight(device, last);
        DisableLight(device, light);
        device.lights[light] = moved;
        device.lights[light].active = false;
        if (moved.active && light != last) {
            EnableLight(device, light);
        }
        device.lightCount = last;
    }
    scene.lights[light] = std::move(scene.lights[last]);
    scene.lights[last] = {};
    scene.lightCount = last;
    for (const auto* table : {&scene.worldObjects, &scene.addedObjects}) {
        for (const auto& object : *table) {
            RemoveStoredLight(object->lightSlots, {light, last});
            RemoveStoredLight(object->secondLightSlots, {light, last});
        }
    }
}

void ReorderObjects(SceneRecord& scene, bool added, const std::vector<int>& order) {
    const int count = added ? AddedObjectCount(scene) : WorldObjectCount(scene);
    NewNumbers renumber = {std::vector<int>(count, -1)};
    for (size_t i = 0; i < order.size(); i++) {
        renumber.numbers[order[i]] = static_cast<int>(i);
    }
    if (order.size() < renumber.numbers.size()) {
        ForgetMesh(scene, nullptr);
    }
    FollowObjects(scene.keyframeTrack, AnimatedSceneOf(scene));
    if (added) {
        Reorder(scene.addedObjects, order);
        Reorder(scene.addedAnimated, order);
        Reorder(scene.addedProps, order);
        Reorder(scene.addedStates, order);
        Reorder(scene.keyframeTrack.addedObjects, order);
        RenumberAddedObjects(scene, renumber);
    } else {
        Reorder(scene.worldObjects, order);
        Reorder(scene.worldSkeletons, order);
        Reorder(scene.worldAnimated, order);
        Reorder(scene.worldStates, order);
        Reorder(scene.keyframeTrack.worldObjects, order);
        scene.worldBoxes.reset();
        RenumberWorldObjects(scene, renumber);
    }
    RenumberAllMarkers(scene, added, renumber);
    if (scene.editTargetAdded == added && !scene.vegetalEditMode) {
        std::ranges::for_each(scene.selectedObjectIndex, renumber);
    }
    assert(CheckScene(scene));
}

void MoveObjectInTable(SceneRecord& scene, ObjectRef object, int number) {
    if (!ObjectExists(scene, object) || !ObjectExists(scene, {object.added, number}) ||
        number == object.index) {
        return;
    }
    std::vector<int> order(object.added ? AddedObjectCount(scene) : WorldObjectCount(scene));
    std::iota(order.begin(), order.end(), 0);
    order.erase(order.begin() + object.index);
    order.insert(order.begin() + number, object.index);
    ReorderObjects(scene, object.added, order);
}

void CopyKeyframes(SceneRecord& scene, ObjectRef from, ObjectRef to) {
    KeyframeTrack& track = scene.keyframeTrack;
    FollowObjects(track, AnimatedSceneOf(scene));
    if (from.added && to.added) {
        track.addedObjects[to.index] = track.addedObjects[from.index];
    } else if (from.added) {
        ConvertTrack(track.addedObjects[from.index], track.worldObjects[to.index]);
    } else if (to.added) {
        ConvertTrack(track.worldObjects[from.index], track.addedObjects[to.index]);
    } else {
        track.worldObjects[to.index] = track.worldObjects[from.index];
    }
}

std::optional<ObjectRef> ConvertObject(SceneRecord& scene, ObjectRef object) {
    const int otherCount = object.added ? WorldObjectCount(scene) : AddedObjectCount(scene);
    if (!ObjectExists(scene, object) || otherCount >= maximumSceneObjects) {
        return std::nullopt;
    }
    // The track may not know the object yet, and takes its place from the mesh.
    FollowObjects(scene.keyframeTrack, AnimatedSceneOf(scene));
    std::unique_ptr<Object3D> mesh = TakeMesh(scene, object);
    ForgetOtherObjects(*mesh);
    const ObjectRef converted = {!object.added, AddObject(scene, !object.added, std::move(mesh))};
    HandOver(scene, object, converted);
    DeleteObject(scene, object);
    assert(CheckScene(scene));
    return converted;
}

std::optional<ObjectRef> ReplaceObjectsByMerged(SceneRecord& scene,
                                                std::span<const ObjectRef> objects,
                                                std::unique_ptr<Object3D> merged) {
    if (objects.empty() || !ObjectExists(scene, objects[0])) {
        return std::nullopt;
    }
    const ObjectRef first = objects[0];
    const ObjectId id = StateOf(scene, first).id;
    first.added ? ReplaceAddedObject(scene, first.index, std::move(merged))
                : ReplaceWorldObject(scene, first.index, std::move(merged));
    DeleteObjects(scene, objects.subspan(1));
    const int last = (first.added ? AddedObjectCount(scene) : WorldObjectCount(scene)) - 1;
    MoveObjectInTable(scene, *FindObjectById(scene, id), last);
    return FindObjectById(scene, id);
}

void ArrangeObjects(SceneRecord& scene, std::span<const ObjectId> world,
                    std::span<const ObjectId> added) {
    const std::unordered_map<ObjectId, ObjectRef> places = PlacesById(scene);
    std::unordered_map<ObjectId, std::unique_ptr<Object3D>> converted;
    for (const bool isAdded : {false, true}) {
        for (const ObjectId id : isAdded ? added : world) {
            const auto found = places.find(id);
            if (found != places.end() && found->second.added != isAdded) {
                converted[id] = TakeMesh(scene, found->second);
            }
        }
    }
    ArrangeTable(scene, false, world, places, converted);
    ArrangeTable(scene, true, added, places, converted);
}

void RenumberNavigationMarkers(SceneObjects& scene, int object) {
    if (!IsAddedObject(scene, object)) {
        return;
    }
    const int last = AddedObjectCount(scene) - 1;
    std::string& lastName = scene.addedObjects[last]->name;
    if (lastName == "NAVADD" + std::to_string(last)) { // it marks itself
        lastName = "TRASH";
        return;
    }
    RenumberMarkers(scene, MarkerPrefix(true), object, last);
}

void RenumberWorldNavigationMarkers(SceneObjects& scene, int object) {
    if (IsWorldObject(scene, object)) {
        RenumberMarkers(scene, MarkerPrefix(false), object, WorldObjectCount(scene) - 1);
    }
}

void HideMarkers(SceneObjects& scene) {
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        const std::string& name = scene.addedObjects[i]->name;
        const bool isTag = name == "TAG" && SourceOfInstance(scene, i) < 0;
        scene.addedStates[i].visible = !isTag && name.find("NAV") == std::string::npos;
    }
}

void SaveWorldStartTransforms(SceneRecord& scene) {
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        std::unique_ptr<WorldObjectState::Start>& start = scene.worldStates[i].start;
        start.reset();
        if (scene.worldSkeletons[i] != nullptr) {
            start = std::make_unique<WorldObjectState::Start>();
            const ObjectPlace place = PlaceOf(*scene.worldObjects[i]);
            start->position = place.position;
            start->rotation = place.rotation;
        }
    }
}

void ReplaceWorldSkeleton(SceneRecord& scene, int object, std::unique_ptr<Skeleton> skeleton) {
    if (!IsWorldObject(scene, object)) {
        return;
    }
    WorldObjectState::Start* start = scene.worldStates[object].start.get();
    if (start != nullptr && start->skeleton == nullptr) {
        start->skeleton = std::move(scene.worldSkeletons[object]);
        for (const ObjectVertex& vertex : scene.worldObjects[object]->vertices) {
            start->vertices.push_back({vertex.bones, vertex.weights});
        }
    }
    scene.worldSkeletons[object] = std::move(skeleton);
}

std::vector<int> RestoreWorldStartState(SceneRecord& scene) {
    std::vector<int> withoutBuffers;
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        const std::unique_ptr<WorldObjectState::Start> start =
            std::move(scene.worldStates[i].start);
        if (start == nullptr) {
            continue;
        }
        Object3D& object = *scene.worldObjects[i];
        PutObject(object, {start->position, start->rotation});
        if (start->skeleton == nullptr) {
            continue;
        }
        scene.worldSkeletons[i] = std::move(start->skeleton);
        // A script may have replaced the mesh, too.
        const size_t count = std::min(object.vertices.size(), start->vertices.size());
        for (size_t v = 0; v < count; v++) {
            object.vertices[v].bones = start->vertices[v].bones;
            object.vertices[v].weights = start->vertices[v].weights;
        }
        object.changed = true;
        scene.worldStates[i].buffer.reset();
        withoutBuffers.push_back(i);
    }
    return withoutBuffers;
}

void ReturnObjectsToStart(SceneRecord& scene) {
    const KeyframeTrack& track = scene.keyframeTrack;
    const auto putBack = [](Object3D& object, const auto& tracks, size_t i) {
        if (i < tracks.size()) {
            PutObject(object, tracks[i].start);
        }
    };
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        scene.worldStates[i].visible = true;
        scene.worldAnimated[i] = 1;
        putBack(*scene.worldObjects[i], track.worldObjects, i);
    }
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        scene.addedStates[i].visible = true;
        scene.addedAnimated[i] = 1;
        putBack(*scene.addedObjects[i], track.addedObjects, i);
    }
    scene.placementRotation = scene.placementTranslation = {};
    scene.placementMatrix = {};
}

void AssignLinkDepths(SceneRecord& scene) {
    const int count = AddedObjectCount(scene);
    std::vector<bool> follows(count), leads(count);
    for (const ObjectLink& link : scene.addedLinks) {
        if (IsAddedObject(scene, link.parent) && IsAddedObject(scene, link.child)) {
            leads[link.parent] = true;
            follows[link.child] = true;
        }
    }
    for (AddedObjectState& state : scene.addedStates) {
        state.linkDepth = 1;
    }
    for (int i = 0; i < count; i++) {
        if (!leads[i] || follows[i]) {
            continue;
        }
        const std::vector<int> depths = AssignLinkDepths(scene.addedLinks, count, i);
        for (int object = 0; object < count; object++) {
            if (depths[object] > 0 && scene.addedStates[object].linkDepth == 1) {
                scene.addedStates[object].linkDepth = depths[object] + 1;
            }
        }
    }
}

void UpdateSkeletonKeyExtents(SceneRecord& scene) {
    for (const std::unique_ptr<Skeleton>& skeleton : scene.worldSkeletons) {
        if (skeleton != nullptr) {
            ComputeKeyMaxTranslations(*skeleton);
        }
    }
}

void CopyObjectRadii(SceneRecord& scene) {
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        scene.worldStates[i].drawRadius = scene.worldObjects[i]->radius;
    }
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        const int source = SourceOfInstance(scene, i);
        scene.addedStates[i].drawRadius = scene.addedObjects[source >= 0 ? source : i]->radius;
    }
}
