#include "engine/scene/drawing/volume_draws.h"

#include <algorithm>

#include "engine/render/automatic_effects.h"
#include "engine/render/drawing.h"
#include "engine/render/scene_effects.h"
#include "engine/scene/drawing/object_draws.h"
#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/scene_bounds.h"
#include "engine/scene/view_culling.h"

namespace {

// Volumes grow away from a place, so the sun gets one: far enough for rays that are as good as
// parallel, and near enough for exact projections.
float SunDistance(float radius) {
    constexpr float usual = 1000, inRadii = 50;
    return std::max(usual, inRadii * radius);
}

// How far the object's volume reaches. What is large stands higher above the ground.
float LengthOfVolume(const SceneRecord& scene, const Object3D& mesh) {
    constexpr float ownReach = 1.4f, usualRadius = 5;
    return ownReach * mesh.radius +
           scene.shadowVolumeExtent * std::max(1.0f, mesh.radius / usualRadius);
}

// The pass's light as a lamp, for an object of this radius.
PassLight LampOf(const ScenePass& pass, const Vec3& object, float radius) {
    PassLight lamp = *pass.light;
    if (lamp.kind == LightKind::Daylight) {
        lamp.kind = LightKind::Point;
        lamp.position = object - lamp.direction * SunDistance(radius);
    }
    return lamp;
}

VertexBuffer* PlainVolumeEffect(const EffectSet& set) {
    static const size_t place = PlaceOfSceneEffect("EFFECT_SCRIPT_SHADOWVOLUM");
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

bool DrawVolume(const ScenePass& pass, const Object3D& mesh, const SceneObjectState& state,
                const Mat4& matrix, const auto& giveMore) {
    if (state.buffer != nullptr && IsBufferOfGlass(pass.device, *state.buffer)) {
        return false;
    }
    VertexBuffer* buffer = state.shadowBuffer.get();
    VertexBuffer* effect = buffer != nullptr ? EffectOfVolume(pass, state) : nullptr;
    if (effect == nullptr) {
        return false;
    }
    const PassLight lamp = LampOf(pass, TranslationOf(matrix), mesh.radius);
    ScenePass volume = pass;
    volume.light = &lamp;
    GiveShadowVolumeConstants(pass.device, *effect, lamp.position,
                              LengthOfVolume(pass.scene, mesh));
    giveMore(*effect);

    DrawnSurface surface = SurfaceOf(pass, state, matrix);
    surface.interpolant = buffer->interpolant;
    const int drawnIndices = buffer->drawIndexCount;
    if (buffer->edgeTriangleCount > 0 && !pass.scene.shadowVolumeCapTest) {
        buffer->drawIndexCount = 3 * buffer->edgeTriangleCount;
    }
    DrawSurface(volume, *buffer, effect, surface);
    buffer->drawIndexCount = drawnIndices;
    return true;
}

constexpr auto nothingMore = [](VertexBuffer&) {};

} // namespace

SunVolume SunVolumeOf(const ScenePass& pass, const Object3D& mesh) {
    return {.toSun = pass.light->direction * -SunDistance(mesh.radius),
            .length = LengthOfVolume(pass.scene, mesh)};
}

bool DrawSunVolumes(ScenePass& pass, VertexBuffer& buffer) {
    VertexBuffer* effect = PlainVolumeEffect(pass.scene.effectSet);
    if (effect == nullptr || effect->effect == nullptr) {
        return false;
    }
    // What lies behind the eye is thrown onto a plane before it, by rays that pass near it.
    const PassLight lamp = LampOf(pass, pass.scene.camera, 0);
    ScenePass volume = pass;
    volume.light = &lamp;
    GiveShadowVolumeConstants(pass.device, *effect, lamp.position, 0);
    const ScopedValue drawn(buffer.drawIndexCount,
                            buffer.edgeTriangleCount > 0 && !pass.scene.shadowVolumeCapTest
                                ? 3 * buffer.edgeTriangleCount
                                : buffer.indexCount);
    DrawSurface(volume, buffer, effect, {});
    return true;
}

bool DrawAddedShadowVolume(ScenePass& pass, SceneRecord& scene, int object,
                           const ObjectFrame& frame) {
    return IsAddedObject(scene, object) &&
           DrawVolume(pass, *scene.addedObjects[object], scene.addedStates[object], frame.matrix,
                      nothingMore);
}

bool DrawSkinnedShadowVolume(ScenePass& pass, SceneRecord& scene, int object,
                             const ObjectFrame& frame, ClonePose pose) {
    if (!IsWorldObject(scene, object) || scene.worldSkeletons[object] == nullptr) {
        return false;
    }
    Skeleton& skeleton = *scene.worldSkeletons[object];
    return DrawVolume(pass, *scene.worldObjects[object], scene.worldStates[object], frame.matrix,
                      [&](VertexBuffer& effect) {
                          GiveBonePalette(pass.device, effect, skeleton, frame.matrix, pose);
                      });
}

bool DrawKeyedShadowVolume(ScenePass& pass, SceneRecord& scene, int object,
                           const ObjectFrame& frame) {
    return IsWorldObject(scene, object) &&
           DrawVolume(pass, *scene.worldObjects[object], scene.worldStates[object], frame.matrix,
                      nothingMore);
}

void DrawAddedShadowVolumeAt(DrawingState& state, SceneRecord& scene, int object, int light,
                             const Mat4& matrix) {
    const bool isSun = light == daylightNumber;
    if (scene.device == nullptr || (!isSun && (light < 0 || light >= deviceLightCount))) {
        return;
    }
    ScenePass pass(state, scene);
    const PassLight lamp =
        isSun ? DaylightOfScene(pass)
              : PassLight{.number = light, .position = pass.device.lights[light].position};
    pass.purpose = DrawPurpose::ShadowVolume;
    pass.light = &lamp;
    DrawAddedShadowVolume(pass, scene, object, {.matrix = matrix});
}
