#pragma once

// Models with the coordinates of a map stand millions of units from the origin, where floats are
// half a unit apart. So vertices are kept around a place in whole units, at which their object
// stands, and only sums in double precision go to files.

#include <array>

#include "engine/formats/model/model_axes.h"
#include "engine/mesh/object3d.h"

struct ModelNode;
struct ModelScene;

using ExactPoint = std::array<double, 3>;

constexpr double farForMeshes = 100'000; // on an axis
// The place for what lies around this point; 0 on the axes on which it is not that far away, or
// beyond all floats.
Vec3 FarPlaceOf(const ExactPoint& point, double far = farForMeshes);
// The place for an object that the matrix is about to be baked into. The matrix then leads there.
Vec3 TakeFarPlace(const Object3D& object, Mat4& matrix);
void MoveModelObject(Object3D& object, const Vec3& way);

// A matrix whose translation starts at a far place.
struct FarMatrix {
    Mat4 matrix;
    Vec3 place;
};
// The matrix with this translation.
FarMatrix MakeFarMatrix(const Mat4& matrix, const ExactPoint& translation);
// First the one, then the other.
FarMatrix operator*(const FarMatrix& local, const FarMatrix& parent);
// The same matrix from another place.
Mat4 MatrixFrom(const FarMatrix& matrix, const Vec3& place);

// The way from the place to the point.
inline Vec3 PointFrom(const Vec3& place, const ExactPoint& point) {
    return {static_cast<float>(point[0] - place.x), static_cast<float>(point[1] - place.y),
            static_cast<float>(point[2] - place.z)};
}
inline ExactPoint ExactSum(const Vec3& a, const Vec3& b) {
    return {static_cast<double>(a.x) + b.x, static_cast<double>(a.y) + b.y,
            static_cast<double>(a.z) + b.z};
}

// A mesh for a file: turned into its axes, around the place where it stands there.
struct FileMesh {
    Object3D object;
    Vec3 place;

    ExactPoint PointOf(const ObjectVertex& vertex) const {
        return ExactSum(place, Position(vertex));
    }
};
FileMesh MeshForFile(const ModelScene& scene, const ModelNode& node, FileAxes axes);
// The same for an object that stands by itself.
FileMesh MeshForFile(const Object3D& object, FileAxes axes);
