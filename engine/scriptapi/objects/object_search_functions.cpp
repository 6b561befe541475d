// Which object is nearest to a point, how far objects are apart, and which stands in another.

#include "engine/mesh/transforms.h"
#include "engine/scene/room_lookups.h"
#include "engine/scene/scene_bounds.h"
#include "engine/scene/view_culling.h"
#include "engine/scriptapi/arguments/calculated_places.h"
#include "engine/scriptapi/arguments/object_fields.h"
#include "engine/scriptapi/objects/shown_meshes.h"

namespace {

Vec3 FieldPosition(const Object3D& object) {
    return FieldsOf(object).position;
}

// ---- The nearest added object

struct Search {
    bool (*isCandidate)(const Object3D&, uint8_t visible, const Vec3& point);
    Vec3 (*positionOf)(const Object3D&);
    float reach = 1000000;
};

bool IsShown(const Object3D&, uint8_t visible, const Vec3&) {
    return visible == 1;
}

// The point may be above its box.
bool IsShownAround(const Object3D& object, uint8_t visible, const Vec3& point) {
    return visible == 1 && IsOverBox(point, object.calcBox) &&
           point.y < CalculatedBoxOf(object).max.y;
}

bool IsHidden(const Object3D&, uint8_t visible, const Vec3&) {
    return visible == 0;
}

bool IsTagMarker(const Object3D& object, uint8_t, const Vec3&) {
    return object.name == "TAG";
}

constexpr Search shown = {IsShown, FieldPosition, 100000},
                 shownAround = {IsShownAround, StandingPosition};
constexpr Search hidden = {IsHidden, StandingPosition}, tagMarkers = {IsTagMarker, FieldPosition};

int FindNearest(SceneRecord& scene, const Search& search, const Vec3& point,
                std::span<const int> excluded = {}) {
    float nearest = search.reach;
    int found = -1;
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        const Object3D& object = *scene.addedObjects[i];
        const float distance = Vec3Length(search.positionOf(object) - point);
        if (distance < nearest &&
            search.isCandidate(object, VisibleByte(scene, scene.addedStates[i]), point) &&
            std::ranges::find(excluded, i) == excluded.end()) {
            nearest = distance;
            found = i;
        }
    }
    return found;
}

int32_t NearestShown(ScriptCall& call) {
    return FindNearest(CurrentScene(call), shown, VectorFrom(call, 0));
}

template <const Search& search>
int32_t NearestToPoint(ScriptCall& call) {
    UseCalculatedPlaces(*call.session, CurrentScene(call)); // for the boxes
    return FindNearest(CurrentScene(call), search, call.Vector(0));
}

// None of the objects that the arguments number counts.
template <const Search& search>
int32_t NearestToObject(ScriptCall& call) {
    const Object3D* start = FindAddedObject(call, 0);
    const std::array excluded = {call.Int(0), call.Int(1), call.count > 2 ? call.Int(2) : -1};
    return start != nullptr
               ? FindNearest(CurrentScene(call), search, search.positionOf(*start), excluded)
               : 0;
}

// ---- Rooms, distances and boxes

template <int (*find)(const SceneRecord&, const Vec3&)>
int32_t FindRoom(ScriptCall& call) {
    UseCalculatedPlaces(*call.session, CurrentScene(call));
    return find(CurrentScene(call), call.Vector(0));
}

float DistanceToPoint(ScriptCall& call) {
    const Object3D* object = FindAddedObject(call, 0);
    const Vec3 point = call.count == 2 ? call.Vector(1) : VectorFrom(call, 1);
    return object != nullptr ? Vec3Length(StandingPosition(*object) - point) : 0;
}

float DistanceBetween(ScriptCall& call) {
    const Object3D *a = FindAddedObject(call, 0), *b = FindAddedObject(call, 1);
    return a != nullptr && b != nullptr ? Vec3Length(StandingPosition(*a) - StandingPosition(*b))
                                        : 0;
}

template <ObjectFinder inner, ObjectFinder outer>
int32_t IsInside(ScriptCall& call) {
    UseCalculatedPlaces(*call.session, CurrentScene(call));
    const Object3D *a = inner(call, 0), *b = outer(call, 1);
    return a != nullptr && b != nullptr && IsObjectInsideBounds(*a, *b, 1);
}

constexpr ScriptHandler handlers[] = {
    {"addedCloserCoo", NearestShown},
    {"addedCloser", NearestToPoint<shownAround>},
    {"nonVisibleAddedCloser", NearestToPoint<hidden>},
    {"nonVisibleAddedCloserFind", NearestToObject<hidden>},
    {"addedTAGCloser", NearestToPoint<tagMarkers>},
    {"addedTAGCloserFind", NearestToObject<tagMarkers>},
    {"addedTAGCloserFind2", NearestToObject<tagMarkers>},
    {"worldCloser", FindRoom<FindWorldObjectAtPoint>},
    {"getWOInsider", FindRoom<FindWorldObjectInsider>},
    {"distanceToAdded", DistanceToPoint, 2},
    {"distanceToAdded", DistanceToPoint, 4},
    {"distanceAddedToAdded", DistanceBetween},
    {"isAddedInsideAdded", IsInside<AddedObjectAt, AddedObjectAt>},
    {"isAddedInsideWorld", IsInside<AddedObjectAt, WorldObjectAt>},
    {"isWorldInsideAdded", IsInside<WorldObjectAt, AddedObjectAt>},
    {"isWorldInsideWorld", IsInside<WorldObjectAt, WorldObjectAt>},
};

} // namespace

void BindObjectsObjectSearchFunctions(Session& session) {
    BindHandlers(session, handlers);
}
