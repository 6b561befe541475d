#include "engine/scene/baking/emittance.h"

#include <algorithm>

#include "engine/mesh/transforms.h"
#include "engine/render/render_device.h"
#include "engine/scene/baking/receivers.h"
#include "engine/scene/prelit_textures.h"
#include "engine/scene/scene_record.h"

namespace {

constexpr float emitterRange = 50;
constexpr int emittanceFlags =
    bufferPosition | bufferColor | bufferMap | bufferVertexMaps | bufferStatic;

// One step behind the emitter, whose light shines through it.
Vec3 LightBehind(const Object3D& emitter) {
    Vec3 sum;
    for (const ObjectFace& face : emitter.faces) {
        sum += face.normal;
    }
    Vec3Normalize(sum);
    return Transformed(-sum, StandingPlacement(emitter));
}

} // namespace

void ComputeEmittanceLighting(SceneRecord& scene) {
    std::vector<const Object3D*> emitters;
    std::vector<Receiver> receivers;
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        Object3D& object = *scene.worldObjects[i];
        if (object.faces.empty()) {
            continue;
        }
        if (object.status == emitterStatus) {
            object.placedByMatrix = false;
            TransformObjectVertices(object);
            emitters.push_back(&object);
        } else if (object.name != "NOEMITANCE") {
            receivers.push_back({i, nullptr});
        }
    }
    if (scene.device == nullptr || emitters.empty()) {
        return;
    }
    const PlainTolerances tolerances;
    BuildPrelitTextures(scene);
    ParallelFor(static_cast<int>(receivers.size()), 1, [&](int i, int) {
        const Object3D& object = *scene.worldObjects[receivers[i].object];
        receivers[i].mesh = MakeReceivingMesh(
            *(object.status != 0 ? DuplicateObjectFlipped(object) : DuplicateObject3D(object)));
    });

    RenderDevice& device = *scene.device;
    const auto throwLight = [&](const Object3D& mesh) {
        for (const Object3D* emitter : emitters) {
            SetRenderState(device, renderCull, cullBack);
            SetRenderState(device, renderBlend, blendAlpha);
            SetCurrentTexture(device, emitter->faces[0].nt);
            SetLight(device, device.lightCount, LightBehind(*emitter), 1, 1, 1, 0, emitterRange);
            ProjectEmitterOntoReceiver(device, device.lightCount, *emitter, mesh, 0);
        }
    };
    const auto buffers = ProjectOntoReceivers(scene, receivers, emittanceFlags, throwLight);
    for (size_t i = 0; i < receivers.size(); i++) {
        scene.worldStates[receivers[i].object].emittanceBuffer = buffers[i];
    }
}

void FreeWorldPrecalcBuffers(SceneRecord& scene) {
    for (WorldObjectState& state : scene.worldStates) {
        state.emittanceBuffer.reset();
    }
}
