// Where objects stand.
//
// An object has a position and a rotation, or is placed by a matrix, which then holds alone.
// Reading gives the position and the rotation in both cases.

#include "engine/animation/keyframe_track.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"
#include "engine/scene/secondary_scene.h"
#include "engine/scriptapi/arguments/object_fields.h"
#include "engine/scriptapi/arguments/scene_arguments.h"

namespace {

constexpr ObjectFinder world = FindWorldObject;
constexpr ObjectFinder added = FindAddedObject;

enum class Value { Position, Rotation };
constexpr Value position = Value::Position;
constexpr Value rotation = Value::Rotation;

// What places the object after a change.
enum class PlacedBy { Same, Fields, Matrix };
constexpr PlacedBy same = PlacedBy::Same;
constexpr PlacedBy fields = PlacedBy::Fields;
constexpr PlacedBy matrix = PlacedBy::Matrix;

void PlaceByMatrix(Object3D& object) {
    object.placementMatrix = StandingPlacement(object);
    object.placedByMatrix = true;
}

int32_t SetPlace(Object3D* object, Value kind, const Vec3& value, PlacedBy placedBy) {
    if (object == nullptr) {
        return 0;
    }
    const bool wasByMatrix = object->placedByMatrix;
    ObjectPlace place = FieldsOf(*object); // games put up again what has fallen by moving it
    if (kind == Value::Rotation && placedBy != same) {
        place.position = StandingPosition(*object); // but who turns an object doesn't move it
    }
    (kind == Value::Position ? place.position : place.rotation) = value;
    PutObject(*object, place);
    object->placedByMatrix = placedBy == same && wasByMatrix;
    if (placedBy == matrix) {
        PlaceByMatrix(*object);
    }
    return 0;
}

// ---- Handlers

template <ObjectFinder find, auto field>
float Get(ScriptCall& call) {
    const Object3D* object = find(call, 0);
    return object != nullptr ? object->*field : 0;
}

template <ObjectFinder find, Value kind>
int32_t GetVector(ScriptCall& call) {
    if (const Object3D* object = find(call, 0)) {
        const ObjectPlace place = FieldsOf(*object);
        call.SetVector(1, kind == Value::Position ? place.position : place.rotation);
    }
    return 0;
}

template <ObjectFinder find, Value kind, PlacedBy placedBy>
int32_t Set(ScriptCall& call) {
    return SetPlace(find(call, 0), kind, {call.Float(1), call.Float(2), call.Float(3)}, placedBy);
}

template <ObjectFinder find, Value kind>
int32_t SetVector(ScriptCall& call) {
    return SetPlace(find(call, 0), kind, call.Vector(1), fields);
}

// Back to where it stands in the editor.
template <ObjectFinder find, auto KeyframeTrack::*tracks, PlacedBy placedBy>
int32_t SetStart(ScriptCall& call) {
    Object3D* object = find(call, 0);
    const auto& starts = call.session->scenes->mainScene->keyframeTrack.*tracks;
    const auto number = static_cast<size_t>(call.Int(0));
    if (object != nullptr && number < starts.size()) {
        SetPlace(object, position, starts[number].start.position, placedBy);
        SetPlace(object, rotation, starts[number].start.rotation, placedBy);
    }
    return 0;
}

int32_t PutAtOther(ScriptCall& call) {
    Object3D* object = FindAddedObject(call, 0);
    if (const Object3D* other = object != nullptr ? FindAddedObject(call, 1) : nullptr) {
        PutObjectWhere(*object, *other);
        PlaceByMatrix(*object);
    }
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"setObjectAddedToAdded", PutAtOther},
    {"getX", Get<world, &Object3D::x>},
    {"getY", Get<world, &Object3D::y>},
    {"getZ", Get<world, &Object3D::z>},
    {"getRX", Get<world, &Object3D::rx>},
    {"getRY", Get<world, &Object3D::ry>},
    {"getRZ", Get<world, &Object3D::rz>},
    {"getAddX", Get<added, &Object3D::x>},
    {"getAddY", Get<added, &Object3D::y>},
    {"getAddZ", Get<added, &Object3D::z>},
    {"getAddRX", Get<added, &Object3D::rx>},
    {"getAddRY", Get<added, &Object3D::ry>},
    {"getAddRZ", Get<added, &Object3D::rz>},

    {"getWorldXYZ", GetVector<world, position>},
    {"getWorldRXYZ", GetVector<world, rotation>},
    {"getAddedXYZ", GetVector<added, position>},
    {"getAddedRXYZ", GetVector<added, rotation>},

    {"setXYZ", Set<world, position, same>},
    {"setRXYZ", Set<world, rotation, same>},
    {"setAddedXYZ", Set<added, position, fields>},
    {"setAddedRXYZ", Set<added, rotation, fields>},
    {"setObjectPosition", Set<world, position, matrix>},
    {"setObjectRotation", Set<world, rotation, matrix>},
    {"setObjectAddedPosition", Set<added, position, matrix>},
    {"setObjectAddedRotation", Set<added, rotation, matrix>},

    {"setWorldVectorXYZ", SetVector<world, position>},
    {"setWorldVectorRXYZ", SetVector<world, rotation>},
    {"setAddedVectorXYZ", SetVector<added, position>},
    {"setAddedVectorRXYZ", SetVector<added, rotation>},

    {"setObjectStartPosition", SetStart<world, &KeyframeTrack::worldObjects, same>},
    {"setObjectAddedStartPosition", SetStart<added, &KeyframeTrack::addedObjects, matrix>},
};

} // namespace

void BindObjectsObjectPlaceFunctions(Session& session) {
    BindHandlers(session, handlers);
}
