// What reflecting objects show, and environment pictures of probes.

#include "engine/game/replaced_pictures.h"
#include "engine/game/scene_services.h"
#include "engine/game/scene_switches.h"
#include "engine/game/sky_dome.h"
#include "engine/image/picture_mapping.h"
#include "engine/render/builtin_textures.h"
#include "engine/scene/drawing/environment_views.h"
#include "engine/scriptapi/arguments/object_shares.h"
#include "engine/scriptapi/arguments/variable_arguments.h"
#include "engine/scriptapi/textures/texture_tables.h"

namespace {

// ---- The environment map

int32_t DrawEnvironment(ScriptCall& call) {
    RenderDevice& device = DeviceOf(call);
    const std::shared_ptr<SceneRecord> scene = KeepCurrentScene(*call.session);
    const int index = RenderTargetIndex(scene->envMapTarget);
    scene->envMapTexture = RenderTargetTextureIndex(scene->envMapTarget);
    if (index < 0 || device.renderTargets[index].target == nullptr) {
        return scene->envMapTexture;
    }
    constexpr int shapedTargets = 36;
    const Vec3 eye = call.Vector(1);
    Flush2DBatch(device);
    KeepRenderTarget(*call.session, scene->envMapTarget);
    const DeviceScope scope(device);
    SetRenderState(device, renderTarget, scene->envMapTarget);
    SetRenderState(device, renderTargetSetup, shapedTargets);
    ClearTargetBlack(device);
    SetProjectionForSize(device, CurrentTargetWidth(device), CurrentTargetHeight(device));
    Mat4 view;
    Mat4LookAlong(view, eye, scene->camera - eye, 0);
    SetViewMatrix(device, view);
    DrawSkyDome(device, SessionShare<SkyDome>(call), RunShare<DayNight>(call), environmentTexture);
    DrawEnvironmentView(*call.session->drawing, *scene, scene->camera, eye, call.Int(0));
    return scene->envMapTexture;
}

int32_t SetDrawEach(ScriptCall& call) {
    CurrentScene(call).drawEachEnviro = call.Int(0) == 1;
    return 0;
}

int32_t SetPrecalculated(ScriptCall& call) {
    SceneRecord& scene = CurrentScene(call);
    scene.envMapTexture =
        call.Int(0) < 0 ? RenderTargetTextureIndex(scene.envMapTarget) : call.Int(0);
    return 0;
}

int32_t SetStage(ScriptCall& call) {
    ShowOnStage(DeviceOf(call), call.Int(0), CurrentScene(call).envMapTexture);
    return 0;
}

int32_t SetInLight(ScriptCall& call) {
    CurrentScene(call).envMappingInLight = call.Int(0) != 0;
    return 0;
}

int32_t SetEnvMapped(ScriptCall& call) {
    Object3D* object = CurrentMeshToChange(call);
    if (object == nullptr) {
        return -1;
    }
    if (call.Int(0) == 0 || call.Int(0) == 1) {
        object->envMapped = call.Int(0) == 1;
    }
    object->changed = true;
    return 0;
}

// ---- The probe

int32_t InitProbe(ScriptCall& call) {
    const int64_t side = call.Int(0);
    ProbeImage probe;
    if (side < 1 || !CreateImage(probe.probeImage, 3 * side, 4 * side)) {
        return -1;
    }
    probe.probeCellSize = call.Int(0);
    ThreadShare<ProbeImage>(call) = std::move(probe);
    return 0;
}

int32_t FreeProbe(ScriptCall& call) {
    ThreadShare<ProbeImage>(call) = {};
    return 0;
}

template <bool isTurned>
int32_t CreateMap(ScriptCall& call) {
    const int size = call.Int(0);
    const std::span<char> target = NamedText(call, 1);
    if (size < 1 || target.empty() || target.size() < ByteCount(size, size, 4)) {
        return 0;
    }
    const ImageBuffer map = BuildLatLongFromProbe(ThreadShare<ProbeImage>(call).probeImage, size);
    if (map.pixels.empty()) {
        return 0;
    }
    for (size_t row = 0; row < static_cast<size_t>(size); row++) {
        for (size_t column = 0; column < static_cast<size_t>(size); column++) {
            const size_t to = isTurned ? column * size + row : row * size + column;
            std::copy_n(&map.pixels[4 * (row * size + column)], 4, &target[4 * to]);
        }
    }
    return size;
}

constexpr ScriptHandler handlers[] = {
    {"drawEnviro", DrawEnvironment, Gate::Device},
    {"drawEachEnviro", SetDrawEach},
    {"setEnviroPrecalc", SetPrecalculated},
    {"setTextureEnviro", SetStage, Gate::Device},
    {"drawEnvMappingInLight", SetInLight},
    {"setEnvMap", SetEnvMapped},
    {"initProbe", InitProbe},
    {"freeProbe", FreeProbe},
    {"createEnvMapFromProbe", CreateMap<false>},
    {"createEnvMapFromProbeFlip", CreateMap<true>},
};

} // namespace

void BindTexturesEnvironmentFunctions(Session& session) {
    BindHandlers(session, handlers);
}
