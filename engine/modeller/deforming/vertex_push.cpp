#include "engine/modeller/deforming/vertex_push.h"

#include <algorithm>
#include <cassert>
#include <vector>

#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"

PushStroke BeginPushStroke(const Object3D& object) {
    assert(!IsLeftAsleep(object));
    std::vector<Vec3> positions(object.vertices.size());
    std::ranges::transform(object.vertices, positions.begin(), Position);
    const std::vector<int> scopes(positions.size());
    PushStroke stroke;
    stroke.places = FindSharedPlaces(positions, scopes);
    stroke.atPlace = GroupNumbers(stroke.places.placeOf, VertexCount(object));
    return stroke;
}

bool PushVerticesAlongNormals(Object3D& object, const PushStroke& stroke, const Vec3& centre,
                              float radius, float strength) {
    const SharedPlaces& places = stroke.places;
    if (places.placeOf.size() != object.vertices.size()) {
        return false;
    }
    TransformObjectVertices(object);
    const auto moveAll = [&](int place, const Vec3& way) {
        for (const int vertex : stroke.atPlace[place]) {
            SetPosition(object.vertices[vertex], Position(object.vertices[vertex]) + way);
        }
    };
    bool isAnyNear = false;
    for (int i = 0; i < VertexCount(object); i++) {
        const float distance = Vec3Length(object.vertices[i].calcPosition - centre);
        if (!(distance < radius)) {
            continue;
        }
        isAnyNear = true;
        const Vec3 way = object.vertices[i].normal * ((1 - distance / radius) * strength);
        const int place = places.placeOf[i];
        moveAll(place, way);
        if (!places.near.items.empty()) {
            for (const int other : places.near[place]) {
                moveAll(other, way);
            }
        }
    }
    object.changed = true;
    return isAnyNear;
}
