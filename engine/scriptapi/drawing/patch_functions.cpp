// Squares that lie on surfaces.

#include "engine/scriptapi/arguments/mesh_shares.h"

namespace {

// Across the normal, around a point.
int32_t CalculatePatch(ScriptCall& call) {
    const Vec3 centre = call.Vector(0), normal = call.Vector(1);
    Vec3 u, v;
    Vec3PerpendicularBasis(u, normal, 0);
    Vec3PerpendicularBasis(v, normal, 1);
    u *= call.Float(2);
    v *= call.Float(2);
    call.SetVector(3, centre + u - v);
    call.SetVector(4, centre + u + v);
    call.SetVector(5, centre - u + v);
    call.SetVector(6, centre - u - v);
    return 0;
}

// Of the last square that was laid on an object.
template <Vec3 QuadFrame::*field>
int32_t GetOfFrame(ScriptCall& call) {
    call.SetVector(0, RunShare<QuadFrame>(call).*field);
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"calcPatchQuad", CalculatePatch},
    {"point3DQuadPoint", GetOfFrame<&QuadFrame::rayHitPoint>},
    {"point3DQuadNorm", GetOfFrame<&QuadFrame::quadNormal>},
    {"point3DQuadTangent", GetOfFrame<&QuadFrame::quadTangent>},
    {"point3DQuadCotangent", GetOfFrame<&QuadFrame::quadCotangent>},
};

} // namespace

void BindPatchFunctions(Session& session) {
    BindHandlers(session, handlers);
}
