#include "engine/scene/drawing/volume_draws.h"

#include "engine/render/automatic_effects.h"
#include "engine/render/scene_effects.h"
#include "engine/scene/drawing/object_draws.h"
#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/scene_bounds.h"
#include "engine/scene/view_culling.h"

namespace {

// Volumes grow away from a place, so the sun gets one: far enough for rays that are as good as
// parallel, and near enough for exact projections.
constexpr float sunDistance = 1000;

constexpr float ownReach = 1.4f; // of the object's radius

// The pass's light as a lamp.
PassLight LampOf(const ScenePass& pass, const Vec3& object) {
    PassLight lamp = *pass.light;
    if (lamp.kind == LightKind::Daylight) {
        lamp.kind = LightKind::Point;
        lamp.position = object - lamp.direction * sunDistance;
    }
    return lamp;
}

VertexBuffer* PlainVolumeEffect(const EffectSet& set) {
    static const size_t place =
        std::ranges::find(SceneEffects(), "EFFECT_SCRIPT_SHADOWVOLUM", &SceneEffect::name) -
        SceneEffects().begin();
    return set.effects[place].get();
}

// The object's own effect, that of its buffer, or the one for volumes that don't move.
VertexBuffer* EffectOfVolume(const ScenePass& pass, const SceneObjectState& state) {
    const ShaderContexts* contexts = state.shaderContexts.get();
    VertexBuffer* effect =
        contexts != nullptr && contexts->edgesDG != nullptr ? contexts->edgesDG.get()
        : state.shadowBuffer->effect != nullptr             ? state.shadowBuffer.get()
                                                : PlainVolumeEffect(pass.scene.effectSet);
    return effect != nullptr && effect->effect != nullptr ? effect : nullptr;
}

// Unless the eye may stand in the shadow, its sides are enough.
bool NeedsCaps(const ScenePass& pass, const Object3D& mesh, const Vec3& place, const Vec3& light) {
    Vec3 axis = place + mesh.boxCentre - light;
    return !pass.scene.shadowVolumeCapTest ||
           ProjectOntoLightAxis(light, axis, pass.scene.camera, BoxRadius(mesh));
}

bool DrawVolume(const ScenePass& pass, const Object3D& mesh, const SceneObjectState& state,
                const Mat4& matrix, const auto& giveMore) {
    VertexBuffer* buffer = state.shadowBuffer.get();
    VertexBuffer* effect = buffer != nullptr ? EffectOfVolume(pass, state) : nullptr;
    if (effect == nullptr) {
        return false;
    }
    const Vec3 place = {matrix[12], matrix[13], matrix[14]};
    const PassLight lamp = LampOf(pass, place);
    ScenePass volume = pass;
    volume.light = &lamp;
    GiveShadowVolumeConstants(pass.device, *effect, lamp.position,
                              ownReach * mesh.radius + pass.scene.shadowVolumeExtent);
    giveMore(*effect);

    DrawnSurface surface = SurfaceOf(pass, state, matrix);
    surface.interpolant = buffer->interpolant;
    const int drawnIndices = buffer->drawIndexCount;
    if (buffer->edgeTriangleCount > 0 && !NeedsCaps(pass, mesh, place, lamp.position)) {
        buffer->drawIndexCount = 3 * buffer->edgeTriangleCount;
    }
    DrawSurface(volume, *buffer, effect, surface);
    buffer->drawIndexCount = drawnIndices;
    return true;
}

constexpr auto nothingMore = [](VertexBuffer&) {};

} // namespace

bool DrawAddedShadowVolume(ScenePass& pass, SceneRecord& scene, int object,
                           const ObjectFrame& frame) {
    return IsAddedObject(scene, object) &&
           DrawVolume(pass, *scene.addedObjects[object], scene.addedStates[object], frame.matrix,
                      nothingMore);
}

bool DrawSkinnedShadowVolume(ScenePass&, SceneRecord&, int, const ObjectFrame&, ClonePose) {
    return {};
}

bool DrawKeyedShadowVolume(ScenePass&, SceneRecord&, int, const ObjectFrame&) {
    return {};
}

void DrawAddedShadowVolumeAt(DrawingState&, SceneRecord&, int, int, const Mat4&) {}
