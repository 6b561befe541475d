#include "engine/mesh/flat_normals.h"

#include "engine/mesh/object3d.h"

void FlattenNormals(Object3D& object) {
    for (const ObjectFace& face : object.faces) {
        for (const int vertex : {face.n0, face.n1, face.n2}) {
            object.vertices[vertex].normal = face.normal;
        }
    }
}
