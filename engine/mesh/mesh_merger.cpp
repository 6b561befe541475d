#include "engine/mesh/mesh_merger.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <limits>
#include <span>

#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/mesh_repair.h"
#include "engine/mesh/plane_index.h"

namespace {

// ---- Adding

// Expected sizes beyond this are left to the growth of the arrays.
constexpr int maximumReserve = 1'500'000;

// Large objects would otherwise be copied several times while the arrays grow.
void MakeRoom(MeshMerger& merger, const Object3D& object) {
    const auto makeRoom = [](auto& items, size_t more) {
        if (items.size() + more > items.capacity()) {
            items.reserve(std::max(items.size() + more, 2 * items.capacity()));
        }
    };
    makeRoom(merger.vertices, object.vertices.size());
    makeRoom(merger.faces, object.faces.size());
}

// A copy without what belongs to the place of the vertex in its old object.
ObjectVertex CopyVertex(const ObjectVertex& source, const Vec3& position, const Vec3& normal) {
    ObjectVertex vertex;
    SetPosition(vertex, position);
    vertex.normal = normal;
    vertex.u = source.u;
    vertex.v = source.v;
    vertex.weights = source.weights;
    vertex.bones = source.bones;
    vertex.tag = source.tag;
    vertex.keyFlag = source.keyFlag;
    vertex.group = source.group;
    return vertex;
}

ObjectFace CopyFace(const ObjectFace& source, int firstVertex, const Vec3& normal) {
    ObjectFace face;
    SetFaceIndices(face, source.n0 + firstVertex, source.n1 + firstVertex, source.n2 + firstVertex);
    face.normal = normal;
    face.tag = source.tag;
    face.map = source.map;
    face.nt = source.nt;
    face.nt2 = source.nt2;
    face.ref = source.ref;
    face.index = source.index;
    face.index2 = source.index2;
    return face;
}

// Adds groups of an object's faces, each with vertices of its own in the order of the object.
class FaceGroupAdder {
public:
    FaceGroupAdder(MeshMerger& merger, const Object3D& object)
        : merger(merger), object(object), newNumbers(object.vertices.size(), -1) {}

    // Returns the number of the group's first vertex.
    int Add(std::span<const int> faces) {
        const int firstVertex = static_cast<int>(merger.vertices.size());
        used.clear();
        for (const int face : faces) {
            for (int corner = 0; corner < 3; corner++) {
                const int vertex = Corner(object.faces[face], corner);
                if (newNumbers[vertex] < 0) {
                    newNumbers[vertex] = 0;
                    used.push_back(vertex);
                }
            }
        }
        std::sort(used.begin(), used.end());
        for (const int number : used) {
            newNumbers[number] = static_cast<int>(merger.vertices.size());
            const ObjectVertex& vertex = object.vertices[number];
            merger.vertices.push_back(CopyVertex(vertex, Position(vertex), vertex.normal));
        }
        for (const int number : faces) {
            const ObjectFace& source = object.faces[number];
            ObjectFace& face = merger.faces.emplace_back(CopyFace(source, 0, source.normal));
            SetFaceIndices(face, newNumbers[source.n0], newNumbers[source.n1],
                           newNumbers[source.n2]);
            face.mark = source.mark;
        }
        for (const int vertex : used) {
            newNumbers[vertex] = -1;
        }
        return firstVertex;
    }

private:
    MeshMerger& merger;
    const Object3D& object;
    std::vector<int> newNumbers; // of the object's vertices in the group at work; -1: not in it
    std::vector<int> used;
};

// ---- Searching

// Takes the faces into the index that were added since the last search.
void UpdateEdgeIndex(MeshMerger& merger) {
    FaceEdgeIndex& index = merger.edgeIndex;
    const size_t edgeCount = merger.faces.size() * 3;
    if (index.next.size() > edgeCount) {
        index = {};
    }
    for (size_t edge = index.next.size(); edge < edgeCount; edge++) {
        const size_t vertex = Corner(merger.faces[edge / 3], edge % 3);
        if (vertex >= index.first.size()) {
            const size_t count = std::max(vertex + 1, merger.vertices.size());
            index.first.resize(count, -1);
            index.last.resize(count, -1);
        }
        const int number = static_cast<int>(edge);
        int& last = index.last[vertex];
        (last < 0 ? index.first[vertex] : index.next[last]) = number;
        last = number;
        index.next.push_back(-1);
    }
}

// The first other face that has this edge the opposite way; -1: none.
int FindNeighbour(MeshMerger& merger, int face, int edge) {
    UpdateEdgeIndex(merger);
    const FaceEdgeIndex& index = merger.edgeIndex;
    const int a = Corner(merger.faces[face], edge);
    const int b = Corner(merger.faces[face], (edge + 1) % 3);
    if (b < 0 || b >= static_cast<int>(index.first.size())) {
        return -1;
    }
    for (int other = index.first[b]; other >= 0; other = index.next[other]) {
        if (other / 3 != face && Corner(merger.faces[other / 3], (other % 3 + 1) % 3) == a) {
            return other / 3;
        }
    }
    return -1;
}

} // namespace

void MeshMergerInit(MeshMerger& merger, int expectedVertices, int expectedFaces) {
    merger = {};
    merger.vertices.reserve(std::clamp(expectedVertices, 0, maximumReserve));
    merger.faces.reserve(std::clamp(expectedFaces, 0, maximumReserve));
}

void ClearMeshMerger(MeshMerger& merger) {
    merger.vertices.clear();
    merger.faces.clear();
    merger.edgeIndex.first.clear();
    merger.edgeIndex.last.clear();
    merger.edgeIndex.next.clear();
}

void MeshMergerAddObject(MeshMerger& merger, const Object3D& object) {
    assert(IsSoundMesh(object));
    const int firstVertex = static_cast<int>(merger.vertices.size());
    MakeRoom(merger, object);
    for (const ObjectVertex& vertex : object.vertices) {
        merger.vertices.push_back(CopyVertex(vertex, Position(vertex), vertex.normal));
    }
    for (const ObjectFace& face : object.faces) {
        merger.faces.push_back(CopyFace(face, firstVertex, face.normal));
    }
}

void MeshMergerAddObjectWorld(MeshMerger& merger, const Object3D& object) {
    assert(IsSoundMesh(object));
    const int firstVertex = static_cast<int>(merger.vertices.size());
    MakeRoom(merger, object);
    for (const ObjectVertex& vertex : object.vertices) {
        merger.vertices.push_back(CopyVertex(vertex, vertex.calcPosition, vertex.calcNormal));
    }
    for (const ObjectFace& face : object.faces) {
        merger.faces.push_back(CopyFace(face, firstVertex, face.calcNormal));
        merger.faces.back().mark = face.mark;
    }
}

int MeshMergerAddObjectTransformed(MeshMerger& merger, const Object3D& object, const Mat4& matrix) {
    assert(IsSoundMesh(object));
    const int firstVertex = static_cast<int>(merger.vertices.size());
    Mat4 rotation;
    Mat4RotationPart(matrix, rotation);
    for (const ObjectVertex& vertex : object.vertices) {
        merger.vertices.push_back(CopyVertex(vertex, Transformed(Position(vertex), matrix),
                                             Transformed(vertex.normal, rotation)));
        merger.vertices.back().group = 0;
    }
    for (const ObjectFace& face : object.faces) {
        merger.faces.push_back(CopyFace(face, firstVertex, Transformed(face.normal, rotation)));
        merger.faces.back().mark = face.mark;
    }
    return static_cast<int>(merger.faces.size());
}

void MeshMergerAddObjectByPlanes(MeshMerger& merger, const Object3D& object) {
    assert(AllCornersExist(object));
    const PlaneIndex planes(object, TINY_EPSILON);
    FaceGroupAdder adder(merger, object);
    std::vector<bool> done(object.faces.size(), false);
    std::vector<int> group;
    for (int seed = 0; seed < FaceCount(object); seed++) {
        if (done[seed]) {
            continue;
        }
        done[seed] = true;
        group.assign(1, seed);
        planes.ForEachInPlane(seed, [&](int face) {
            if (!done[face]) {
                done[face] = true;
                group.push_back(face);
            }
        });
        std::sort(group.begin(), group.end());
        adder.Add(group);
    }
}

void MeshMergerAddObjectPerFace(MeshMerger& merger, const Object3D& object) {
    assert(IsSoundMesh(object));
    FaceGroupAdder adder(merger, object);
    for (int face = 0; face < FaceCount(object); face++) {
        const int firstVertex = adder.Add({&face, 1});
        const std::span<ObjectVertex> vertices = std::span(merger.vertices).subspan(firstVertex);
        float smallestU = std::numeric_limits<float>::max();
        float smallestV = smallestU;
        for (const ObjectVertex& vertex : vertices) {
            smallestU = std::min(smallestU, vertex.u);
            smallestV = std::min(smallestV, vertex.v);
        }
        for (ObjectVertex& vertex : vertices) {
            vertex.u -= std::trunc(smallestU) + 1;
            vertex.v -= std::trunc(smallestV) + 1;
        }
    }
}

void MeshMergerBuildNeighbours(MeshMerger& merger) {
    constexpr int notSearched = -2;
    for (ObjectFace& face : merger.faces) {
        face.neighbour.fill(notSearched);
    }
    for (int number = 0; number < static_cast<int>(merger.faces.size()); number++) {
        ObjectFace& face = merger.faces[number];
        for (int edge = 0; edge < 3; edge++) {
            if (face.neighbour[edge] != notSearched) {
                continue;
            }
            face.neighbour[edge] = FindNeighbour(merger, number, edge);
            if (face.neighbour[edge] < 0) {
                continue;
            }
            // Link back from the same edge, the last one if a flat face has it twice.
            ObjectFace& other = merger.faces[face.neighbour[edge]];
            for (int otherEdge = 2; otherEdge >= 0; otherEdge--) {
                if (Corner(other, otherEdge) == Corner(face, (edge + 1) % 3) &&
                    Corner(other, (otherEdge + 1) % 3) == Corner(face, edge)) {
                    other.neighbour[otherEdge] = number;
                    break;
                }
            }
        }
    }
}

void MeshMergerFloodTagCoplanar(MeshMerger& merger, int face, int referenceFace, int tag) {
    if (tag == 0) {
        return;
    }
    const Vec3 normal = merger.faces[referenceFace].normal;
    std::vector<int> open = {face};
    while (!open.empty()) {
        const int number = open.back();
        open.pop_back();
        if (number < 0) {
            continue;
        }
        ObjectFace& next = merger.faces[number];
        if (next.tag == 0 && Vec3Dot(next.normal, normal) > 1 - SMALL_EPSILON) {
            next.tag = tag;
            open.insert(open.end(), next.neighbour.begin(), next.neighbour.end());
        }
    }
}

std::unique_ptr<Object3D> MeshMergerToObject(const MeshMerger& merger) {
    auto object = std::make_unique<Object3D>();
    object->vertices = merger.vertices;
    object->faces = merger.faces;
    assert(AllCornersExist(*object)); // also of the faces that callers have added
    return object;
}
