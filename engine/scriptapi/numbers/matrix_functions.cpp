// Matrices, and the Euler angles and bases that they stand for.

#include "engine/render/render_device.h"
#include "engine/scriptapi/arguments/handlers.h"
#include "engine/scriptapi/numbers/euler_angles.h"

namespace {

Mat4 Moved(Mat4 matrix, const Vec3& way) {
    Mat4TranslateVec(matrix, way);
    return matrix;
}

Mat4 Combined(const Vec3& first, const Vec3& second, AngleUnit unit = AngleUnit::Degrees) {
    return RotationOfEulers(second, unit, RotationOfEulers(first, unit));
}

// Its x is along the first vector, and its z as near to the second as can be.
Mat4 BasisOf(const ScriptCall& call, int firstArgument) {
    Vec3 x = call.Vector(firstArgument), z = call.Vector(firstArgument + 1);
    Vec3Normalize(x);
    Vec3Normalize(z);
    Vec3 y = Cross(z, x);
    Vec3Normalize(y);
    z = Cross(x, y);
    Vec3Normalize(z);
    return {{x.x, x.y, x.z, 0, y.x, y.y, y.z, 0, z.x, z.y, z.z, 0, 0, 0, 0, 1}};
}

// ---- Matrices that a function makes of its other arguments

template <int argument, Mat4 (*make)(const ScriptCall&)>
int32_t GiveMatrix(ScriptCall& call) {
    call.SetMatrix(argument, make(call));
    return 0;
}

Mat4 Identity(const ScriptCall&) {
    return {};
}

Mat4 WorldMatrix(const ScriptCall& call) {
    return DeviceOf(call).worldMatrix;
}

Mat4 Basis(const ScriptCall& call) {
    return BasisOf(call, 0);
}

Mat4 BasisAtOrigin(const ScriptCall& call) {
    return Moved(BasisOf(call, 1), call.Vector(0));
}

Mat4 Rotation(const ScriptCall& call) {
    return RotationOfEulers(VectorFrom(call, 1));
}

Mat4 TwoRotations(const ScriptCall& call) {
    return Combined(VectorFrom(call, 1), VectorFrom(call, 4));
}

Mat4 HeadingAndRotation(const ScriptCall& call) {
    return Combined({0, call.Float(1), 0}, call.Vector(2));
}

Mat4 Transform(const ScriptCall& call) {
    return Moved(Rotation(call), VectorFrom(call, 4));
}

Mat4 Translation(const ScriptCall& call) {
    return Moved({}, VectorFrom(call, 1));
}

template <void (*change)(Mat4& out, const Mat4&)>
Mat4 Changed(const ScriptCall& call) {
    Mat4 result;
    change(result, call.Matrix(0));
    return result;
}

// ---- Vectors

template <AngleUnit unit>
int32_t CombineEulers(ScriptCall& call) {
    call.SetVector(2, EulersOfRotation(Combined(call.Vector(0), call.Vector(1), unit), unit));
    return 0;
}

int32_t GetEulersOfMatrix(ScriptCall& call) {
    call.SetVector(1, EulersOfRotation(call.Matrix(0)));
    return 0;
}

int32_t GetEulersOfBasis(ScriptCall& call) {
    call.SetVector(2, EulersOfRotation(Basis(call)));
    return 0;
}

int32_t GetEulersOfDirection(ScriptCall& call) {
    constexpr std::array orientAlong = {Mat4OrientXAlong, Mat4OrientYAlong, Mat4OrientZAlong};
    Mat4 rotation;
    Vec3 direction = call.Vector(0);
    Vec3Normalize(direction);
    if (const auto* orient = ElementAt(call, 1, orientAlong)) {
        (*orient)(rotation, {}, direction);
    }
    call.SetVector(2, EulersOfRotation(rotation));
    return 0;
}

int32_t GetTranslation(ScriptCall& call) {
    call.SetVector(1, TranslationOf(call.Matrix(0)));
    return 0;
}

// For matrices that a script filled in the engine's order.
int32_t GetLastRow(ScriptCall& call) {
    const Mat4 matrix = call.Matrix(0);
    call.SetVector(1, {matrix[3], matrix[7], matrix[11]});
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"getMatrix", GiveMatrix<0, Identity>},
    {"getMatrixWorld", GiveMatrix<0, WorldMatrix>, Gate::Device},
    {"getMatrixBaseVectors", GiveMatrix<2, Basis>},
    {"getMatrixBaseVectorsOrigin", GiveMatrix<3, BasisAtOrigin>},
    {"matrixEulers", GiveMatrix<0, Rotation>},
    {"matrixEulersTwo", GiveMatrix<0, TwoRotations>},
    {"matrixEulersPerso", GiveMatrix<0, HeadingAndRotation>},
    {"matrixTransform", GiveMatrix<0, Transform>},
    {"matrixTranslate", GiveMatrix<0, Translation>},
    {"inverseMatrix", GiveMatrix<0, Changed<Mat4Inverse>>},
    {"inverse3x3Matrix", GiveMatrix<0, Changed<Mat4NormalMatrix>>},
    {"tranposeMatrix", GiveMatrix<0, Changed<Mat4Transpose>>},
    {"combineEulers", CombineEulers<AngleUnit::Degrees>},
    {"combineEulersRadians", CombineEulers<AngleUnit::Radians>},
    {"convertMatrixToEulers", GetEulersOfMatrix},
    {"getEulersMatrix", GetEulersOfMatrix},
    {"getEulersBaseVectors", GetEulersOfBasis},
    {"convertVectorToEulers", GetEulersOfDirection},
    {"getTranslationMatrix", GetTranslation},
    {"convertMatrixToPosition", GetLastRow},
};

} // namespace

void BindNumbersMatrixFunctions(Session& session) {
    BindHandlers(session, handlers, Gate::Free);
}
