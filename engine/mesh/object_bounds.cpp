#include "engine/mesh/object_bounds.h"

#include <algorithm>
#include <cassert>

#include "engine/mesh/object3d.h"
#include "engine/mesh/object_swap.h"
#include "engine/mesh/packed_mesh.h"
#include "engine/mesh/transforms.h"

namespace {

constexpr float far = 10000000;
constexpr ObjectBounds emptyBounds = {{far, far, far}, {-far, -far, -far}};

void Enclose(ObjectBounds& box, const Vec3& p) {
    box.min = {std::min(box.min.x, p.x), std::min(box.min.y, p.y), std::min(box.min.z, p.z)};
    box.max = {std::max(box.max.x, p.x), std::max(box.max.y, p.y), std::max(box.max.z, p.z)};
}

ObjectBounds WorldBounds(Object3D& object, bool onlySelected) {
    EnsureObjectLoaded(object);
    TransformObjectVertices(object);
    ObjectBounds box = emptyBounds;
    for (const ObjectVertex& vertex : object.vertices) {
        if (!onlySelected || vertex.keyFlag != 0) {
            Enclose(box, vertex.calcPosition);
        }
    }
    return box;
}

} // namespace

ObjectBounds ComputeObjectLocalBounds(Object3D& object) {
    EnsureObjectLoaded(object);
    return VertexBounds(object);
}

ObjectBounds ComputeObjectWorldBounds(Object3D& object) {
    return WorldBounds(object, false);
}

ObjectBounds ComputeFaceCornerCalcBounds(const Object3D& object) {
    ObjectBounds box = emptyBounds;
    for (const ObjectFace& face : object.faces) {
        for (const Vec3& corner : FaceCalcCorners(object, face)) {
            Enclose(box, corner);
        }
    }
    return box;
}

bool BoxesOverlapScaled(const PositionBox& box, const PositionBox& other, float scale) {
    assert(scale >= 0);
    const Vec3 centre = (box.min + box.max) * 0.5f;
    return BoxesOverlap(centre + (box.min - centre) * scale, centre + (box.max - centre) * scale,
                        other.min, other.max);
}
