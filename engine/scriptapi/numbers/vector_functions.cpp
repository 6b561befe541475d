// Lengths, blends and perpendiculars of vectors, and headings about the vertical axis.

#include "engine/scriptapi/arguments/handlers.h"

namespace {

float Dot(ScriptCall& call) {
    return Vec3Dot(call.Vector(0), call.Vector(1));
}

float Norm(ScriptCall& call) {
    return Vec3Length(call.Vector(0));
}

// A vector without length stays as it is.
float NormalizeReturnLength(ScriptCall& call) {
    const Vec3 v = call.Vector(0);
    const float length = Vec3Length(v);
    if (length > 0) {
        call.SetVector(0, {v.x / length, v.y / length, v.z / length});
    }
    return length;
}

int32_t Normalize(ScriptCall& call) {
    NormalizeReturnLength(call);
    return 0;
}

int32_t Interpolate(ScriptCall& call) {
    call.SetVector(0, call.Vector(1) + (call.Vector(2) - call.Vector(1)) * call.Float(3));
    return 0;
}

Vec3 Perpendicular(const Vec3& direction, int which) {
    Vec3 result;
    Vec3PerpendicularBasis(result, direction, which);
    return result;
}

template <int which>
int32_t GetPerpendicular(ScriptCall& call) {
    call.SetVector(1, Perpendicular(call.Vector(0), which));
    return 0;
}

int32_t BaseFromNormal(ScriptCall& call) {
    const Vec3 normal = call.Vector(0);
    call.SetVector(1, Perpendicular(normal, 0));
    call.SetVector(2, Perpendicular(normal, 1));
    return 0;
}

int32_t GetVectorIntrinsics(ScriptCall& call) {
    call.SetVector(2, Perpendicular(call.Vector(1), call.Int(0)));
    return 0;
}

// ---- Headings, in degrees

// Turns from the angle towards the vector; `kept` is the share of the angle.
float BlendHeading(const Vec3& v, float angleDegrees, float kept) {
    Vec2 towards = {v.x, v.z};
    if (Vec2Normalize(towards) == 0) {
        return -90;
    }
    const float angle = angleDegrees * degreesToRadians;
    Vec2 blend = towards * (1 - kept) + Vec2{std::cos(angle), std::sin(angle)} * kept;
    Vec2Normalize(blend);
    if (std::abs(blend.x) > 1e-5f) {
        return std::atan2(blend.y, blend.x) * radiansToDegrees;
    }
    return towards.y >= 0 ? 90 : -90;
}

float AngleRotateY(ScriptCall& call) {
    return BlendHeading(call.Vector(0), call.Float(1), 0.75f);
}

float AngleRotateYInterpole(ScriptCall& call) {
    return BlendHeading(call.Vector(0), call.Float(1), call.Float(2));
}

float AngleRotateSetY(ScriptCall& call) {
    return BlendHeading(call.Vector(0), 0, 0);
}

constexpr ScriptHandler handlers[] = {
    {"dot", Dot},
    {"norm", Norm},
    {"normalize", Normalize},
    {"valuenormalize", NormalizeReturnLength},
    {"interpolation", Interpolate},
    {"tangent", GetPerpendicular<0>},
    {"binormal", GetPerpendicular<1>},
    {"base1", GetPerpendicular<0>},
    {"base2", GetPerpendicular<1>},
    {"baseFromNormal", BaseFromNormal},
    {"getVectorIntrinsics", GetVectorIntrinsics},
    {"angleRotateY", AngleRotateY},
    {"angleRotateYInterpole", AngleRotateYInterpole},
    {"angleRotateSetY", AngleRotateSetY},
};

} // namespace

void BindNumbersVectorFunctions(Session& session) {
    BindHandlers(session, handlers, Gate::Free);
}
