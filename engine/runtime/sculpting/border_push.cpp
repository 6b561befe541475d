#include "engine/runtime/sculpting/border_push.h"

#include <algorithm>

#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/object3d.h"

void PushBorderVertices(Object3D& object, float offset) {
    if (!(offset >= TINY_EPSILON)) {
        return;
    }
    BuildFaceNeighbours(object);
    std::vector<Vec3> directions(object.vertices.size());
    for (const ObjectFace& face : object.faces) {
        const bool isAlone = std::ranges::max(face.neighbour) < 0;
        for (int edge = 0; edge < 3 && !isAlone; edge++) {
            if (face.neighbour[edge] < 0) {
                directions[Corner(face, (edge + 2) % 3)] = face.normal;
            }
        }
    }
    for (int i = 0; i < VertexCount(object); i++) {
        SetPosition(object.vertices[i], Position(object.vertices[i]) - directions[i] * offset);
    }
    object.changed = true;
}
