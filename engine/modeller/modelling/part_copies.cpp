#include "engine/modeller/modelling/part_copies.h"

#include <algorithm>
#include <array>
#include <cassert>
#include <map>
#include <numeric>

#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/modeller/mapping/map_parts.h"

namespace {

// Adds copies of these vertices, the first of them selected, and returns the first one's number.
int AddVertexCopies(Object3D& object, const std::vector<int>& copied) {
    assert(HasWholeKeys(object) && AreBelow(copied, VertexCount(object)));
    const int count = VertexCount(object);
    std::vector<int> vertices(count);
    std::iota(vertices.begin(), vertices.end(), 0);
    vertices.insert(vertices.end(), copied.begin(), copied.end());
    Object3D taken;
    CopyVertices(taken, object, vertices);
    object.vertices = std::move(taken.vertices);
    object.keys = std::move(taken.keys);
    object.hasNeighbours = false; // faces may take the copies
    for (int i = 0; i < VertexCount(object); i++) {
        object.vertices[i].keyFlag = i >= count ? 1 : 0;
    }
    object.changed = true;
    return count;
}

std::vector<int> SelectedVertices(const Object3D& object) {
    std::vector<int> selected;
    for (int i = 0; i < VertexCount(object); i++) {
        if (object.vertices[i].keyFlag != 0) {
            selected.push_back(i);
        }
    }
    return selected;
}

// Adds copies of the vertices of the faces that are selected. copyOf gets their numbers.
bool CopyVerticesOfFaces(Object3D& object, std::vector<int>& copyOf) {
    copyOf.assign(object.vertices.size(), -1);
    std::vector<int> copied;
    for (const ObjectFace& face : object.faces) {
        for (int corner = 0; corner < 3 && face.mark != 0; corner++) {
            copyOf[Corner(face, corner)] = 0;
        }
    }
    for (int i = 0; i < VertexCount(object); i++) {
        if (copyOf[i] == 0) {
            copyOf[i] = VertexCount(object) + static_cast<int>(copied.size());
            copied.push_back(i);
        }
    }
    if (copied.empty()) {
        return false;
    }
    AddVertexCopies(object, copied);
    return true;
}

void AddFaceCopies(Object3D& object, const std::vector<int>& copyOf, bool turned) {
    assert(AreBelowOrNone(copyOf, VertexCount(object)));
    const int count = FaceCount(object);
    for (int i = 0; i < count; i++) {
        if (object.faces[i].mark == 0) {
            continue;
        }
        ObjectFace copy = object.faces[i];
        object.faces[i].mark = 0;
        copy.tag = 0;
        copy.neighbour = {-1, -1, -1};
        if (turned) {
            std::swap(copy.n1, copy.n2);
            std::swap(copy.map[1], copy.map[2]);
        }
        SetFaceIndices(copy, copyOf[copy.n0], copyOf[copy.n1], copyOf[copy.n2]);
        object.faces.push_back(copy);
    }
    ComputeVertexNormals(object);
    object.changed = true;
}

// The normal of the plane through the centre and the first edge of a face that is selected.
Vec3 NormalThroughSelection(const Object3D& object, const Vec3& centre) {
    for (const ObjectFace& face : object.faces) {
        for (int edge = 0; edge < 3; edge++) {
            const ObjectVertex& a = object.vertices[Corner(face, edge)];
            const ObjectVertex& b = object.vertices[Corner(face, (edge + 1) % 3)];
            if (a.keyFlag == 0 || b.keyFlag == 0) {
                continue;
            }
            Vec3 normal = Cross(Position(a) - centre, Position(b) - centre);
            if (Vec3Length(normal) <= TINY_EPSILON) {
                // A straight row: the plane stands on the surface.
                normal = Cross(Position(b) - Position(a), face.normal);
            }
            Vec3Normalize(normal);
            return normal;
        }
    }
    return {};
}

// ---- Bridges

using Chain = std::vector<int>; // vertices

// The rows of open edges between selected vertices, along their faces. Those that close are left
// out.
std::vector<Chain> FindSelectedChains(const Object3D& object) {
    const std::unique_ptr<Object3D> copy = DuplicateObject3D(object);
    BuildFaceNeighboursWelded(*copy);
    std::map<int, int> next;
    std::vector<char> isEnd(object.vertices.size());
    for (const ObjectFace& face : copy->faces) {
        for (int edge = 0; edge < 3; edge++) {
            const int a = Corner(face, edge), b = Corner(face, (edge + 1) % 3);
            if (face.neighbour[edge] < 0 && object.vertices[a].keyFlag != 0 &&
                object.vertices[b].keyFlag != 0) {
                next.emplace(a, b);
                isEnd[b] = 1;
            }
        }
    }
    std::vector<Chain> chains;
    for (int start = 0; start < VertexCount(object); start++) {
        if (isEnd[start] != 0 || !next.contains(start)) {
            continue;
        }
        Chain& chain = chains.emplace_back(Chain{start});
        for (auto found = next.find(start); found != next.end(); found = next.find(chain.back())) {
            chain.push_back(found->second);
            next.erase(found);
        }
    }
    return chains;
}

} // namespace

bool DuplicateSelectedVertices(Object3D& object) {
    const std::vector<int> selected = SelectedVertices(object);
    if (selected.empty()) {
        return false;
    }
    AddVertexCopies(object, selected);
    return true;
}

bool DispatchSelectedVertices(Object3D& object) {
    const std::vector<int> selected = SelectedVertices(object);
    if (selected.empty()) {
        return false;
    }
    std::vector<char> isTaken(object.vertices.size());
    std::vector<int> copied;
    int next = VertexCount(object);
    for (ObjectFace& face : object.faces) {
        for (int corner = 0; corner < 3; corner++) {
            int& vertex = Corner(face, corner);
            if (object.vertices[vertex].keyFlag == 0) {
                continue;
            }
            if (isTaken[vertex] != 0) {
                copied.push_back(vertex);
                vertex = next++;
            } else {
                isTaken[vertex] = 1;
            }
        }
    }
    AddVertexCopies(object, copied);
    for (const int vertex : selected) {
        object.vertices[vertex].keyFlag = 1;
    }
    ComputeVertexNormals(object);
    return true;
}

bool DoubleSelectedVertices(Object3D& object) {
    const std::vector<int> selected = SelectedVertices(object);
    Vec3 centre;
    for (const int vertex : selected) {
        centre += Position(object.vertices[vertex]) * (1.0f / static_cast<float>(selected.size()));
    }
    const Vec3 normal = NormalThroughSelection(object, centre);
    if (normal == Vec3()) {
        return false;
    }
    const int first = VertexCount(object);
    std::vector<int> copyOf(first, -1);
    for (size_t i = 0; i < selected.size(); i++) {
        copyOf[selected[i]] = first + static_cast<int>(i);
    }
    for (ObjectFace& face : object.faces) {
        const auto [a, b, c] = FaceCorners(object, face);
        const bool isAbove = Vec3Dot((a + b + c) * (1.0f / 3) - centre, normal) >= 0;
        const bool touches = std::max({copyOf[face.n0], copyOf[face.n1], copyOf[face.n2]}) >= 0;
        face.mark = isAbove && touches ? 1 : 0;
    }
    AddVertexCopies(object, selected);
    for (ObjectFace& face : object.faces) {
        for (int corner = 0; corner < 3 && face.mark != 0; corner++) {
            int& vertex = Corner(face, corner);
            vertex = copyOf[vertex] >= 0 ? copyOf[vertex] : vertex;
        }
    }
    ComputeVertexNormals(object);
    return true;
}

bool DuplicateSelectedFaces(Object3D& object) {
    std::vector<int> copyOf;
    if (!CopyVerticesOfFaces(object, copyOf)) {
        return false;
    }
    AddFaceCopies(object, copyOf, false);
    return true;
}

bool DoubleSelectedFaces(Object3D& object) {
    std::vector<int> copyOf;
    if (!CopyVerticesOfFaces(object, copyOf)) {
        return false;
    }
    AddFaceCopies(object, copyOf, true);
    return true;
}

bool DetachFullySelectedFaces(Object3D& object) {
    int taken = 0;
    std::vector<char> isTaken;
    for (const ObjectFace& face : object.faces) {
        const bool isSelected = object.vertices[face.n0].keyFlag != 0 &&
                                object.vertices[face.n1].keyFlag != 0 &&
                                object.vertices[face.n2].keyFlag != 0;
        isTaken.push_back(isSelected ? 1 : 0);
        taken += isSelected ? 1 : 0;
    }
    if (taken == 0 || taken == FaceCount(object)) {
        return false;
    }
    for (int i = 0; i < FaceCount(object); i++) {
        object.faces[i].mark = isTaken[i];
    }
    DetachMarkedFaces(object);
    ComputeVertexNormals(object);
    return true;
}

bool RemoveDanglingFaces(Object3D& object) {
    const std::unique_ptr<Object3D> copy = DuplicateObject3D(object);
    BuildFaceNeighboursWelded(*copy);
    std::vector<ObjectFace> kept;
    for (int i = 0; i < FaceCount(object); i++) {
        if (std::ranges::count(copy->faces[i].neighbour, -1) < 2) {
            kept.push_back(object.faces[i]);
        }
    }
    if (kept.empty() || kept.size() == object.faces.size()) {
        return false;
    }
    object.faces = std::move(kept);
    object.booleanSource = nullptr; // it still has the others
    object.hasNeighbours = false;
    CompactObjectVertices(object);
    ComputeVertexNormals(object);
    object.changed = true;
    return true;
}

std::unique_ptr<Object3D> BridgeSelectedBorderChains(const Object3D& object) {
    std::vector<Chain> chains = FindSelectedChains(object);
    if (chains.size() != 2) {
        return nullptr;
    }
    // Two borders that face each other run in opposite directions.
    Chain &first = chains[0], &second = chains[1];
    std::ranges::reverse(second);
    const auto distance = [&](int a, int b) {
        return Vec3Length(Position(object.vertices[a]) - Position(object.vertices[b]));
    };

    std::vector<int> vertices = first;
    vertices.insert(vertices.end(), second.begin(), second.end());
    auto bridge = std::make_unique<Object3D>();
    CopyVertices(*bridge, object, vertices);
    const auto countA = static_cast<int>(first.size()), countB = static_cast<int>(second.size());
    for (int a = 0, b = 0; a + 1 < countA || b + 1 < countB;) {
        const bool stepsOnFirst =
            b + 1 == countB || (a + 1 < countA && distance(first[a + 1], second[b]) <=
                                                      distance(first[a], second[b + 1]));
        ObjectFace& face = bridge->faces.emplace_back();
        if (stepsOnFirst) {
            SetFaceIndices(face, a + 1, a, countA + b);
            a++;
        } else {
            SetFaceIndices(face, countA + b, countA + b + 1, a);
            b++;
        }
        face.nt = object.faces.front().nt;
        for (int corner = 0; corner < 3; corner++) {
            const ObjectVertex& vertex = bridge->vertices[Corner(face, corner)];
            face.map[corner] = {vertex.u, vertex.v};
        }
    }
    for (ObjectVertex& vertex : bridge->vertices) {
        vertex.keyFlag = 0;
    }
    ComputeVertexNormals(*bridge);
    assert(IsSoundMesh(*bridge));
    return bridge;
}
