#include "engine/mesh/shape_hash.h"

#include <bit>

#include "engine/mesh/object3d.h"
#include "platform/basics/hash.h"

uint64_t HashShape(const Object3D& mesh) {
    uint64_t hash = HashNumbers(mesh.vertices.size(), mesh.faces.size());
    for (const ObjectVertex& v : mesh.vertices) {
        for (const float value : {v.x, v.y, v.z, v.u, v.v}) {
            hash = HashNumbers(hash, std::bit_cast<uint32_t>(value));
        }
    }
    for (const ObjectFace& face : mesh.faces) {
        hash = HashNumbers(hash, face.n0, face.n1, face.n2);
    }
    return hash;
}
