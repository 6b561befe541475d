#include "engine/geometry/followed_surface.h"

#include <cassert>

#include "engine/geometry/point_tree.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/object3d.h"

namespace {

// For each vertex of the part the nearest one of the mesh; none: there is none.
std::vector<int> FindNearestVertices(const Object3D& part, const Object3D& mesh) {
    std::vector<Vec3> places;
    places.reserve(mesh.vertices.size());
    for (const ObjectVertex& vertex : mesh.vertices) {
        places.push_back(Position(vertex));
    }
    const NearestPointTree tree(places);
    std::vector<int> nearest;
    for (const ObjectVertex& vertex : part.vertices) {
        nearest.push_back(tree.Nearest(Position(vertex)));
    }
    return nearest;
}

} // namespace

void FollowBones(Object3D& part, const Object3D& mesh) {
    const std::vector<int> nearest = FindNearestVertices(part, mesh);
    for (int i = 0; i < VertexCount(part); i++) {
        if (nearest[i] >= 0) {
            part.vertices[i].bones = mesh.vertices[nearest[i]].bones;
            part.vertices[i].weights = mesh.vertices[nearest[i]].weights;
        }
    }
}

void FollowKeys(Object3D& part, const Object3D& mesh) {
    assert(HasWholeKeys(part) && HasWholeKeys(mesh));
    if (part.keys.size() >= mesh.keys.size()) {
        return;
    }
    const std::vector<int> nearest = FindNearestVertices(part, mesh);
    for (size_t k = part.keys.size(); k < mesh.keys.size(); k++) {
        VertexKey& key = part.keys.emplace_back();
        key.name = mesh.keys[k].name;
        for (int i = 0; i < VertexCount(part); i++) {
            const ObjectVertex& vertex = part.vertices[i];
            const int other = nearest[i];
            const Vec3 move =
                other >= 0 ? mesh.keys[k].vertices[other].position - Position(mesh.vertices[other])
                           : Vec3();
            key.vertices.push_back({Position(vertex) + move, vertex.normal});
        }
    }
}
