#include "engine/formats/model/model_axes.h"

#include <algorithm>
#include <cmath>
#include <cstdint>

#include "engine/mesh/object3d.h"
#include "engine/mesh/transforms.h"

namespace {

Mat4 MatrixOfRows(const Vec3& x, const Vec3& y, const Vec3& z) {
    return {{x.x, x.y, x.z, 0, y.x, y.y, y.z, 0, z.x, z.y, z.z, 0, 0, 0, 0, 1}};
}

// Starts from the largest component, so that half turns are as exact as any other.
Quat RotationOfRows(const Vec3& x, const Vec3& y, const Vec3& z) {
    const Quat candidates[] = {{1 + x.x + y.y + z.z, y.z - z.y, z.x - x.z, x.y - y.x},
                               {y.z - z.y, 1 + x.x - y.y - z.z, x.y + y.x, x.z + z.x},
                               {z.x - x.z, x.y + y.x, 1 - x.x + y.y - z.z, y.z + z.y},
                               {x.y - y.x, x.z + z.x, y.z + z.y, 1 - x.x - y.y + z.z}};
    const float sizes[] = {candidates[0].w, candidates[1].x, candidates[2].y, candidates[3].z};
    Quat rotation = candidates[std::max_element(sizes, sizes + 4) - sizes];
    QuatNormalize(rotation);
    return rotation;
}

} // namespace

Mat4 FileToSystem(FileAxes axes, float scale) {
    const Vec3 right = {scale, 0, 0}, up = {0, -scale, 0}, away = {0, 0, scale};
    switch (axes) {
        case FileAxes::YUp:
            return MatrixOfRows(right, up, -away);
        case FileAxes::ZUp:
            return MatrixOfRows(right, away, up);
        case FileAxes::XUp:
            return MatrixOfRows(up, -right, -away);
        case FileAxes::YUpLeftHanded:
            break;
    }
    return MatrixOfRows(right, up, away);
}

Mat4 SystemToFile(FileAxes axes) {
    Mat4 back;
    Mat4Transpose(back, FileToSystem(axes));
    return back;
}

void TransformModelObject(Object3D& object, const Mat4& matrix) {
    if (matrix == Mat4()) {
        return;
    }
    Mat4 forNormals;
    Mat4Transpose(forNormals, InverseOrIdentity(matrix));
    BakeMatricesIntoObject(object, matrix, forNormals);
    const Vec3 scale = DecomposeMatrix(matrix).scale;
    if (Vec3{std::fabs(scale.x), scale.y, scale.z} != Vec3{1, 1, 1}) {
        for (ObjectVertex& vertex : object.vertices) {
            Vec3Normalize(vertex.normal);
        }
        for (ObjectFace& face : object.faces) {
            Vec3Normalize(face.normal);
        }
        for (VertexKey& key : object.keys) {
            for (KeyVertex& vertex : key.vertices) {
                Vec3Normalize(vertex.normal);
            }
        }
    }
    if (Mirrors(matrix)) {
        for (ObjectFace& face : object.faces) {
            std::swap(face.n1, face.n2);
            std::swap(face.map[1], face.map[2]);
        }
    }
}

Object3D TransformedModelObject(const Object3D& object, const Mat4& matrix) {
    Object3D copy;
    DuplicateObjectInto(object, copy);
    TransformModelObject(copy, matrix);
    return copy;
}

// The rows' cross products are the inverse's columns but for a factor, also where there is no
// inverse.
Vec3 TransformedNormal(const Vec3& normal, const Mat4& m) {
    const Vec3 x = {m[0], m[1], m[2]}, y = {m[4], m[5], m[6]}, z = {m[8], m[9], m[10]};
    Vec3 turned = Cross(y, z) * normal.x + Cross(z, x) * normal.y + Cross(x, y) * normal.z;
    turned = Mirrors(m) ? -turned : turned;
    Vec3Normalize(turned);
    return turned;
}

std::array<int, 3> FileCorners(const ObjectFace& face) {
    return {face.n0, face.n2, face.n1};
}

Mat4 operator*(const Mat4& a, const Mat4& b) {
    Mat4 product;
    return Mat4Multiply(product, a, b);
}

Mat4 InverseOrIdentity(const Mat4& matrix) {
    Mat4 inverse;
    Mat4Inverse(inverse, matrix);
    const bool exists =
        std::all_of(inverse.m, inverse.m + 16, [](float x) { return std::isfinite(x); });
    return exists ? inverse : Mat4();
}

bool Mirrors(const Mat4& matrix) {
    return Mat4Determinant3x3(matrix) < 0;
}

Quat RotationAbout(Vec3 axis, float radians) {
    if (!(Vec3Normalize(axis) > 0)) {
        return {};
    }
    axis *= std::sin(radians / 2);
    return {std::cos(radians / 2), axis.x, axis.y, axis.z};
}

Mat4 ComposeMatrix(const Vec3& translation, const Quat& rotation, const Vec3& scale) {
    Mat4 matrix;
    Mat4ScaleVec(matrix, scale);
    Mat4RotateQuat(matrix, rotation);
    matrix[12] = translation.x;
    matrix[13] = translation.y;
    matrix[14] = translation.z;
    return matrix;
}

MatrixParts DecomposeMatrix(const Mat4& m) {
    Vec3 x = {m[0], m[1], m[2]}, y = {m[4], m[5], m[6]}, z = {m[8], m[9], m[10]};
    Vec3 scale = {Vec3NormalizeReturnLength(x), Vec3NormalizeReturnLength(y),
                  Vec3NormalizeReturnLength(z)};
    if (Mirrors(m)) {
        x = -x;
        scale.x = -scale.x;
    }
    return {TranslationOf(m), RotationOfRows(x, y, z), scale};
}

std::vector<int> OrderParentsFirst(std::vector<int>& parents) {
    enum class Mark : uint8_t { New, OnPath, Ordered };
    const int count = static_cast<int>(parents.size());
    std::vector<Mark> marks(count, Mark::New);
    std::vector<int> order, path;
    for (int start = 0; start < count; start++) {
        for (int node = start; node >= 0 && marks[node] == Mark::New; node = parents[node]) {
            marks[node] = Mark::OnPath;
            path.push_back(node);
            int& parent = parents[node];
            if (parent < 0 || parent >= count || marks[parent] == Mark::OnPath) {
                parent = -1;
            }
        }
        for (; !path.empty(); path.pop_back()) {
            marks[path.back()] = Mark::Ordered;
            order.push_back(path.back());
        }
    }
    return order;
}
