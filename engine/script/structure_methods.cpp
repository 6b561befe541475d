#include "engine/script/structure_methods.h"

#include <algorithm>
#include <deque>

#include "engine/script/call.h"
#include "engine/script/gate.h"

namespace {

// Numbers behind the structure, from 0 on.
float Argument(const ScriptCall& call, int index) {
    return call.Float(index + 1);
}

Vec3 ArgumentVector(const ScriptCall& call, int first) {
    return {Argument(call, first), Argument(call, first + 1), Argument(call, first + 2)};
}

int32_t Zero(ScriptCall& call) {
    std::ranges::fill(call.Floats(0), 0.0f);
    return 0;
}

int32_t Init(ScriptCall& call) {
    const std::span<float> floats = call.Floats(0);
    for (size_t i = 0; i < floats.size(); i++) {
        floats[i] = Argument(call, static_cast<int>(i));
    }
    return 0;
}

// Matrix methods change a matrix that is the identity at first, or what the variable holds.
using MatrixMethod = void (*)(Mat4& m, const ScriptCall& call);

void Identity(Mat4& m, const ScriptCall&) {
    m = {};
}
void Rotate(Mat4& m, const ScriptCall& call) {
    Mat4RotateEulerRadiansVec(m, ArgumentVector(call, 0));
}
void RotateDegrees(Mat4& m, const ScriptCall& call) {
    Mat4RotateEulerDegreesVec(m, ArgumentVector(call, 0));
}
void Translate(Mat4& m, const ScriptCall& call) {
    Mat4TranslateVec(m, ArgumentVector(call, 0));
}
void Scale(Mat4& m, const ScriptCall& call) {
    Mat4ScaleVec(m, ArgumentVector(call, 0));
}
void DirectionX(Mat4& m, const ScriptCall& call) {
    Mat4OrientXAlong(m, {}, ArgumentVector(call, 0));
}
void DirectionY(Mat4& m, const ScriptCall& call) {
    Mat4OrientYAlong(m, {}, ArgumentVector(call, 0));
}
void DirectionZ(Mat4& m, const ScriptCall& call) {
    Mat4OrientZAlong(m, {}, ArgumentVector(call, 0));
}
void Transform(Mat4& m, const ScriptCall& call) {
    Rotate(m, call);
    Mat4TranslateVec(m, ArgumentVector(call, 3));
}
void TransformDegrees(Mat4& m, const ScriptCall& call) {
    RotateDegrees(m, call);
    Mat4TranslateVec(m, ArgumentVector(call, 3));
}
void TransformDirectionX(Mat4& m, const ScriptCall& call) {
    Mat4OrientXAlong(m, ArgumentVector(call, 0), ArgumentVector(call, 3));
}
void TransformDirectionY(Mat4& m, const ScriptCall& call) {
    Mat4OrientYAlong(m, ArgumentVector(call, 0), ArgumentVector(call, 3));
}
void TransformDirectionZ(Mat4& m, const ScriptCall& call) {
    Mat4OrientZAlong(m, ArgumentVector(call, 0), ArgumentVector(call, 3));
}
void Reflect(Mat4& m, const ScriptCall& call) {
    const Vec3 normal = ArgumentVector(call, 0);
    Mat4Reflect(m, normal.x, normal.y, normal.z, Argument(call, 3));
}
void Project(Mat4& m, const ScriptCall& call) {
    const auto quaternion = [&](int first) {
        return Quat{Argument(call, first), Argument(call, first + 1), Argument(call, first + 2),
                    Argument(call, first + 3)};
    };
    QuatPairMatrix(m, quaternion(0), quaternion(4));
}

template <MatrixMethod method, bool keepsMatrix>
int32_t RunMatrixMethod(ScriptCall& call) {
    Mat4 m;
    if constexpr (keepsMatrix) {
        m = call.Matrix(0);
    }
    method(m, call);
    call.SetMatrix(0, m);
    return 0;
}

template <PixelRequest request>
int32_t RunPixelMethod(ScriptCall& call) {
    const auto& operation = call.context.state.pixelOperation;
    std::array<int32_t, 7> values = {};
    for (int i = 0; i < 7; i++) {
        values[i] = call.Int(i + 1);
    }
    return operation ? operation(call.Int(0), values, request) : -1;
}

struct Method {
    int structIndex; // -1: of a pixel's texture
    std::string_view name;
    ScriptIntHandler handler;
};

constexpr Method methods[] = {
    {matrixStruct, "Id", RunMatrixMethod<Identity, false>},
    {matrixStruct, "Rotation", RunMatrixMethod<Rotate, false>},
    {matrixStruct, "Translation", RunMatrixMethod<Translate, false>},
    {matrixStruct, "Scaling", RunMatrixMethod<Scale, false>},
    {matrixStruct, "DirectionX", RunMatrixMethod<DirectionX, false>},
    {matrixStruct, "DirectionY", RunMatrixMethod<DirectionY, false>},
    {matrixStruct, "DirectionZ", RunMatrixMethod<DirectionZ, false>},
    {matrixStruct, "RotationDegrees", RunMatrixMethod<RotateDegrees, false>},
    {matrixStruct, "Transform", RunMatrixMethod<Transform, false>},
    {matrixStruct, "TransformDegrees", RunMatrixMethod<TransformDegrees, false>},
    {matrixStruct, "TransformDirectionX", RunMatrixMethod<TransformDirectionX, false>},
    {matrixStruct, "TransformDirectionY", RunMatrixMethod<TransformDirectionY, false>},
    {matrixStruct, "TransformDirectionZ", RunMatrixMethod<TransformDirectionZ, false>},
    {matrixStruct, "MulRotation", RunMatrixMethod<Rotate, true>},
    {matrixStruct, "MulRotationDegrees", RunMatrixMethod<RotateDegrees, true>},
    {matrixStruct, "MulTranslation", RunMatrixMethod<Translate, true>},
    {matrixStruct, "MulScaling", RunMatrixMethod<Scale, true>},
    {matrixStruct, "Reflection", RunMatrixMethod<Reflect, false>},
    {matrixStruct, "Projection", RunMatrixMethod<Project, false>},
    {vectorStruct, "Zero", Zero},
    {vectorStruct, "Init", Init},
    {pixelStruct, "Zero", Zero},
    {pixelStruct, "Init", Init},
    {-1, "Peek", RunPixelMethod<PixelRequest::Peek>},
    {-1, "Poke", RunPixelMethod<PixelRequest::Poke>},
    {-1, "Set", RunPixelMethod<PixelRequest::Set>},
    {-1, "Blt", RunPixelMethod<PixelRequest::Blt>},
};

} // namespace

bool IsStructureMethod(std::string_view name) {
    return name == "Load" ||
           std::ranges::any_of(methods, [&](const Method& m) { return m.name == name; });
}

const ScriptFunction* FindStructureMethod(int structIndex, std::string_view name) {
    static const std::deque<ScriptFunction> functions = [] {
        std::deque<ScriptFunction> made;
        for (const Method& method : methods) {
            ScriptFunction& function = made.emplace_back();
            function.name = method.name;
            function.callMode = ScriptCallMode::Int;
            function.isVariadic = true;
            function.intHandler = method.handler;
            if (method.structIndex < 0) { // textures belong to the session
                function.gatedIntHandler = method.handler;
                function.intHandler = IntGate(Gate::Locked);
            }
        }
        return made;
    }();
    for (size_t i = 0; i < functions.size(); i++) {
        if (methods[i].structIndex == structIndex && methods[i].name == name) {
            return &functions[i];
        }
    }
    return nullptr;
}

const ScriptFunction* FindPixelMethod(std::string_view name) {
    return FindStructureMethod(-1, name);
}
