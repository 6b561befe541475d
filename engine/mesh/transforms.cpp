#include "engine/mesh/transforms.h"

#include <algorithm>
#include <cassert>
#include <cmath>
#include <tuple>

#include "engine/mesh/measures.h"
#include "engine/mesh/mesh_claims.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/object3d.h"
#include "engine/mesh/packed_mesh.h"
#include "platform/jobs/jobs.h"

namespace {

template <typename Items, typename Change>
void ForEach(Items& items, Change change) {
    ParallelFor(static_cast<int>(items.size()), parallelGrain, [&](int begin, int end) {
        for (int i = begin; i < end; i++) {
            change(items[i]);
        }
    });
}

bool IsNumber(const Vec3& v) {
    return !std::isnan(v.x) && !std::isnan(v.y) && !std::isnan(v.z);
}

// Takes the point off every position. One that is no number moves nothing and becomes (0, 0, 0).
void MoveOriginTo(Object3D& object, Vec3& point) {
    object.changed = true;
    if (!IsNumber(point)) {
        point = {};
        return;
    }
    if (object.booleanSource != nullptr) {
        MoveOriginTo(*object.booleanSource, point);
    }
    ForEach(object.vertices,
            [&](ObjectVertex& vertex) { SetPosition(vertex, Position(vertex) - point); });
    for (VertexKey& key : object.keys) {
        ForEach(key.vertices, [&](KeyVertex& vertex) { vertex.position -= point; });
    }
}

Mat4 PlacementByFields(const Object3D& object) {
    Mat4 placement;
    if (object.rx != 0 || object.ry != 0 || object.rz != 0) { // most of the world isn't turned
        Mat4RotateEulerDegrees(placement, object.rx, object.ry, object.rz);
    }
    Mat4Translate(placement, object.x, object.y, object.z);
    return placement;
}

bool AreNear(const Mat4& a, const Mat4& b) {
    constexpr float tolerance = 1e-4f;
    return std::ranges::equal(a.m, b.m,
                              [](float x, float y) { return std::abs(x - y) <= tolerance; });
}

} // namespace

Mat4 StandingPlacement(const Object3D& object) {
    return object.placedByMatrix ? object.placementMatrix : PlacementByFields(object);
}

Vec3 StandingPosition(const Object3D& object) {
    return object.placedByMatrix ? TranslationOf(object.placementMatrix)
                                 : Vec3{object.x, object.y, object.z};
}

Vec3 StandingRotation(const Object3D& object) {
    return object.placedByMatrix ? AnglesOfPlacement(object.placementMatrix)
                                 : Vec3{object.rx, object.ry, object.rz};
}

Vec3 AnglesOfPlacement(const Mat4& placement) {
    Mat4 turn;
    Mat4RotationPart(placement, turn);
    for (int row = 0; row < 12; row += 4) { // a script may have scaled it
        const float length = std::hypot(turn[row], turn[row + 1], turn[row + 2]);
        for (int i = row; i < row + 3 && length > 0; i++) {
            turn[i] /= length;
        }
    }
    Vec3 degrees;
    Mat4ToEulerDegrees(turn, degrees.x, degrees.y, degrees.z);
    return degrees;
}

void PutObjectWhere(Object3D& object, const Object3D& other) {
    const Vec3 position = StandingPosition(other), rotation = StandingRotation(other);
    std::tie(object.x, object.y, object.z) = std::tie(position.x, position.y, position.z);
    std::tie(object.rx, object.ry, object.rz) = std::tie(rotation.x, rotation.y, rotation.z);
    // What angles can't hold, such as a scaled matrix, is taken over.
    object.placedByMatrix =
        other.placedByMatrix && !AreNear(PlacementByFields(object), other.placementMatrix);
    if (object.placedByMatrix) {
        object.placementMatrix = other.placementMatrix;
        object.placementRotation = other.placementRotation;
    }
}

void TransformObjectVertices(Object3D& object) {
    const Mat4 placement = StandingPlacement(object);
    TransformObjectByMatrices(object, placement, placement);
}

void TransformObjectByMatrices(Object3D& object, const Mat4& matrix, const Mat4& normalMatrix) {
    Mat4 turn;
    Mat4RotationPart(normalMatrix, turn);
    ForEach(object.vertices, [&](ObjectVertex& vertex) {
        vertex.calcPosition = Transformed(Position(vertex), matrix);
        vertex.calcNormal = Transformed(vertex.normal, turn);
    });
    ForEach(object.faces,
            [&](ObjectFace& face) { face.calcNormal = Transformed(face.normal, turn); });
    object.rayCache = nullptr;
}

void ComputeFaceCentres(Object3D& object) {
    ForEach(object.faces, [&](ObjectFace& face) {
        const auto [a, b, c] = FaceCalcCorners(object, face);
        face.centre = (a + b + c) * 0.33333334f;
    });
}

void ComputeFaceCalcNormals(Object3D& object) {
    ForEach(object.faces, [&](ObjectFace& face) { ComputeFaceCalcNormal(face, object); });
}

void BakeMatricesIntoObject(Object3D& object, const Mat4& matrix, const Mat4& normalMatrix) {
    assert(!IsLeftAsleep(object)); // it would wake up where it was
    Mat4 turn;
    Mat4RotationPart(normalMatrix, turn);
    object.changed = true;
    if (object.booleanSource != nullptr) {
        BakeMatricesIntoObject(*object.booleanSource, matrix, normalMatrix);
    }
    ForEach(object.vertices, [&](ObjectVertex& vertex) {
        SetPosition(vertex, Transformed(Position(vertex), matrix));
        vertex.normal = Transformed(vertex.normal, turn);
    });
    for (VertexKey& key : object.keys) {
        ForEach(key.vertices, [&](KeyVertex& vertex) {
            vertex.position = Transformed(vertex.position, matrix);
            vertex.normal = Transformed(vertex.normal, turn);
        });
    }
    ForEach(object.faces, [&](ObjectFace& face) { face.normal = Transformed(face.normal, turn); });
}

void BakeObjectTransform(Object3D& object) {
    object.changed = true;
    if (IsNumber(StandingPosition(object))) {
        const Mat4 placement = StandingPlacement(object);
        BakeMatricesIntoObject(object, placement, placement);
    }
}

Vec3& CenterObjectOnBounds(Object3D& object, Vec3& out) {
    ObjectBoundsCenter(object, out);
    MoveOriginTo(object, out);
    return out;
}

Vec3& CenterObjectOnCentroid(Object3D& object, Vec3& out) {
    ObjectVertexCentroid(object, out);
    MoveOriginTo(object, out);
    return out;
}

Vec3 RecenterToGroundOrTop(Object3D& object, bool toGround) {
    Vec3 point;
    ObjectVertexCentroid(object, point);
    point.y = toGround ? MinVertexY(object) : MaxVertexY(object);
    MoveOriginTo(object, point);
    return point;
}

void RotateVertexPositions(Object3D& object, float x, float y, float z) {
    Mat4 turn;
    Mat4RotateEulerDegrees(turn, x, y, z);
    object.changed = true;
    ForEach(object.vertices, [&](ObjectVertex& vertex) {
        SetPosition(vertex, Transformed(Position(vertex), turn));
    });
}

void ScaleVertexMaps(Object3D& object, float su, float sv) {
    object.changed = true;
    for (ObjectVertex& vertex : object.vertices) {
        vertex.u *= su;
        vertex.v *= sv;
    }
}
