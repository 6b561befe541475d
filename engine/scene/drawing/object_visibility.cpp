#include "engine/scene/drawing/object_visibility.h"

#include <cmath>
#include <optional>
#include <span>
#include <utility>

#include "engine/mesh/transforms.h"
#include "engine/scene/daylight_tests.h"
#include "engine/scene/drawing/point_clouds.h"
#include "engine/scene/object_prefetch.h"
#include "engine/scene/posed_balls.h"
#include "engine/scene/room_lookups.h"
#include "engine/scene/scene_bounds.h"
#include "engine/scene/skinned_vertices.h"

namespace {

constexpr float enclosingReach = 1.1f; // of an object's radius
constexpr float carrierReach = 1.1f;   // of the range of the lamp that an object carries
constexpr float chestHeight = 0.5f;    // daylight is tested above the ground
constexpr std::string_view navigationName = "NAV";

// ---- Who is near

bool IsFigure(const SceneRecord& scene, int object) {
    return scene.worldSkeletons[object] != nullptr;
}

// The nearest objects whose reach a point is in, for the many points of a frame. The first is
// looked for among all: mostly it is the only one, since others stand in rooms or on ground.
class EnclosingObjects {
public:
    explicit EnclosingObjects(const SceneRecord& scene) : scene(scene) {}

    int FindWorldObject(const Vec3& point) {
        return FindNearest(scene.worldObjects, world, point,
                           [this](int i) { return IsFigure(scene, i); });
    }
    int FindAddedObject(const Vec3& point) {
        return FindNearest(scene.addedObjects, added, point, [](int) { return false; });
    }

private:
    using Objects = std::vector<std::unique_ptr<Object3D>>;
    struct Search {
        bool isFirst = true;
        std::optional<BoxTree> reaches;
    };

    static BoxTree SortByReach(const Objects& objects) {
        std::vector<PositionBox> reaches;
        for (const std::unique_ptr<Object3D>& object : objects) {
            const Vec3 place = StandingPosition(*object);
            reaches.push_back(WidenedBox({place, place}, enclosingReach * object->radius));
        }
        return BuildBoxTree(reaches);
    }

    template <typename Skip>
    static int FindNearest(const Objects& objects, Search& search, const Vec3& point, Skip skip) {
        int nearest = -1;
        float nearestDistance = 1e6f;
        const auto offer = [&](int i) {
            const Object3D& object = *objects[i];
            const float distance = Vec3Length(StandingPosition(object) - point);
            const bool isNearer =
                distance < nearestDistance || (distance == nearestDistance && i < nearest);
            if (isNearer && distance < enclosingReach * object.radius && !skip(i)) {
                nearest = i;
                nearestDistance = distance;
            }
        };
        if (std::exchange(search.isFirst, false)) {
            for (int i = 0; i < static_cast<int>(objects.size()); i++) {
                offer(i);
            }
            return nearest;
        }
        if (!search.reaches) {
            search.reaches = SortByReach(objects);
        }
        ForEachFaceInBounds(*search.reaches, {point, point}, offer);
        return nearest;
    }

    const SceneRecord& scene;
    Search world, added;
};

// ---- What is seen

// Returns the middle of what is seen of the object, if it is.
Vec3 CullAddedObject(SceneRecord& scene, const Viewpoint& view, int object) {
    const Object3D& mesh = *scene.addedObjects[object];
    AddedObjectState& state = scene.addedStates[object];
    const bool wasInView = state.inView;
    state.inView = state.inRange = false;
    if (state.leftOut || state.drawFlat || (!state.visible && !state.onlyShadow)) {
        return {};
    }

    const auto [place, radius] = StandingBall(scene, {true, object});
    const float range = scene.device != nullptr ? ViewRangeScale(*scene.device) : 1;
    const float farthest = range * view.zfar + 1.5f * radius;
    if (!(Vec3Length(place - view.eye) > farthest)) {
        if (mesh.name.starts_with(navigationName)) {
            state.inView =
                wasInView && IsShownInGroup(scene, mesh) && IsAddedObjectInView(view, object);
        } else {
            const bool isInCone = IsSphereInViewCone(view, place, radius);
            state.inView = isInCone && IsAddedObjectInView(view, object);
            state.inRange =
                (state.inView || !isInCone) && IsSphereInViewCone(view, place, 2 * radius);
        }
    }

    // Who stands in the light of the lamp that the object carries sees its light.
    const AttachedLight& lamp = state.attachedLights[0];
    if ((lamp.attenuation >= 0 || state.attachedLights[1].attenuation >= 0) &&
        Vec3Length(TranslationOf(mesh.placementMatrix) - view.eye) < carrierReach * lamp.range) {
        state.inView = state.inRange = true;
    }
    return place;
}

// ---- Light

bool IsShadeByObject(const SceneRecord& scene) {
    constexpr int mapsOnly = 2; // of shadersMethod
    return scene.shadersMethod[0] < mapsOnly;
}

void DropDaylight(ObjectLights& lights) {
    if (lights[0] == daylightNumber) {
        lights = {lights[1], lights[2], -1};
    }
}

// Whether the place is next to a room, not outside.
bool IsNearRoom(const SceneRecord& scene, EnclosingObjects& enclosing, const Vec3& place) {
    const int nearest = enclosing.FindWorldObject(place);
    return nearest >= 0 && scene.worldObjects[nearest]->status < exteriorStatus;
}

// Gives an added object its room and its lights. What rests keeps its room and its shade.
void LightAddedObject(const SceneRecord& scene, Object3D& mesh, AddedObjectState& state,
                      const Vec3& place) {
    FoundRoom& found = state.foundRoom;
    if (found.roomsVersion != scene.roomsVersion) {
        found = {.roomsVersion = scene.roomsVersion};
    }
    if (found.place != place) {
        found.room = FindWorldObjectInsider(scene, place);
        found.place = place;
    }
    mesh.worldIndex = state.room = found.room;
    state.lights = ChooseLights(scene, state.room, TakesDaylight(mesh), place);
    if (!TakesDaylight(mesh) || state.lights[0] != daylightNumber) {
        return;
    }
    if (found.shadePlace != TranslationOf(state.matrix)) {
        found.inShade = IsHiddenFromSun(scene, mesh, state.matrix);
        found.shadePlace = TranslationOf(state.matrix);
    }
    if (found.inShade) {
        DropDaylight(state.lights);
    }
}

// For the drawn objects that take daylight and have no room, in a world without exterior. One that
// stands away from all rooms makes an outside. Else the sun doesn't shine into gaps between rooms.
void LightObjectsBetweenRooms(SceneRecord& scene, EnclosingObjects& enclosing,
                              std::span<const int> objects) {
    const auto placeOf = [&scene](int i) { return StandingPosition(*scene.addedObjects[i]); };
    const auto isNearRoom = [&](int i) { return IsNearRoom(scene, enclosing, placeOf(i)); };
    const auto isNextToWorld = [&](int i) { return enclosing.FindWorldObject(placeOf(i)) >= 0; };
    if (std::ranges::all_of(objects, isNearRoom)) {
        for (const int object : objects) {
            DropDaylight(scene.addedStates[object].lights);
        }
    } else if (!scene.outdoorDaylight) {
        scene.outdoorDaylight = std::ranges::any_of(objects, isNextToWorld);
    }
}

void UpdateFigure(SceneRecord& scene, const Viewpoint& view, EnclosingObjects& enclosing,
                  int object) {
    Object3D& mesh = *scene.worldObjects[object];
    WorldObjectState& state = scene.worldStates[object];
    const auto [place, radius] = StandingBall(scene, {false, object});
    mesh.worldIndex = state.room = FindWorldObjectInsider(scene, place);
    state.inView = IsShown(state) && TestSphereOcclusion(view, place, radius);
    bool isOutside = state.room < 0 && !IsNearRoom(scene, enclosing, place);
    if (isOutside) {
        const int added = enclosing.FindAddedObject(place);
        isOutside = added < 0 || TakesDaylight(*scene.addedObjects[added]);
        scene.outdoorDaylight |= isOutside;
    }
    state.lights = ChooseLights(scene, state.room, isOutside, place);
}

// ---- Places

// World objects follow their position and rotation again, whatever matrix a script gave them: also
// those that aren't in view, or they would never come back.
Object3D& WorldObjectByFields(SceneRecord& scene, int object) {
    Object3D& mesh = *scene.worldObjects[object];
    mesh.placedByMatrix = false;
    return mesh;
}

void UpdateMatrix(Object3D& mesh, const Mat4& placement) {
    if (!mesh.placedByMatrix) {
        Mat4Multiply(mesh.placementMatrix, StandingPlacement(mesh), placement);
    }
}

// Whether any pass needs the place of an added object.
bool IsPlaced(const AddedObjectState& state) {
    return state.inView || state.inRange || state.drawFlat || state.onlyShadow ||
           state.attachedLights[0].attenuation > 0 || state.attachedLights[1].attenuation > 0;
}

// ---- All objects. Each is far from the next in memory, so one loop does all for it.

// What the world objects without bones are.
struct Outside {
    bool hasWorld = false;
    bool hasExterior = false;
};

Outside UpdateWorldObjects(SceneRecord& scene, const Viewpoint& view, EnclosingObjects& enclosing,
                           const Mat4& placement) {
    Outside outside;
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        FetchAhead<&Object3D::faces, &Object3D::x, &Object3D::placementMatrix,
                   &Object3D::placementRotation, &Object3D::calcBox, &Object3D::lightSlots>(
            scene.worldObjects, i);
        Object3D& mesh = WorldObjectByFields(scene, i);
        WorldObjectState& state = scene.worldStates[i];
        state.inRange = IsWorldObjectInView(view, i);
        if (IsFigure(scene, i)) {
            UpdateFigure(scene, view, enclosing, i);
        } else {
            outside.hasWorld = true;
            outside.hasExterior = outside.hasExterior || mesh.status == exteriorStatus;
            state.inView = state.inView && IsShown(state) && state.inRange;
            state.lights = IsPointCloud(mesh) // no lamps are stored for point clouds
                               ? SelectObjectLights(scene, nullptr, StandingPosition(mesh))
                               : FirstLightSlots(mesh);
        }
        if (state.inView || ThrowsShadowsUnseen(scene, i)) {
            UpdateMatrix(mesh, placement);
        }
        state.matrix = mesh.placementMatrix;
    }
    return outside;
}

// Returns the drawn ones that take daylight and have no room.
std::vector<int> UpdateAddedObjects(SceneRecord& scene, const Viewpoint& view,
                                    const Mat4& placement) {
    std::vector<int> withoutRoom;
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        FetchAhead<&Object3D::name, &Object3D::vertices, &Object3D::x, &Object3D::placementMatrix,
                   &Object3D::placementRotation, &Object3D::radius, &Object3D::boxMin,
                   &Object3D::boxCentre, &Object3D::keys, &Object3D::status2>(scene.addedObjects,
                                                                              i);
        FetchRecordAhead(scene.addedStates, i);
        Object3D& mesh = *scene.addedObjects[i];
        AddedObjectState& state = scene.addedStates[i];
        const Vec3 place = CullAddedObject(scene, view, i);
        if (IsPlaced(state)) {
            UpdateMatrix(mesh, placement);
        }
        state.matrix = mesh.placementMatrix;
        if (state.inView || state.inRange) { // also if only its shadow is drawn
            LightAddedObject(scene, mesh, state, place);
            if (state.room < 0 && TakesDaylight(mesh)) {
                withoutRoom.push_back(i);
            }
        }
    }
    return withoutRoom;
}

// How an object of a scene that is drawn inside another one stands in its world.
ObjectFrame PlaceInside(const Viewpoint& view, const SceneRecord& scene, ObjectRef object,
                        const Mat4& placement) {
    const SceneRecord& world = view.scene;
    const Object3D& mesh = ObjectOf(scene, object);
    ObjectFrame frame;
    Mat4Multiply(frame.matrix, StandingPlacement(mesh), placement);
    const PosedBall posed = BallOfObject(scene, object, frame.matrix);
    const PosedBall ball = HasPoses(scene, object) ? posed : BallOfBox(mesh, frame.matrix);
    const Vec3 place = posed.centre;
    frame.room = scene.virtualized ? -1 : FindWorldObjectInsider(world, place);
    frame.inView =
        StateOf(scene, object).visible && TestSphereOcclusion(view, ball.centre, ball.radius);
    frame.inRange = frame.inView;
    frame.lights = ChooseLights(world, frame.room, TakesDaylight(mesh), place);
    if (frame.lights[0] == daylightNumber && IsHiddenFromSun(world, mesh, frame.matrix)) {
        DropDaylight(frame.lights);
    }
    return frame;
}

} // namespace

void UpdateObjectVisibility(SceneRecord& scene, const Viewpoint& view) {
    scene.placedFor = nullptr;
    if (scene.isShadeByObject != IsShadeByObject(scene)) {
        scene.isShadeByObject = !scene.isShadeByObject;
        ForgetRooms(scene);
    }
    const Mat4 placement = PlacementOf(scene);
    EnclosingObjects enclosing(scene);
    scene.outdoorDaylight = false;
    const Outside outside = UpdateWorldObjects(scene, view, enclosing, placement);
    const std::vector<int> withoutRoom = UpdateAddedObjects(scene, view, placement);
    scene.outdoorDaylight |= outside.hasExterior || (!outside.hasWorld && !withoutRoom.empty());
    if (outside.hasWorld && !outside.hasExterior) {
        LightObjectsBetweenRooms(scene, enclosing, withoutRoom);
    }
}

void PlaceSecondaryScenes(ScenePass& pass, const Viewpoint& view) {
    if (pass.scene.isSecondaryScene) {
        return;
    }
    for (SecondaryScene* secondary : pass.scene.registeredSecondaryScenes) {
        SceneRecord& scene = *secondary->scene;
        ApplySecondarySceneView(*secondary);
        const Mat4 placement = PlacementOf(scene);
        const auto place = [&](bool added, std::vector<ObjectFrame>& placed) {
            placed.clear();
            for (ObjectRef object = {added, 0}; ObjectExists(scene, object); object.index++) {
                PoseFigure(scene, object);
                placed.push_back(PlaceInside(view, scene, object, placement));
            }
        };
        place(false, secondary->placedWorld);
        place(true, secondary->placedAdded);
        scene.placedFor = nullptr; // whoever draws the scene loads these places
    }
}

void PlaceWorldObjects(SceneRecord& scene, std::span<const int> objects) {
    const Mat4 placement = PlacementOf(scene);
    const Viewpoint view(scene);
    EnclosingObjects enclosing(scene);
    for (const int object : objects) {
        Object3D& mesh = WorldObjectByFields(scene, object);
        UpdateMatrix(mesh, placement);
        scene.worldStates[object].matrix = mesh.placementMatrix;
        if (IsFigure(scene, object)) {
            UpdateFigure(scene, view, enclosing, object);
        }
    }
}

void PlaceAddedObject(SceneRecord& scene, int object) {
    Object3D& mesh = *scene.addedObjects[object];
    AddedObjectState& state = scene.addedStates[object];
    UpdateMatrix(mesh, PlacementOf(scene));
    state.matrix = mesh.placementMatrix;
    const Vec3 place = StandingBall(scene, {true, object}).centre;
    mesh.worldIndex = state.room = FindWorldObjectInsider(scene, place);
    state.lights = ChooseLights(scene, state.room, TakesDaylight(mesh), place);
    if (state.lights[0] == daylightNumber && IsHiddenFromSun(scene, mesh, state.matrix)) {
        DropDaylight(state.lights);
    }
}

void UpdatePlacementMatrix(Object3D& object, const Mat4& base) {
    Mat4Multiply(object.placementMatrix, StandingPlacement(object), base);
    Mat4RotationPart(object.placementMatrix, object.placementRotation);
}

void UpdatePlacementMatrices(SceneRecord& scene, const Mat4& base) {
    for (const auto* table : {&scene.worldObjects, &scene.addedObjects}) {
        for (const auto& object : *table) {
            if (!object->placedByMatrix) {
                UpdatePlacementMatrix(*object, base);
            }
        }
    }
}

bool IsSphereInViewCone(const Viewpoint& view, const Vec3& centre, float radius) {
    if (view.scene.device == nullptr) {
        return true;
    }
    const RenderDevice& device = *view.scene.device;
    const Vec3 seen = Transformed(centre, view.matrix);
    const float reach = radius * ViewRangeScale(device) * view.scale;
    if (seen.z <= reach) {
        return seen.z >= -reach;
    }
    const float x = seen.x / seen.z, y = seen.y / seen.z, size = reach / seen.z;
    const float aspect = static_cast<float>(device.screenWidth) /
                         static_cast<float>(std::max(device.screenHeight, 1));
    // Tall windows show more, and so do games that choose their field of view.
    const Mat4& projection = device.projectionMatrix;
    Vec2 edge = {std::max({aspect, 1.0f, 1 / std::abs(projection[0])}),
                 std::max(1.0f, 1 / std::abs(projection[5]))};
    if (device.eyeFrustum) {
        const auto [left, right, up, down] = *device.eyeFrustum;
        edge = {std::max({edge.x, left, right}), std::max({edge.y, up, down})};
    }
    return std::abs(x) - size <= edge.x && std::abs(y) - size <= edge.y;
}

ObjectLights ChooseLights(const SceneRecord& scene, int room, bool takesDaylight,
                          const Vec3& place) {
    const bool hasRoom = IsWorldObject(scene, room);
    const ObjectLights stored = hasRoom ? StoredLightsOfRoom(scene, room) : ObjectLights();
    // A ground stores the sun and two lamps, which may be far from what stands on it.
    if (hasRoom && stored[0] != daylightNumber) {
        return scene.useStoredLights ? stored : SelectLightsInRoom(scene, stored, place);
    }
    const ObjectLights lights = SelectObjectLights(scene, nullptr, place);
    return hasRoom || takesDaylight ? lights : ObjectLights{lights[1], lights[2], -1};
}

bool IsHiddenFromSun(const SceneRecord& scene, const Object3D& mesh, const Mat4& matrix) {
    if (!IsShadeByObject(scene) || mesh.radius > largeRadius) {
        return false;
    }
    const Vec3 place = Transformed(mesh.boxCentre, matrix);
    return !IsPointInOpenSpace(scene, {place.x, place.y - chestHeight, place.z});
}

Mat4 AddedObjectMatrix(const SceneRecord& scene, int object) {
    const Object3D& mesh = *scene.addedObjects[object];
    if (mesh.placedByMatrix) {
        return mesh.placementMatrix;
    }
    Mat4 matrix;
    return Mat4Multiply(matrix, StandingPlacement(mesh), PlacementOf(scene));
}

Mat4 PlacementOf(const SceneRecord& scene) {
    return PlacementOf(SecondarySceneView{scene.placementRotation, scene.placementTranslation,
                                          scene.placementMatrix});
}

Mat4 PlacementOf(const SecondarySceneView& view) {
    Mat4 placement, result;
    Mat4RotateEulerDegreesVec(placement, view.placementRotation);
    Mat4TranslateVec(placement, view.placementTranslation);
    return Mat4Multiply(result, placement, view.placementMatrix);
}

bool IsShownInGroup(const SceneRecord& scene, const Object3D& object) {
    const bool isKnown = object.sceneId >= 0 && object.sceneId < 4 && scene.currentGroup >= 0 &&
                         scene.currentGroup < static_cast<int>(scene.partitionCells.size());
    return !isKnown || (scene.partitionCells[scene.currentGroup] >> object.sceneId & 1) != 0;
}
