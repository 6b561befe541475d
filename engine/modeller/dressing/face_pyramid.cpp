#include "engine/modeller/dressing/face_pyramid.h"

#include <algorithm>
#include <cassert>

#include "engine/mesh/corner_maps.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/ray_tests.h"
#include "platform/basics/random.h"

namespace {

// A new vertex between the corner and the point, by how near it is to the point. Keys follow.
int AddBetween(Object3D& object, int corner, const Vec3& point, Vec2 map, float part) {
    const int added = AppendVertexCopy(object, corner);
    ObjectVertex& vertex = object.vertices[added];
    const Vec3 shift = (point - Position(vertex)) * part;
    SetPosition(vertex, Position(vertex) + shift);
    vertex.u += (map.x - vertex.u) * part;
    vertex.v += (map.y - vertex.v) * part;
    vertex.keyFlag = 1;
    for (VertexKey& key : object.keys) {
        key.vertices[added].position += shift;
    }
    return added;
}

} // namespace

void SplitFaceIntoPyramid(Object3D& object, const FacePyramid& options) {
    assert(IsSoundMesh(object) && options.face >= 0 && options.face < FaceCount(object));
    constexpr int chances = 17, leastPercent = 100;
    constexpr float footOfRadius = 0.125f;
    const ObjectFace face = object.faces[options.face];
    const std::array<int, 3> corners = {face.n0, face.n1, face.n2};
    const Vec2 map = FaceMapAtPoint(object, options.face, options.point);
    const float foot = footOfRadius * ObjectRadius(object);
    for (ObjectVertex& vertex : object.vertices) {
        vertex.tag = vertex.keyFlag = 0;
    }
    const int apex =
        AddBetween(object, face.n0, options.point + face.normal * options.height, map, 1);
    std::array<int, 3> base;
    for (int i = 0; i < 3; i++) {
        const int chance = options.random != nullptr ? NextRandom(*options.random) % chances : 0;
        const float limit = static_cast<float>(leastPercent + chance) * foot / leastPercent;
        const float distance = Vec3Length(Position(object.vertices[corners[i]]) - options.point);
        base[i] = AddBetween(object, corners[i], options.point, map,
                             distance > limit ? 1 - limit / distance : 0);
    }

    std::vector<std::array<int, 3>> parts;
    for (int i = 0; i < 3; i++) {
        const int next = (i + 1) % 3;
        parts.push_back({corners[i], corners[next], base[i]});
        parts.push_back({base[i], corners[next], base[next]});
        parts.push_back({apex, base[i], base[next]});
    }
    object.faces.erase(object.faces.begin() + options.face);
    object.hasNeighbours = false;
    for (const auto& [a, b, c] : parts) {
        ObjectFace part;
        part.nt = face.nt;
        SetFaceIndices(part, a, b, c);
        object.faces.push_back(part);
    }
    for (ObjectFace& each : object.faces) {
        each.tag = each.mark = 0;
    }
    ComputeVertexNormals(object);
    object.changed = true;
}
