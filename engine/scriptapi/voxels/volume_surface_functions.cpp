// Surfaces of volumes, also on the way from one volume to another.

#include "engine/game/draw_sequence.h"
#include "engine/geometry/iso_surface.h"
#include "engine/mesh/mapping.h"
#include "engine/mesh/normals.h"
#include "engine/mesh/transforms.h"
#include "engine/render/effect_parameters.h"
#include "engine/render/object_buffers.h"
#include "engine/render/render_device.h"
#include "engine/scene/drawing/scene_pass.h"
#include "engine/scriptapi/arguments/scene_arguments.h"
#include "engine/scriptapi/voxels/placed_surfaces.h"
#include "engine/scriptapi/voxels/script_volumes.h"

namespace {

// ---- Making it

struct MorphedVolumes {
    VoxelVolume *from = nullptr, *to = nullptr;
};

// Both have voxels, and equally many. Else it is reported.
std::optional<MorphedVolumes> FindVolumes(const ScriptCall& call) {
    ScriptVolumes& volumes = RunShare<ScriptVolumes>(call);
    const MorphedVolumes found = {ElementAt(call, 1, volumes.volumes),
                                  ElementAt(call, 2, volumes.volumes)};
    if (found.from == nullptr || found.to == nullptr || found.from->dimension == 0 ||
        found.from->dimension != found.to->dimension) {
        call.Fail(notInitialized);
        return std::nullopt;
    }
    return found;
}

Vec3 Scaled(const Vec3& point, const Vec3& scale) {
    return {point.x * scale.x, point.y * scale.y, point.z * scale.z};
}

// From voxels to the box between those of the two volumes.
void PlaceInBox(Object3D& surface, const MorphedVolumes& volumes, float moment) {
    const VoxelVolume &from = *volumes.from, &to = *volumes.to;
    const Vec3 min = from.min + (to.min - from.min) * moment;
    const Vec3 max = from.max + (to.max - from.max) * moment;
    const Vec3 voxel = (max - min) * (1 / static_cast<float>(from.dimension));
    for (ObjectVertex& vertex : surface.vertices) {
        SetPosition(vertex, min + Scaled(Position(vertex), voxel));
    }
}

// Of the work field. The arguments 3 and 4 are the size of its cells, and its texture.
void MakeSurface(const ScriptCall& call, const MorphedVolumes& volumes, float moment, int flags) {
    ScriptVolumes& state = RunShare<ScriptVolumes>(call);
    state.surface = {};
    state.buffer.reset();
    state.wasMade = true;
    RunShare<DrawnMeshes>(call).meshes.erase(drawnVolume);
    std::unique_ptr<Object3D> surface = PolygonizeIsoSurface({.field = state.workField,
                                                              .n = volumes.from->dimension,
                                                              .level = state.isoLevel,
                                                              .cellSize = call.Float(3),
                                                              .refineSteps = state.refineSteps});
    if (surface == nullptr || surface->faces.empty()) {
        return;
    }
    surface->name = "Volum";
    PlaceInBox(*surface, volumes, moment);
    CenterObjectOnCentroid(*surface, state.position);
    MapSpherical(*surface);
    for (ObjectVertex& vertex : surface->vertices) {
        SetPosition(vertex, Scaled(Position(vertex), state.scale));
    }
    ComputeSmoothVertexNormals(*surface); // the map has a seam
    for (ObjectFace& face : surface->faces) {
        face.nt = static_cast<int16_t>(call.Int(4));
    }
    state.surface = std::move(*surface);
    state.buffer = CreateVertexBufferFromObject(DeviceOf(call), state.surface, flags);
    RunShare<DrawnMeshes>(call).meshes[drawnVolume] = state.buffer;
}

constexpr int morphFlags = bufferPosition | bufferNormal | bufferMap | bufferVertexMaps |
                           bufferSecondTexture | bufferSharedVertices;

int32_t ShowBlend(ScriptCall& call) {
    const std::optional<MorphedVolumes> volumes = FindVolumes(call);
    if (!volumes) {
        return -1;
    }
    ScriptVolumes& state = RunShare<ScriptVolumes>(call);
    const int moment = std::clamp(call.Int(0), 0, 255);
    BlendVolumes(*volumes->from, *volumes->to, moment, state.morphEase, state.workField);
    MakeSurface(call, *volumes, static_cast<float>(moment) / 255, morphFlags | bufferStatic);
    return 0;
}

int32_t StepMorph(ScriptCall& call) {
    constexpr int start = 0, finish = 255;
    const std::optional<MorphedVolumes> volumes = FindVolumes(call);
    if (!volumes) {
        return -1;
    }
    ScriptVolumes& state = RunShare<ScriptVolumes>(call);
    const int step = std::max(call.Int(0), 0);
    bool isMoving = true;
    if (step == start || state.workField.size() != volumes->to->cells->size()) {
        state.workField = *volumes->from->cells;
        state.morphLength = VolumeDifference(*volumes->from, *volumes->to);
        state.morphSteps = 0;
    }
    if (step == finish) {
        state.workField = *volumes->to->cells;
        state.morphSteps = state.morphLength;
        isMoving = false;
    } else if (step != start) {
        isMoving = MorphTowardsVolume(*volumes->to, step, state.workField);
        state.morphSteps = std::min(state.morphSteps + std::min(step, finish), state.morphLength);
    }
    const float moment = state.morphLength > 0 ? static_cast<float>(state.morphSteps) /
                                                     static_cast<float>(state.morphLength)
                                               : 1;
    MakeSurface(call, *volumes, moment, morphFlags);
    return isMoving;
}

// ---- Drawing it

// With a picture of the surroundings, which the first argument names.
void DrawSurfaceWith(ScriptCall& call, VertexBuffer& effect) {
    constexpr int texture = 1, bumpMap = 5, firstStage = 6; // of SetEffectTextureName
    const ScriptVolumes& state = RunShare<ScriptVolumes>(call);
    SceneRecord& scene = CurrentScene(call);
    RenderDevice& device = DeviceOf(call);
    if (state.buffer == nullptr) {
        return;
    }
    ScenePass pass(*call.session->drawing, scene);
    const PassLight sun = DaylightOfScene(pass);
    pass.light = &sun;
    SetRenderState(device, renderDepth, depthOn);
    SetRenderState(device, renderBlend, blendOff);
    SetCurrentTexture(device, DeviceTexture(call, 0));
    state.buffer->centre = scene.camera;
    FreeTextureNames(effect);
    SetEffectTextureName(effect, "Tex", texture);
    SetEffectTextureName(effect, "Bump", bumpMap);
    SetEffectTextureName(effect, "Env", firstStage);
    DrawSurface(pass, *state.buffer, &effect,
                {.world = PlaceInWorld(state.position, state.rotation),
                 .ambient = {scene.ambient.x, scene.ambient.y, scene.ambient.z}});
}

int32_t DrawVolume(ScriptCall& call) {
    if (!RunShare<ScriptVolumes>(call).wasMade) {
        return call.Fail(notInitialized);
    }
    const std::shared_ptr<VertexBuffer> effect =
        SceneEffectOf(CurrentScene(call).effectSet, "EFFECT_SCRIPT_BUMP_ENVMAP_BASIC");
    if (effect != nullptr) {
        // Reflecting objects are drawn with it, too, and bring their own surroundings.
        const ScopedValue names(effect->textureNames, effect->textureNames);
        const ScopedValue parameters(effect->textureParams, effect->textureParams);
        DrawSurfaceWith(call, *effect);
    }
    return 0;
}

int32_t DrawVolumeWithShader(ScriptCall& call) {
    if (!RunShare<ScriptVolumes>(call).wasMade) {
        return call.Fail(notInitialized);
    }
    const ScriptShader* shader = FindShader(call, 1);
    if (shader == nullptr) {
        return -1;
    }
    DrawSurfaceWith(call, *shader->buffer);
    return 0;
}

int32_t AddVolumeToScene(ScriptCall& call) {
    const ScriptVolumes& state = RunShare<ScriptVolumes>(call);
    return AddSurfaceToScene(call, state.surface, state.position, state.rotation);
}

constexpr ScriptHandler handlers[] = {
    {"volumInterpol", ShowBlend, Gate::Device},
    {"volumIncrementDecrementOne", StepMorph, Gate::Device},
    {"volumDraw", DrawVolume, Gate::Device},
    {"volumDrawShader", DrawVolumeWithShader, Gate::Device},
    {"volumUploadAdded", AddVolumeToScene, Gate::Device},
};

} // namespace

void BindVoxelsVolumeSurfaceFunctions(Session& session) {
    BindHandlers(session, handlers);
}
