#include "engine/mesh/facing_side.h"

#include <cassert>

#include "engine/mesh/face_neighbours.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/object3d.h"

void FloodMarkFacingSide(Object3D& object, int face, int reference, int mark) {
    assert(IsSoundMesh(object));
    const std::vector<FaceNeighbours> neighbours = FindNeighbourFaces(object);
    const Vec3 side = object.faces[reference].normal;
    std::vector<char> isReached(object.faces.size());
    std::vector<int> waiting = {face};
    while (!waiting.empty()) {
        const int current = waiting.back();
        waiting.pop_back();
        object.faces[current].mark = static_cast<int16_t>(mark);
        for (const int next : neighbours[current]) {
            if (next >= 0 && !isReached[next] && object.faces[next].mark == 0 &&
                Vec3Dot(object.faces[next].normal, side) > 0) {
                isReached[next] = true;
                waiting.push_back(next);
            }
        }
    }
}
