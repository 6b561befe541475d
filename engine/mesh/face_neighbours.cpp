#include "engine/mesh/face_neighbours.h"

#include <algorithm>

namespace {

// The faces around each vertex, in increasing order: those of vertex v stand from first[v] to
// first[v + 1].
struct VertexFaces {
    std::vector<int> first;
    std::vector<int> faces;
};

VertexFaces ListFacesOfVertices(const Object3D& object) {
    VertexFaces lists;
    lists.first.assign(object.vertices.size() + 2, 0);
    for (const ObjectFace& face : object.faces) {
        for (int corner = 0; corner < 3; corner++) {
            lists.first[Corner(face, corner) + 2]++;
        }
    }
    for (size_t i = 2; i < lists.first.size(); i++) {
        lists.first[i] += lists.first[i - 1];
    }
    lists.faces.resize(object.faces.size() * 3);
    for (int i = 0; i < FaceCount(object); i++) {
        for (int corner = 0; corner < 3; corner++) {
            lists.faces[lists.first[Corner(object.faces[i], corner) + 1]++] = i;
        }
    }
    lists.first.pop_back();
    return lists;
}

bool UsesVertex(const ObjectFace& face, int vertex) {
    return face.n0 == vertex || face.n1 == vertex || face.n2 == vertex;
}

} // namespace

void BuildFaceNeighbours(Object3D& object) {
    object.hasNeighbours = true;
    const VertexFaces lists = ListFacesOfVertices(object);
    for (int i = 0; i < FaceCount(object); i++) {
        ObjectFace& face = object.faces[i];
        for (int edge = 0; edge < 3; edge++) {
            int a = Corner(face, edge);
            int b = Corner(face, (edge + 1) % 3);
            if (lists.first[b + 1] - lists.first[b] < lists.first[a + 1] - lists.first[a]) {
                std::swap(a, b);
            }
            face.neighbour[edge] = -1;
            for (int at = lists.first[a]; at < lists.first[a + 1]; at++) {
                const int other = lists.faces[at];
                if (other != i && UsesVertex(object.faces[other], b)) {
                    face.neighbour[edge] = other;
                    break;
                }
            }
        }
    }
}
