#include "engine/mesh/mapping.h"

#include <algorithm>

namespace {

// Tags the faces to map with their mark, or all with 1 when none is marked, and their vertices
// with 1; the others get 0.
void TagWorkingVertices(Object3D& object) {
    const bool anyMarked = std::any_of(object.faces.begin(), object.faces.end(),
                                       [](const ObjectFace& face) { return face.mark != 0; });
    for (ObjectVertex& vertex : object.vertices) {
        vertex.tag = 0;
    }
    for (ObjectFace& face : object.faces) {
        face.tag = anyMarked ? face.mark : 1;
        if (face.tag != 0) {
            for (int corner = 0; corner < 3; corner++) {
                object.vertices[Corner(face, corner)].tag = 1;
            }
        }
    }
}

template <typename Change>
void ChangeWorkingVertices(Object3D& object, Change change) {
    TagWorkingVertices(object);
    for (ObjectVertex& vertex : object.vertices) {
        if (vertex.tag != 0) {
            change(vertex);
        }
    }
}

} // namespace

void MapInvertU(Object3D& object) {
    ChangeWorkingVertices(object, [](ObjectVertex& vertex) { vertex.u = 1 - vertex.u; });
}

void MapInvertV(Object3D& object) {
    ChangeWorkingVertices(object, [](ObjectVertex& vertex) { vertex.v = 1 - vertex.v; });
}
