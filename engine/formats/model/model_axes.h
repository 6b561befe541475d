#pragma once

// The one conversion between the axes of model files and the system's, and the matrices of trees of
// nodes. In the system x runs right, y down and z away from who looks at a model's front.

#include <array>
#include <vector>

#include "engine/math/vectors.h"

struct Object3D;
struct ObjectFace;

enum class FileAxes {
    YUp,           // right-handed, as OBJ, PLY and glTF: (x, y, z) becomes (x, -y, -z)
    ZUp,           // right-handed, as 3DS, STL and Blender: (x, -z, y)
    XUp,           // right-handed, as some COLLADA files: (-y, -x, -z)
    YUpLeftHanded, // DirectX: (x, -y, z)
};

// For points of the file; the scale takes the file's unit to the system's.
Mat4 FileToSystem(FileAxes axes, float scale = 1);
Mat4 SystemToFile(FileAxes axes);

// Between map coordinates whose v runs up, as in most files, and the system's; both ways.
inline Vec2 FlipMap(Vec2 map) {
    return {map.x, 1 - map.y};
}

// Moves the vertices, keys and normals. A matrix that mirrors turns the faces round, so that their
// outside stays outside.
void TransformModelObject(Object3D& object, const Mat4& matrix);

Object3D TransformedModelObject(const Object3D& object, const Mat4& matrix);

// Stays upright on a surface that the matrix moves; of length 1.
Vec3 TransformedNormal(const Vec3& normal, const Mat4& matrix);

// The face's vertices in the order that files want: counter-clockwise, seen from outside.
std::array<int, 3> FileCorners(const ObjectFace& face);

// ---- Matrices

// First a, then b.
Mat4 operator*(const Mat4& a, const Mat4& b);
Mat4 InverseOrIdentity(const Mat4& matrix);
bool Mirrors(const Mat4& matrix);

// Counter-clockwise, seen from the tip of the axis, which may have any length.
Quat RotationAbout(Vec3 axis, float radians);

// Scales, turns, and then moves.
Mat4 ComposeMatrix(const Vec3& translation, const Quat& rotation = {},
                   const Vec3& scale = {1, 1, 1});

struct MatrixParts {
    Vec3 translation;
    Quat rotation;
    Vec3 scale = {1, 1, 1}; // x is negative when the matrix mirrors
};
// The reverse; shear is lost.
MatrixParts DecomposeMatrix(const Mat4& matrix);

// ---- Trees

// The numbers of all nodes, each behind its parent. Parents that are no node or close a circle
// become -1.
std::vector<int> OrderParentsFirst(std::vector<int>& parents);
