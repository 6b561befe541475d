#include "engine/modeller/mapping/kept_normals.h"

#include <cassert>
#include <exception>

#include "engine/mesh/object3d.h"
#include "engine/mesh/vertex_places.h"
#include "platform/jobs/run_in_memory.h"

namespace {

// For each vertex the first one at its place with the same normal.
std::vector<int> FindSharers(const Object3D& object) {
    constexpr float sameNormal = 0.9999f; // cosine
    std::vector<int> sharers = FindVertexPlaces(object);
    std::vector<int> next(sharers.size(), -1); // at the same place, with another normal
    for (int i = 0; i < VertexCount(object); i++) {
        int& first = sharers[i];
        const Vec3& normal = object.vertices[i].normal; // of unused vertices it is zero
        while (first != i && object.vertices[first].normal != normal &&
               !(Vec3Dot(object.vertices[first].normal, normal) > sameNormal)) {
            next[first] = next[first] < 0 ? i : next[first];
            first = next[first];
        }
    }
    return sharers;
}

template <class Vertex>
void Share(const std::vector<std::array<int, 3>>& groups, size_t groupCount,
           const std::vector<ObjectFace>& faces, std::vector<Vertex>& vertices) {
    assert(groups.size() == faces.size());
    std::vector<Vec3> normals(groupCount);
    for (size_t i = 0; i < faces.size(); i++) {
        for (int corner = 0; corner < 3; corner++) {
            normals[groups[i][corner]] += vertices[Corner(faces[i], corner)].normal;
        }
    }
    for (size_t i = 0; i < faces.size(); i++) {
        for (int corner = 0; corner < 3; corner++) {
            Vec3 normal = normals[groups[i][corner]];
            if (Vec3Normalize(normal) > 0) {
                vertices[Corner(faces[i], corner)].normal = normal;
            }
        }
    }
}

} // namespace

KeptNormals::KeptNormals(Object3D& object) : object(object), groupCount(object.vertices.size()) {
    const std::vector<int> sharers = FindSharers(object);
    groups.reserve(object.faces.size());
    for (const ObjectFace& face : object.faces) {
        groups.push_back({sharers[face.n0], sharers[face.n1], sharers[face.n2]});
    }
}

KeptNormals::~KeptNormals() {
    if (std::uncaught_exceptions() > 0) { // no memory for the map: the object may be in disorder
        return;
    }
    // Without memory for them the seams show.
    static_cast<void>(RunInMemory([&] {
        Share(groups, groupCount, object.faces, object.vertices);
        for (VertexKey& key : object.keys) {
            Share(groups, groupCount, object.faces, key.vertices);
        }
    }));
}
