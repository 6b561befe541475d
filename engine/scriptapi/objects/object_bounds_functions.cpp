// How large objects are: their boxes, radii and lowest points.

#include "engine/mesh/measures.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"
#include "engine/scriptapi/arguments/calculated_places.h"
#include "engine/scriptapi/objects/shown_meshes.h"

namespace {

// What an object without vertices gives.
constexpr float emptyBox = 10000, emptyBoxWithSize = 10000000;

// The corners go into the arguments from `first` on, and the size into a third one if there is one.
template <class Points, class PositionOf>
int32_t GiveBox(const ScriptCall& call, int first, const Points& points, PositionOf positionOf) {
    const bool withSize = call.count > first + 2;
    const Vec3 empty = Vec3{1, 1, 1} * (withSize ? emptyBoxWithSize : emptyBox);
    Vec3 min = points.empty() ? empty : positionOf(points[0]), max = points.empty() ? -empty : min;
    for (const auto& point : points) {
        const Vec3 p = positionOf(point);
        min = {std::min(min.x, p.x), std::min(min.y, p.y), std::min(min.z, p.z)};
        max = {std::max(max.x, p.x), std::max(max.y, p.y), std::max(max.z, p.z)};
    }
    call.SetVector(first, min);
    call.SetVector(first + 1, max);
    if (withSize) {
        call.SetVector(first + 2, max - min);
    }
    return 0;
}

template <ObjectFinder find>
int32_t GetStoredBox(ScriptCall& call) {
    const Object3D* object = find(call, 0);
    return object != nullptr ? GiveBox(call, 1, object->vertices,
                                       [](const ObjectVertex& v) { return Position(v); })
                             : 0;
}

template <ObjectFinder calculate>
int32_t GetCalculatedBox(ScriptCall& call) {
    const Object3D* object = calculate(call, 0);
    return object != nullptr
               ? GiveBox(call, 1, object->vertices, std::mem_fn(&ObjectVertex::calcPosition))
               : 0;
}

template <ObjectFinder find>
int32_t GetKeyBox(ScriptCall& call) {
    const Object3D* object = find(call, 0);
    const VertexKey* key = object != nullptr ? FindVertexKey(call, 1, *object) : nullptr;
    return key != nullptr ? GiveBox(call, 2, key->vertices, std::mem_fn(&KeyVertex::position)) : 0;
}

template <ObjectFinder find, bool anew>
float GetRadius(ScriptCall& call) {
    Object3D* object = find(call, 0);
    if (object != nullptr && anew) {
        object->radius = ObjectRadius(*object);
    }
    return object != nullptr ? CachedRadius(*object) : 0;
}

template <ObjectFinder find>
float GetLowestY(ScriptCall& call) {
    const Object3D* object = find(call, 0);
    return object != nullptr ? std::max(MaxVertexY(*object), -emptyBox) : 0;
}

template <ObjectFinder find>
float GetLowestYBetweenKeys(ScriptCall& call) {
    const Object3D* object = find(call, 0);
    if (object == nullptr) {
        return 0;
    }
    const VertexKey *a = ElementAt(call, 1, object->keys), *b = ElementAt(call, 2, object->keys);
    float lowest = -emptyBox;
    for (size_t i = 0; a != nullptr && b != nullptr && i < a->vertices.size(); i++) {
        const float from = a->vertices[i].position.y;
        lowest = std::max(lowest, from + (b->vertices[i].position.y - from) * call.Float(3));
    }
    return lowest;
}

// The searches for the closest vertex are exact and need no preparing.
template <ObjectFinder find>
int32_t PrepareSearches(ScriptCall& call) {
    find(call, 0);
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"worldGetBounds", GetCalculatedBox<FindCalculatedWorldMesh>},
    {"worldGetBaseBounds", GetStoredBox<FindWorldMesh>},
    {"worldGetBaseKeyBounds", GetKeyBox<FindWorldMesh>},
    {"addedGetBounds", GetCalculatedBox<FindCalculatedAddedMesh>},
    {"addedGetBaseBounds", GetStoredBox<FindAddedMesh>},
    {"addedGetBaseKeyBounds", GetKeyBox<FindAddedMesh>},
    {"getAddedBounds", GetStoredBox<FindAddedMesh>},
    {"boundingsWorld", GetStoredBox<FindWorldMesh>},
    {"boundingsWorldCalc", GetCalculatedBox<FindCalculatedWorldMesh>},
    {"boundingsAdded", GetStoredBox<FindAddedMesh>},
    {"boundingsAddedCalc", GetCalculatedBox<FindCalculatedAddedMesh>},
    {"radius", GetRadius<FindWorldMesh, false>},
    {"radiusCalc", GetRadius<FindWorldMesh, true>},
    {"radiusAdded", GetRadius<FindAddedMesh, false>},
    {"radiusAddedCalc", GetRadius<FindAddedMesh, true>},
    {"getWorldMaxY", GetLowestY<FindWorldMesh>, 1},
    {"getAddedMaxY", GetLowestY<FindAddedMesh>, 1},
    {"getWorldDistanceToGround", GetLowestY<FindWorldMesh>},
    {"getAddedDistanceToGround", GetLowestY<FindAddedMesh>},
    {"getWorldMaxY", GetLowestYBetweenKeys<FindWorldMesh>, 4},
    {"getAddedMaxY", GetLowestYBetweenKeys<FindAddedMesh>, 4},
    {"setWorldPrecalc", PrepareSearches<FindWorldObject>},
    {"setWorldPrecalcCalc", PrepareSearches<FindWorldObject>},
    {"setAddedPrecalc", PrepareSearches<FindAddedObject>},
    {"setAddedPrecalcCalc", PrepareSearches<FindAddedObject>},
};

} // namespace

void BindObjectsObjectBoundsFunctions(Session& session) {
    BindHandlers(session, handlers);
}
