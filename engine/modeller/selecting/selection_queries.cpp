#include "engine/modeller/selecting/selection_queries.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <numeric>

#include "engine/mesh/mesh_repair.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/packed_mesh.h"
#include "engine/mesh/transforms.h"
#include "engine/mesh/vertex_places.h"
#include "engine/mesh/weld.h"

namespace {

bool Coincide(const Vec3& a, const Vec3& b, float distance) {
    return Vec3LengthSquared(a - b) < distance * distance;
}

} // namespace

void ClearObjectSelection(Object3D& object) {
    for (ObjectVertex& vertex : object.vertices) {
        vertex.tag = vertex.keyFlag = 0;
    }
    for (ObjectFace& face : object.faces) {
        face.tag = face.mark = 0;
    }
}

void SelectCoincidentVertices(Object3D& target, Object3D& source) {
    TransformObjectVertices(target);
    TransformObjectVertices(source);
    std::vector<Vec3> points;
    for (const ObjectVertex& vertex : source.vertices) {
        if (vertex.keyFlag != 0 && !std::isnan(Vec3LengthSquared(vertex.calcPosition))) {
            points.push_back(vertex.calcPosition);
        }
    }

    // Sorted along their longest axis, only a few are near enough to be compared.
    const auto axis = points.empty() ? &Vec3::x : LongestAxis(FindPositionBox(points));
    std::ranges::sort(points, {}, axis);
    const float reach = LooseWeldDistance(target);
    for (ObjectVertex& vertex : target.vertices) {
        const Vec3& place = vertex.calcPosition;
        vertex.keyFlag =
            std::any_of(std::ranges::lower_bound(points, place.*axis - reach, {}, axis),
                        std::ranges::upper_bound(points, place.*axis + reach, {}, axis),
                        [&](const Vec3& point) { return Coincide(point, place, reach); });
    }
}

bool IsBorderEdge(const Object3D& object, const Vec3& a, const Vec3& b, int faceIndex) {
    std::vector<int> faces(object.faces.size());
    std::iota(faces.begin(), faces.end(), 0);
    return IsBorderEdge(object, a, b, faceIndex, faces);
}

bool IsBorderEdge(const Object3D& object, const Vec3& a, const Vec3& b, int faceIndex,
                  std::span<const int> faces) {
    constexpr float oppositeCosine = -0.99f;
    const float length = Vec3Length(b - a);
    const float distance = std::min(std::sqrt(TINY_EPSILON), 0.1f * length); // of short edges
    const auto runsBack = [&](const Vec3& p, const Vec3& q) {
        if (!Coincide(p, a, distance) && !Coincide(p, b, distance) && !Coincide(q, a, distance) &&
            !Coincide(q, b, distance)) {
            return false;
        }
        const float otherLength = Vec3Length(q - p);
        return otherLength > TINY_EPSILON &&
               Vec3Dot(b - a, q - p) < oppositeCosine * length * otherLength;
    };
    return length <= TINY_EPSILON || std::ranges::none_of(faces, [&](int i) {
               const auto [p0, p1, p2] = FaceCorners(object, object.faces[i]);
               return i != faceIndex && (runsBack(p0, p1) || runsBack(p1, p2) || runsBack(p2, p0));
           });
}

FacesAtPlaces::FacesAtPlaces(const Object3D& object, float placeSize) {
    assert(placeSize > 0 && AllCornersExist(object));
    WeldRules rules;
    rules.distanceSquared = placeSize * placeSize;
    places = FindWeldTargets(object, rules);
    std::vector<int> placeOfCorner;
    for (const ObjectFace& face : object.faces) {
        placeOfCorner.insert(placeOfCorner.end(),
                             {places[face.n0], places[face.n1], places[face.n2]});
    }
    corners = GroupNumbers(placeOfCorner, VertexCount(object));
}

std::vector<int> FacesAtPlaces::AtEither(int a, int b) const {
    std::vector<int> faces;
    for (const int vertex : {a, b}) {
        for (const int corner : corners[places[vertex]]) {
            faces.push_back(corner / 3);
        }
    }
    return faces;
}
