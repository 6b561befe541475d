#include "engine/modeller/mapping/kept_normals.h"

#include <cassert>
#include <exception>

#include "engine/mesh/object3d.h"
#include "engine/mesh/vertex_places.h"
#include "platform/jobs/run_in_memory.h"

namespace {

// By face, for each corner the first vertex at its place with the same normal. Vertices without a
// normal share none.
template <class Vertex>
std::vector<std::array<int, 3>> FindSharers(const std::vector<ObjectFace>& faces,
                                            const std::vector<Vertex>& vertices,
                                            std::vector<int> places) {
    constexpr float sameNormal = 0.9999f;     // cosine
    std::vector<int> next(places.size(), -1); // at the same place, with another normal
    for (int i = 0; i < std::ssize(places); i++) {
        int& first = places[i];
        const Vec3& normal = vertices[i].normal;
        if (!(Vec3LengthSquared(normal) > 0)) {
            first = i;
        }
        while (first != i && vertices[first].normal != normal &&
               !(Vec3Dot(vertices[first].normal, normal) > sameNormal)) {
            next[first] = next[first] < 0 ? i : next[first];
            first = next[first];
        }
    }
    std::vector<std::array<int, 3>> sharers;
    sharers.reserve(faces.size());
    for (const ObjectFace& face : faces) {
        sharers.push_back({places[face.n0], places[face.n1], places[face.n2]});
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
    const std::vector<int> places = FindVertexPlaces(object);
    groups = FindSharers(object.faces, object.vertices, places);
    for (const VertexKey& key : object.keys) {
        groupsOfKeys.push_back(FindSharers(object.faces, key.vertices, places));
    }
}

KeptNormals::~KeptNormals() {
    if (std::uncaught_exceptions() > 0) { // no memory for the map: the object may be in disorder
        return;
    }
    // Without memory for them the seams show.
    static_cast<void>(RunInMemory([&] {
        Share(groups, groupCount, object.faces, object.vertices);
        assert(groupsOfKeys.size() == object.keys.size());
        for (size_t i = 0; i < object.keys.size(); i++) {
            Share(groupsOfKeys[i], groupCount, object.faces, object.keys[i].vertices);
        }
    }));
}
