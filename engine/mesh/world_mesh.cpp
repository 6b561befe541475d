#include "engine/mesh/world_mesh.h"

#include <algorithm>
#include <cassert>

#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/object3d.h"

namespace {

Vec3 Smallest(const Vec3& a, const Vec3& b) {
    return {std::min(a.x, b.x), std::min(a.y, b.y), std::min(a.z, b.z)};
}

Vec3 Largest(const Vec3& a, const Vec3& b) {
    return {std::max(a.x, b.x), std::max(a.y, b.y), std::max(a.z, b.z)};
}

WorldFace PlaceFace(const Vec3& a, const Vec3& b, const Vec3& c) {
    WorldFace face;
    face.corners = {a, b, c};
    face.normal = Cross(c - a, b - a);
    Vec3Normalize(face.normal);
    face.boxMin = Smallest(a, Smallest(b, c));
    face.boxMax = Largest(a, Largest(b, c));
    face.centre = (a + b + c) * (1 / 3.0f);
    for (const Vec3& corner : face.corners) {
        face.radius = std::max(face.radius, Vec3Length(corner - face.centre));
    }
    return face;
}

} // namespace

void PlaceWorldMesh(WorldMesh& mesh, const Object3D& object, const Mat4& matrix, bool blendKeys) {
    assert(IsSoundMesh(object));
    const int keys = KeyCount(object);
    const bool blend = blendKeys && keys > 0;
    const int key1 = blend ? std::clamp(object.physicsKey1, 0, keys - 1) : 0;
    const int key2 = blend ? std::clamp(object.physicsKey2, 0, keys - 1) : 0;
    mesh.vertices.resize(object.vertices.size());
    for (size_t i = 0; i < object.vertices.size(); i++) {
        Vec3 position = Position(object.vertices[i]);
        if (blend) {
            const Vec3& from = object.keys[key1].vertices[i].position;
            position =
                from + (object.keys[key2].vertices[i].position - from) * object.physicsKeyBlend;
        }
        mesh.vertices[i] = Transformed(position, matrix);
    }
    mesh.boxMin = mesh.boxMax = mesh.vertices.empty() ? Vec3{} : mesh.vertices[0];
    for (const Vec3& vertex : mesh.vertices) {
        mesh.boxMin = Smallest(mesh.boxMin, vertex);
        mesh.boxMax = Largest(mesh.boxMax, vertex);
    }
    mesh.faces.resize(object.faces.size());
    for (size_t i = 0; i < object.faces.size(); i++) {
        const ObjectFace& face = object.faces[i];
        mesh.faces[i] =
            PlaceFace(mesh.vertices[face.n0], mesh.vertices[face.n1], mesh.vertices[face.n2]);
    }
}
