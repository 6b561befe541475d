// Quaternions. These functions are declared with "...", so they check the kinds of their arguments.

#include "engine/scriptapi/arguments/handlers.h"
#include "engine/scriptapi/numbers/euler_angles.h"

namespace {

constexpr std::string_view onlyQuaternion = "only must be quaternion.";
constexpr std::string_view onlyQuaternions = "only must be quaternions.";

// A letter for each argument: quaternion, vector, matrix, number, or ? for any.
bool Takes(const ScriptCall& call, std::string_view kinds) {
    if (call.count < std::ssize(kinds)) {
        return false;
    }
    for (int i = 0; i < std::ssize(kinds); i++) {
        const int structure = call.StructIndex(i);
        const char kind = structure == quaternionStruct       ? 'q'
                          : structure == vectorStruct         ? 'v'
                          : structure == matrixStruct         ? 'm'
                          : call.Kind(i) == ScriptKind::Float ? 'n'
                                                              : '?';
        if (kinds[i] != '?' && kinds[i] != kind) {
            return false;
        }
    }
    return true;
}

int32_t Give(const ScriptCall& call, const Quat& q) {
    call.SetQuaternion(0, q);
    return 0;
}

Quat Scaled(const Quat& q, float factor) {
    return {q.w * factor, q.x * factor, q.y * factor, q.z * factor};
}

// Of a quaternion, or of a vector as one without a real part.
Quat Factor(const ScriptCall& call, int argument) {
    if (call.StructIndex(argument) == quaternionStruct) {
        return call.Quaternion(argument);
    }
    const Vec3 v = call.Vector(argument);
    return {0, v.x, v.y, v.z};
}

// ---- Arithmetic

int32_t Identity(ScriptCall& call) {
    return Takes(call, "q") ? Give(call, {}) : call.Fail("1st must be quaternion.");
}

template <int sign>
int32_t Add(ScriptCall& call) {
    if (!Takes(call, "qqq")) {
        return call.Fail(onlyQuaternions);
    }
    const Quat a = call.Quaternion(1), b = Scaled(call.Quaternion(2), sign);
    return Give(call, {a.w + b.w, a.x + b.x, a.y + b.y, a.z + b.z});
}

int32_t Multiply(ScriptCall& call) {
    if (Takes(call, "qqn")) {
        return Give(call, Scaled(call.Quaternion(1), call.Float(2)));
    }
    if (Takes(call, "qnq")) {
        return Give(call, Scaled(call.Quaternion(2), call.Float(1)));
    }
    if (!Takes(call, "qqq") && !Takes(call, "qqv") && !Takes(call, "qvq")) {
        return call.Fail(onlyQuaternions);
    }
    Quat product;
    QuatMultiply(Factor(call, 1), product, Factor(call, 2));
    return Give(call, product);
}

int32_t Divide(ScriptCall& call) {
    if (!Takes(call, "qqn")) {
        return call.Fail("1st and 2nd must be quaternions, 3rd float.");
    }
    return Give(call, Scaled(call.Quaternion(1), 1 / call.Float(2)));
}

template <Quat& (*change)(const Quat&, Quat& out)>
int32_t Change(ScriptCall& call) {
    Quat result;
    return Takes(call, "qq") ? Give(call, change(call.Quaternion(1), result))
                             : call.Fail(onlyQuaternions);
}

int32_t Normalize(ScriptCall& call) {
    if (!Takes(call, "q")) {
        return call.Fail(onlyQuaternion);
    }
    Quat q = call.Quaternion(0);
    QuatNormalize(q);
    return Give(call, q);
}

float Norm(ScriptCall& call) {
    return Takes(call, "q") ? QuatLength(call.Quaternion(0))
                            : static_cast<float>(call.Fail(onlyQuaternion));
}

float Dot(ScriptCall& call) {
    return Takes(call, "qq") ? QuatDot(call.Quaternion(0), call.Quaternion(1))
                             : static_cast<float>(call.Fail(onlyQuaternions));
}

int32_t Slerp(ScriptCall& call) {
    if (!Takes(call, "qqq")) {
        return call.Fail("1st, 2nd, 3rd must be quaternions.");
    }
    Quat q;
    QuatSlerp(q, call.Quaternion(1), call.Quaternion(2), Takes(call, "???n") ? call.Float(3) : 0);
    return Give(call, q);
}

// ---- Other forms of a rotation

int32_t FromAxisAngle(ScriptCall& call) {
    if (!Takes(call, "qv")) {
        return call.Fail("1st must be quaternion, 2nd vector, 3rd float.");
    }
    Quat q;
    QuatFromAxisAngle(q, call.Vector(1), Takes(call, "??n") ? call.Float(2) : 0);
    return Give(call, q);
}

template <AngleUnit unit>
int32_t FromEulers(ScriptCall& call) {
    if (!Takes(call, "qv")) {
        return call.Fail("1st must be quaternion, 2nd vector.");
    }
    const Vec3 degrees = call.Vector(1) * (unit == AngleUnit::Degrees ? 1 : radiansToDegrees);
    Quat q;
    QuatFromEulerDegrees(q, degrees.x, degrees.y, degrees.z);
    return Give(call, q);
}

int32_t FromMatrix(ScriptCall& call) {
    if (!Takes(call, "qm")) {
        return call.Fail("1st must be quaternion, 2nd matrix.");
    }
    Quat q;
    Mat4 rotation;
    QuatFromMatrix(q, Mat4RotationPart(call.Matrix(1), rotation));
    return Give(call, q);
}

Mat4 RotationOf(const Quat& q) {
    Mat4 rotation;
    Mat4RotateQuat(rotation, q);
    return rotation;
}

template <AngleUnit unit>
int32_t ToEulers(ScriptCall& call) {
    if (!Takes(call, "vq")) {
        return call.Fail("1st must be vector, 2nd quaternion.");
    }
    call.SetVector(0, EulersOfRotation(RotationOf(call.Quaternion(1)), unit));
    return 0;
}

int32_t ToMatrix(ScriptCall& call) {
    if (!Takes(call, "mq")) {
        return call.Fail("1st must be matrix, 2nd quaternion.");
    }
    call.SetMatrix(0, RotationOf(call.Quaternion(1)));
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"quaternionId", Identity},
    {"quaternionAdd", Add<1>},
    {"quaternionSub", Add<-1>},
    {"quaternionMul", Multiply},
    {"quaternionDiv", Divide},
    {"quaternionConjugate", Change<QuatConjugate>},
    {"quaternionInverse", Change<QuatInverse>},
    {"quaternionNormalize", Normalize},
    {"quaternionNorm", Norm},
    {"quaternionDot", Dot},
    {"quaternionSlerp", Slerp},
    {"quaternionFromAxisAngle", FromAxisAngle},
    {"quaternionFromEulers", FromEulers<AngleUnit::Radians>},
    {"quaternionFromEulersDegrees", FromEulers<AngleUnit::Degrees>},
    {"quaternionFromMatrix", FromMatrix},
    {"eulersFromQuaternion", ToEulers<AngleUnit::Radians>},
    {"eulersFromQuaternionDegrees", ToEulers<AngleUnit::Degrees>},
    {"matrixFromQuaternion", ToMatrix},
};

} // namespace

void BindNumbersQuaternionFunctions(Session& session) {
    BindHandlers(session, handlers, Gate::Free);
}
