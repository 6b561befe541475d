// Squares that lie on surfaces, and heights that bend what lies over a rectangle.

#include "engine/game/thread_shares.h"
#include "engine/render/effect_parameters.h"
#include "engine/runtime/collisions/quarter_grid.h"
#include "engine/scene/scene_drawing.h"
#include "engine/scriptapi/arguments/mesh_shares.h"
#include "engine/scriptapi/arguments/variable_arguments.h"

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
    call.SetVector(0, ThreadShare<QuadFrame>(call).*field);
    return 0;
}

// ---- Heights

int32_t SetRow(ScriptCall& call) {
    if (auto* row = ElementAt(call, 0, ThreadShare<QuarterGrid>(call).quarterHeights)) {
        *row = {call.Float(1), call.Float(2), call.Float(3), call.Float(4)};
    }
    return 0;
}

// The first 16 numbers of a variable.
int32_t SetRows(ScriptCall& call) {
    const std::span<float> values = FloatsOf(call, FindNumberedVariable(call, 0));
    auto& heights = ThreadShare<QuarterGrid>(call).quarterHeights;
    for (size_t i = 0; i < std::min<size_t>(values.size(), 16); i++) {
        heights[i / 4][i % 4] = values[i];
    }
    return 0;
}

int32_t GiveRowsToEffect(ScriptCall& call) {
    const ScriptShader* shader = FindShader(call, 0);
    if (shader == nullptr) {
        return -1;
    }
    constexpr std::string_view names[] = {"raw0", "raw1", "raw2", "raw3"};
    const std::span<float> values = FloatsOf(call, FindNumberedVariable(call, 1));
    for (size_t row = 0; row < std::size(names) && 4 * row + 3 < values.size(); row++) {
        const float* v = &values[4 * row];
        SetEffectVector4Values(shader->buffer.get(), names[row], v[0], v[1], v[2], v[3]);
    }
    return 0;
}

int32_t MovePoint(ScriptCall& call) {
    const Vec3 point = call.Vector(0);
    const float height =
        QuarterHeight(ThreadShare<QuarterGrid>(call), point, call.Vector(2), call.Vector(4));
    call.SetVector(0, point + call.Vector(1) * height);
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"setQuarterRaw", SetRow},
    {"setQuartersRaw", SetRows},
    {"vertexQuarter", MovePoint},
    {"calcPatchQuad", CalculatePatch},
    {"point3DQuadPoint", GetOfFrame<&QuadFrame::rayHitPoint>},
    {"point3DQuadNorm", GetOfFrame<&QuadFrame::quadNormal>},
    {"point3DQuadTangent", GetOfFrame<&QuadFrame::quadTangent>},
    {"point3DQuadCotangent", GetOfFrame<&QuadFrame::quadCotangent>},
};

} // namespace

void BindDrawingPatchFunctions(Session& session) {
    static constexpr ScriptHandler deviceHandlers[] = {{"setVectorQuartersRaw", GiveRowsToEffect}};
    BindHandlers(session, handlers);
    BindHandlers(session, deviceHandlers, Gate::Device);
}
