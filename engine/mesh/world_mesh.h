#pragma once

// A mesh where it stands in the world, in the compact form that collision tests read. The object
// itself stays as it is, so that several bodies can share one.

#include <array>
#include <vector>

#include "engine/math/vectors.h"

struct Object3D;

struct WorldFace {
    std::array<Vec3, 3> corners;
    Vec3 normal; // (0, 0, 0): the face has no area
    Vec3 boxMin, boxMax;
    Vec3 centre;      // of the corners
    float radius = 0; // around centre
};

// Faces and vertices have the object's numbers.
struct WorldMesh {
    std::vector<Vec3> vertices;
    std::vector<WorldFace> faces;
    Vec3 boxMin, boxMax; // without vertices both are (0, 0, 0)
};

// The flag takes the vertices between the object's two physics keys, if it has keys.
void PlaceWorldMesh(WorldMesh& mesh, const Object3D& object, const Mat4& matrix,
                    bool blendKeys = false);

// How far the point lies in front of the face.
inline float FaceDistance(const WorldFace& face, const Vec3& point) {
    return Vec3Dot(face.normal, point - face.corners[0]);
}

// Whether a point in the face's plane lies within its edges. Each edge weighs the distance by its
// length; beyond `tolerance` counts as inside. A face without area holds none.
inline bool FaceHolds(const WorldFace& face, const Vec3& point, float tolerance) {
    if (face.normal == Vec3{}) {
        return false;
    }
    for (int i = 0; i < 3; i++) {
        const Vec3& corner = face.corners[i];
        const Vec3& next = face.corners[i == 2 ? 0 : i + 1];
        if (!(Vec3Dot(face.normal, Cross(point - corner, next - corner)) >= tolerance)) {
            return false;
        }
    }
    return true;
}
