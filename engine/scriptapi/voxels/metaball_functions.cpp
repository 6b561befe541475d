// Balls and tubes that melt into each other.

#include "engine/game/draw_sequence.h"
#include "engine/geometry/surface.h"
#include "engine/render/drawing.h"
#include "engine/render/render_device.h"
#include "engine/runtime/volumes/metaball_field.h"
#include "engine/script/gate.h"
#include "engine/scriptapi/arguments/scene_arguments.h"
#include "engine/scriptapi/voxels/placed_surfaces.h"

namespace {

constexpr float strengthOfRadius = 1000;

// A run share.
struct ScriptMetaballs {
    MetaballField field = {.envmap = false};
    Vec3 metaballBoundCentre; // sources farther away are left out
    float metaballBoundRadius2 = 10;

    bool IsNear(const Vec3& point) const {
        const Vec3 way = point - metaballBoundCentre;
        return Vec3Dot(way, way) < metaballBoundRadius2;
    }
};

int32_t StartAnew(ScriptCall& call) {
    ScriptMetaballs& metaballs = RunShare<ScriptMetaballs>(call);
    metaballs.field.balls.clear();
    metaballs.metaballBoundCentre = VectorFrom(call, 0);
    metaballs.metaballBoundRadius2 = call.Float(3) * call.Float(3);
    return 0;
}

template <auto Add>
int32_t AddBall(const ScriptCall& call, const Vec3& centre, float radius) {
    ScriptMetaballs& metaballs = RunShare<ScriptMetaballs>(call);
    if (metaballs.IsNear(centre)) {
        (void)Add(metaballs.field, centre, strengthOfRadius * radius);
    }
    return 0;
}

template <auto Add>
int32_t AddAtNumbers(ScriptCall& call) {
    return AddBall<Add>(call, VectorFrom(call, 0), call.Float(3));
}

template <auto Add>
int32_t AddAtVector(ScriptCall& call) {
    return AddBall<Add>(call, call.Vector(0), call.Float(1));
}

template <auto Add>
int32_t AddTube(ScriptCall& call) {
    ScriptMetaballs& metaballs = RunShare<ScriptMetaballs>(call);
    const Vec3 a = call.Vector(0), b = call.Vector(1);
    if (metaballs.IsNear(a) || metaballs.IsNear(b)) {
        (void)Add(metaballs.field, a, b, strengthOfRadius * call.Float(2),
                  strengthOfRadius * call.Float(3));
    }
    return 0;
}

// ---- The surface

int32_t MakeSurface(ScriptCall& call) {
    constexpr float cellOfPercent = 0.1f;
    MetaballField& field = RunShare<ScriptMetaballs>(call).field;
    field.potential = strengthOfRadius * call.Float(0);
    field.cellSize = cellOfPercent * call.Float(1);
    field.envmap = call.Int(2) == 1;
    field.device = &DeviceOf(call);
    CalculateMetaballs(field, [&call] { return ScriptGoesOn(call.context); });
    RunShare<DrawnMeshes>(call).meshes[drawnMetaballs] = field.buffer;
    return 0;
}

int32_t DrawSurfaceWithTexture(ScriptCall& call) {
    RenderDevice& device = DeviceOf(call);
    const MetaballField& field = RunShare<ScriptMetaballs>(call).field;
    SetRenderState(device, renderDepth, depthOn);
    if (field.buffer == nullptr) {
        return 0;
    }
    Mat4 world;
    Mat4TranslateVec(world, {field.object.x, field.object.y, field.object.z});
    SetWorldMatrix(device, world);
    SetCurrentTexture(device, DeviceTexture(call, 0));
    if (call.count > 1) {
        SetCurrentTexture2(device, DeviceTexture(call, 1));
    }
    SetCurrentVertexBuffer(device, field.buffer.get());
    DrawVertexBuffer(device);
    return 0;
}

int32_t AddMetaballsToScene(ScriptCall& call) {
    const Object3D& surface = RunShare<ScriptMetaballs>(call).field.object;
    return AddSurfaceToScene(call, surface, {surface.x, surface.y, surface.z}, {});
}

int32_t FreeSurface(ScriptCall& call) {
    FreeMetaballObject(RunShare<ScriptMetaballs>(call).field);
    RunShare<DrawnMeshes>(call).meshes.erase(drawnMetaballs);
    return 0;
}

// ---- The field

float GetPotential(ScriptCall& call) {
    return EvaluateMetaballField(RunShare<ScriptMetaballs>(call).field, call.Vector(0));
}

int32_t GetGradient(ScriptCall& call) {
    call.SetVector(1, MetaballSurfaceNormal(RunShare<ScriptMetaballs>(call).field, call.Vector(0)));
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"metaballReset", StartAnew},
    {"metaballAdd", AddAtNumbers<MetaballAdd>},
    {"metaballAddV", AddAtVector<MetaballAdd>},
    {"metaballSub", AddAtNumbers<MetaballSub>},
    {"metaballSubV", AddAtVector<MetaballSub>},
    {"metaballAddTube", AddTube<MetaballAddTube>},
    {"metaballSubTube", AddTube<MetaballSubTube>},
    {"metaballCalculate", MakeSurface, Gate::Device},
    {"metaballDraw", DrawSurfaceWithTexture, Gate::Device},
    {"metaballDrawEnvmap", DrawSurfaceWithTexture, Gate::Device},
    {"metaballUploadAdded", AddMetaballsToScene, Gate::Device},
    {"metaballFree", FreeSurface, Gate::Device},
    {"metaballPotential", GetPotential},
    {"metaballGradiant", GetGradient},
};

} // namespace

void BindVoxelsMetaballFunctions(Session& session) {
    BindHandlers(session, handlers);
}
