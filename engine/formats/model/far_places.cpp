#include "engine/formats/model/far_places.h"

#include <cmath>
#include <limits>

#include "engine/animation/keyframe_track.h"
#include "engine/formats/model/model_scene.h"
#include "engine/mesh/transforms.h"

namespace {

FileMesh PlacedForFile(const Object3D& shown, const Mat4& placement, FileAxes axes) {
    const Mat4 toFile = placement * SystemToFile(axes);
    Mat4 turn;
    return {TransformedModelObject(shown, Mat4RotationPart(toFile, turn)), TranslationOf(toFile)};
}

} // namespace

Vec3 FarPlaceOf(const ExactPoint& point, double far) {
    const auto place = [far](double value) {
        const bool isPlace =
            std::abs(value) > far && std::abs(value) <= std::numeric_limits<float>::max();
        return isPlace ? static_cast<float>(std::round(value)) : 0.0f;
    };
    return {place(point[0]), place(point[1]), place(point[2])};
}

Vec3 TakeFarPlace(const Object3D& object, Mat4& matrix) {
    if (object.vertices.empty()) {
        return {};
    }
    const Vec3 place = FarPlaceOf(ExactSum(Transformed(Position(object.vertices[0]), matrix), {}));
    Mat4TranslateVec(matrix, -place);
    return place;
}

void MoveModelObject(Object3D& object, const Vec3& way) {
    PutObject(object, {PlaceOf(object).position + way, PlaceOf(object).rotation});
}

FarMatrix MakeFarMatrix(const Mat4& matrix, const ExactPoint& translation) {
    FarMatrix far = {matrix, FarPlaceOf(translation)};
    far.matrix[12] = static_cast<float>(translation[0] - far.place.x);
    far.matrix[13] = static_cast<float>(translation[1] - far.place.y);
    far.matrix[14] = static_cast<float>(translation[2] - far.place.z);
    return far;
}

FarMatrix operator*(const FarMatrix& local, const FarMatrix& parent) {
    const ExactPoint way = ExactSum(local.place, TranslationOf(local.matrix));
    ExactPoint point = ExactSum(parent.place, TranslationOf(parent.matrix));
    for (size_t axis = 0; axis < point.size(); axis++) {
        for (size_t row = 0; row < point.size(); row++) {
            point[axis] += way[row] * parent.matrix[4 * row + axis];
        }
    }
    return MakeFarMatrix(local.matrix * parent.matrix, point);
}

Mat4 MatrixFrom(const FarMatrix& matrix, const Vec3& place) {
    Mat4 from = matrix.matrix;
    Mat4TranslateVec(from, matrix.place - place);
    return from;
}

FileMesh MeshForFile(const ModelScene& scene, const ModelNode& node, FileAxes axes) {
    return PlacedForFile(ShownMesh(scene, node), ModelNodePlacement(node), axes);
}

FileMesh MeshForFile(const Object3D& object, FileAxes axes) {
    return PlacedForFile(object, StandingPlacement(object), axes);
}
