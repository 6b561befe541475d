#include "engine/modeller/selecting/brush_region.h"

#include <algorithm>
#include <cassert>
#include <cmath>

#include "engine/mesh/bounding_tree.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/object3d.h"

namespace {

Vec3 UnitNormal(const ObjectFace& face) {
    Vec3 normal = face.normal;
    Vec3Normalize(normal);
    return normal;
}

struct BrushFlood {
    const Object3D& object;
    const BrushRegionOptions& options;

    bool IsNear(int vertex) const {
        return Vec3Length(Position(object.vertices[vertex]) - options.centre) < options.radius;
    }
    bool MayTake(const ObjectFace& face) const;
    bool IsPassable(int from, int to) const;
};

bool BrushFlood::MayTake(const ObjectFace& face) const {
    constexpr float leastAcross = 0.5f;
    const Vec3 normal = UnitNormal(face);
    if (options.viewWay && options.side * Vec3Dot(*options.viewWay, normal) > 0) {
        return false;
    }
    if (options.mainAxis && std::abs(Vec3Dot(*options.mainAxis, normal)) < leastAcross) {
        return false;
    }
    return IsNear(face.n0) || IsNear(face.n1) || IsNear(face.n2);
}

// The edge between them is nearly flat, or bent inwards.
bool BrushFlood::IsPassable(int from, int to) const {
    constexpr float flat = 0.9985f, flatWithAxis = 0.99f, inFront = 1e-5f;
    const ObjectFace &start = object.faces[from], &face = object.faces[to];
    const Vec3 normal = UnitNormal(start);
    if (options.crossesSharpEdges ||
        Vec3Dot(normal, UnitNormal(face)) > (options.mainAxis ? flatWithAxis : flat)) {
        return true;
    }
    const auto edge = std::ranges::find(face.neighbour, from);
    if (edge == face.neighbour.end()) {
        return false; // where more than two faces meet
    }
    const int opposite = Corner(face, static_cast<int>(edge - face.neighbour.begin() + 2) % 3);
    const Vec3 way = Position(object.vertices[opposite]) - Position(object.vertices[start.n0]);
    return options.side * Vec3Dot(way, normal) > inFront;
}

// Also of faces that the flood didn't reach.
void AddCornersOfFacesAround(const Object3D& object, std::vector<int>& vertices) {
    std::vector<bool> isReached(object.vertices.size());
    for (const int vertex : vertices) {
        isReached[vertex] = true;
    }
    for (const ObjectFace& face : object.faces) {
        if (isReached[face.n0] || isReached[face.n1] || isReached[face.n2]) {
            vertices.insert(vertices.end(), {face.n0, face.n1, face.n2});
        }
    }
}

} // namespace

std::vector<int> FindBrushVertices(const Object3D& object, int face,
                                   const BrushRegionOptions& options) {
    assert(object.hasNeighbours && IsSoundMesh(object) && std::fabs(options.side) == 1);
    const BrushFlood flood = {object, options};
    std::vector<bool> isTaken(object.faces.size());
    std::vector<int> faces = {face}, vertices;
    isTaken[face] = true;
    for (size_t i = 0; i < faces.size(); i++) {
        for (const int next : object.faces[faces[i]].neighbour) {
            if (next >= 0 && !isTaken[next] && flood.MayTake(object.faces[next]) &&
                flood.IsPassable(faces[i], next)) {
                isTaken[next] = true;
                faces.push_back(next);
            }
        }
    }
    for (const int taken : faces) {
        for (int corner = 0; corner < 3; corner++) {
            const int vertex = Corner(object.faces[taken], corner);
            if (options.takesWholeFaces || flood.IsNear(vertex)) {
                vertices.push_back(vertex);
            }
        }
    }
    if (options.mainAxis) {
        AddCornersOfFacesAround(object, vertices);
    }
    std::ranges::sort(vertices);
    vertices.erase(std::ranges::unique(vertices).begin(), vertices.end());
    return vertices;
}

std::unique_ptr<BoundingTreeNode> BoxOfSelectedVertices(const Object3D& object) {
    Object3D selected;
    selected.vertices = object.vertices;
    for (const ObjectFace& face : object.faces) {
        if (object.vertices[face.n0].keyFlag != 0 || object.vertices[face.n1].keyFlag != 0 ||
            object.vertices[face.n2].keyFlag != 0) {
            selected.faces.push_back(face);
            selected.faces.back().tag = 0;
        }
    }
    return selected.faces.empty() ? nullptr : ComputeTaggedFacesBox(selected, 0);
}

void PaintBoneWeight(ObjectVertex& vertex, int bone, float amount) {
    assert(amount >= 0 && amount <= 1);
    constexpr float nothing = 1e-5f;
    if (vertex.bones[0] == bone) {
        vertex.bones[1] = vertex.weights[1] < nothing ? 0 : vertex.bones[1];
        return;
    }
    vertex.weights[0] = std::max(vertex.weights[0] - amount, 0.0f);
    vertex.weights[1] = std::min(vertex.weights[1] + amount, 1.0f);
    vertex.bones[1] = static_cast<uint16_t>(bone);
    if (vertex.weights[0] < vertex.weights[1]) {
        std::swap(vertex.weights[0], vertex.weights[1]);
        std::swap(vertex.bones[0], vertex.bones[1]);
    }
}
