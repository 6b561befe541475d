#include "engine/mesh/normals.h"

#include <cmath>

namespace {

// Direction of the cross product of two edges that leave one corner; false: the corner is too
// narrow or an edge too short to tell.
bool CornerNormal(const Vec3& fromCorner, const Vec3& toCorner, Vec3& normal) {
    const float fromLength = Vec3Length(fromCorner);
    const float toLength = Vec3Length(toCorner);
    if (!(fromLength > TINY_EPSILON && toLength > TINY_EPSILON)) {
        return false;
    }
    const Vec3 a = fromCorner * (1 / fromLength);
    const Vec3 b = toCorner * (1 / toLength);
    if (!(std::fabs(Vec3Dot(a, b)) < 1 - TINY_EPSILON)) {
        return false;
    }
    normal = Cross(b, a);
    Vec3Normalize(normal);
    return true;
}

// The face's normal by its first corner that gives one, so that needles keep theirs.
bool TriangleNormal(const Vec3& p0, const Vec3& p1, const Vec3& p2, Vec3& normal) {
    if (CornerNormal(p1 - p0, p2 - p0, normal) || CornerNormal(p2 - p1, p0 - p1, normal) ||
        CornerNormal(p0 - p2, p1 - p2, normal)) {
        return true;
    }
    normal = {};
    return false;
}

// Adds each face's normal to its corners' sums, for the positions of the object or of a key.
void SumNormals(const std::vector<Vec3>& positions, const std::vector<ObjectFace>& faces,
                std::vector<Vec3>& sums) {
    for (const ObjectFace& face : faces) {
        Vec3 normal;
        if (TriangleNormal(positions[face.n0], positions[face.n1], positions[face.n2], normal)) {
            sums[face.n0] += normal;
            sums[face.n1] += normal;
            sums[face.n2] += normal;
        }
    }
}

void ComputeKeyNormals(Object3D& object) {
    std::vector<Vec3> positions(object.vertices.size());
    std::vector<Vec3> sums(object.vertices.size());
    for (VertexKey& key : object.keys) {
        for (size_t i = 0; i < positions.size(); i++) {
            positions[i] = key.vertices[i].position;
            sums[i] = {};
        }
        SumNormals(positions, object.faces, sums);
        for (size_t i = 0; i < positions.size(); i++) {
            Vec3Normalize(sums[i]);
            key.vertices[i].normal = sums[i];
        }
    }
}

} // namespace

bool AccumulateFaceNormal(ObjectFace& face, Object3D& object) {
    const auto [p0, p1, p2] = FaceCorners(object, face);
    const bool found = TriangleNormal(p0, p1, p2, face.normal);
    for (int corner = 0; corner < 3; corner++) {
        object.vertices[Corner(face, corner)].normal += face.normal;
    }
    return found;
}

void ComputeVertexNormals(Object3D& object, int tag) {
    if (object.faces.empty()) {
        return;
    }
    ComputeKeyNormals(object);

    const bool all = tag == -1;
    if (!all) {
        for (ObjectVertex& vertex : object.vertices) {
            vertex.tag = -1;
        }
        for (const ObjectFace& face : object.faces) {
            if (face.tag == tag) {
                for (int corner = 0; corner < 3; corner++) {
                    object.vertices[Corner(face, corner)].tag = 0;
                }
            }
        }
    }
    for (ObjectVertex& vertex : object.vertices) {
        if (all || vertex.tag == 0) {
            vertex.normal = {};
        }
    }
    for (ObjectFace& face : object.faces) {
        if (all || face.tag == tag) {
            AccumulateFaceNormal(face, object);
        }
    }
    for (ObjectVertex& vertex : object.vertices) {
        if (all || vertex.tag == 0) {
            Vec3Normalize(vertex.normal);
        }
    }
}
