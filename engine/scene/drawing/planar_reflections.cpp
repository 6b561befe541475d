#include "engine/scene/drawing/planar_reflections.h"

#include "engine/math/directions.h"
#include "engine/mesh/transforms.h"
#include "engine/render/effect_parameters.h"
#include "engine/scene/drawing/mirrored_view.h"
#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/drawing/world_draws.h"
#include "engine/scene/view_culling.h"

namespace {

constexpr int softeningTarget = 50044;

// A script that hides the water may draw it by itself, with the picture in the target.
bool Reflects(const SceneRecord& scene, int object) {
    const WorldObjectState& state = scene.worldStates[object];
    const bool isShown = scene.reflectionMode ? !state.leftOut : IsShown(state);
    return state.inView && isShown && IsWaterSurface(scene, object);
}

// The first surface that is seen and near enough; -1: none.
int FindReflectingSurface(const DrawingState& state, const SceneRecord& scene) {
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        const Object3D& mesh = *scene.worldObjects[i];
        const Vec3 way = StandingPosition(mesh) - scene.target;
        const float reach = mesh.radius * 0.70710677f + scene.zfar / state.zfarWaterDivisor;
        if (way.y < 0.5f * scene.zfar && Vec3Length(way) < reach && Reflects(scene, i) &&
            IsWorldObjectInView(scene, i, true)) {
            return i;
        }
    }
    return -1;
}

// The target takes the whole view, whatever its shape is. False: the device can't make it.
bool OpenTarget(DrawingState& state, SceneRecord& scene) {
    RenderDevice& device = *scene.device;
    const int index = RenderTargetIndex(scene.waterTarget);
    if (index < 0 || !device.renderTargetsEnabled ||
        (device.renderTargets[index].target == nullptr &&
         !CreateRenderTarget(device, index, device.screenWidth, device.screenHeight))) {
        return false;
    }
    SetRenderState(device, renderTarget, scene.waterTarget);
    ClearTargetBlack(device);
    state.waterPictures[RenderTargetTextureIndex(scene.waterTarget)] = &scene;
    return true;
}

// Where the surfaces are seen, the stencil becomes 1 and the picture black.
void MarkSurfaces(DrawingState& state, SceneRecord& scene) {
    RenderDevice& device = *scene.device;
    const DeviceScope scope(device);
    ScenePass pass(state, scene);
    pass.purpose = DrawPurpose::Ambient;
    SetPassStates(pass);
    ClearStencil(device);
    SetRenderState(device, renderTarget, passStencil);
    SetRenderState(device, renderStencil, stencilSetOne);
    SetRenderState(device, renderCull, cullNone);
    const auto ambient = SceneEffectOf(scene.effectSet, "EFFECT_SCRIPT_AMBIENT");
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        const WorldObjectState& surface = scene.worldStates[i];
        if (Reflects(scene, i)) {
            // Its state still has the place that it had in the last frame.
            Mat4 place;
            Mat4Multiply(place, StandingPlacement(*scene.worldObjects[i]), PlacementOf(scene));
            DrawSurface(pass, *surface.buffer, surface.smoothing == 1 ? ambient.get() : nullptr,
                        SurfaceOf(pass, surface, place));
        }
    }
    SetPassStates(pass);
    SetRenderState(device, renderTarget, passStencilAndDepth);
    SetRenderState(device, renderStencil, stencilEqualOne);
    SetRenderState(device, renderDepth, depthAlways);
    DrawQuad2DNow(device, 0, 0, static_cast<float>(CurrentTargetWidth(device)),
                  static_cast<float>(CurrentTargetHeight(device)), 0, 0, 1, 1, 0, 0, 0);
}

// Through another target and back.
void SoftenPicture(SceneRecord& scene, int count, float step) {
    RenderDevice& device = *scene.device;
    const auto blur = SceneEffectOf(scene.effectSet, "EFFECT_SCRIPT_SHADER_DOF");
    const int index = RenderTargetIndex(softeningTarget);
    const int width = CurrentTargetWidth(device), height = CurrentTargetHeight(device);
    if (count <= 0 || blur == nullptr ||
        (device.renderTargets[index].target == nullptr &&
         !CreateRenderTarget(device, index, width, height))) {
        return;
    }
    const auto copy = [&](int texture, int target, float right, float bottom) {
        SetRenderState(device, renderTarget, target);
        SetRenderState(device, renderTarget, passRender);
        SetRenderState(device, renderStencil, stencilOff);
        SetRenderState(device, renderBlend, blendOff);
        SetRenderState(device, renderDepth, depthOff);
        SetRenderState(device, renderDepthBias, 0);
        SetCurrentTexture(device, texture);
        DrawQuad2DAlpha(device, 0, 0, static_cast<float>(width), static_cast<float>(height), 0, 0,
                        right, bottom, 1, 1, 1, 1);
        Flush2DBatch(device);
    };
    SetEffectVector4(blur.get(), "PARAMS", {0, step, 1, 1 / static_cast<float>(count)});
    Set2DBatchEffect(device, blur);
    copy(RenderTargetTextureIndex(scene.waterTarget), softeningTarget, 1, 1);
    Set2DBatchEffect(device, nullptr);
    const RenderTarget& softened = device.renderTargets[index];
    copy(RenderTargetTextureIndex(softeningTarget), scene.waterTarget,
         static_cast<float>(width) / static_cast<float>(softened.width),
         static_cast<float>(height) / static_cast<float>(softened.height));
    SetRenderState(device, renderDepth, depthOn);
}

} // namespace

bool RenderReflectionSurfaces(DrawingState& state, SceneRecord& scene) {
    scene.reflectionPlaneIndex = -1;
    // The last frame's picture would stand still on water that mirrors nothing now.
    std::erase_if(state.waterPictures, [&](const auto& each) { return each.second == &scene; });
    if (scene.device == nullptr || !scene.exteriorReflections) {
        return false;
    }
    const int surface = FindReflectingSurface(state, scene);
    if (surface < 0) {
        return false;
    }
    const Vec4 plane = NormalizedPlane(scene.worldObjects[surface]->planes[0]);
    const Vec3 normal = {plane.x, plane.y, plane.z};
    const bool isSeenFromBehind = Vec3Dot(normal, scene.camera) + plane.w > 0;
    const int previousTarget = scene.device->currentTargetId;
    if (normal == Vec3() || isSeenFromBehind ||
        (scene.reflectionMode && !OpenTarget(state, scene))) {
        return false;
    }
    if (!scene.reflectionMode) {
        MarkSurfaces(state, scene);
        SetRenderState(*scene.device, renderStencil, stencilEqualOne); // for fog and scripts, too
    }
    Mat4 reflection;
    Mat4Reflect(reflection, plane.x, plane.y, plane.z, plane.w);
    SetReflectionMatrix(*scene.device, reflection);
    // The eye is on the other side.
    CutViewAtMirror(*scene.device, {-plane.x, -plane.y, -plane.z, -plane.w});
    scene.reflectionCull = true;
    scene.reflectionPreviousTarget = previousTarget;
    scene.reflectionPlaneIndex = surface;
    scene.reflectionPlaneEquation = plane;
    return true;
}

void ApplyScreenPostEffects(DrawingState&, SceneRecord& scene) {
    const int surface = scene.reflectionPlaneIndex;
    if (scene.device == nullptr || surface < 0) {
        return;
    }
    RenderDevice& device = *scene.device;
    SetReflectionMatrix(device, Mat4());
    UncutView(device);
    scene.reflectionCull = false;
    if (scene.reflectionMode && IsWorldObject(scene, surface)) { // scripts ran
        const Object3D& mesh = *scene.worldObjects[surface];
        SoftenPicture(scene, mesh.planeReflectionCount[0], mesh.planeReflectionStep[0]);
    }
    if (device.currentTargetId != scene.reflectionPreviousTarget) { // whatever mode scripts chose
        SetRenderState(device, renderTarget, scene.reflectionPreviousTarget);
    }
    SetRenderState(device, renderDepth, depthOn);
    SetRenderState(device, renderDepth, depthLessOrEqual);
    SetRenderState(device, renderTarget, passRender);
    SetRenderState(device, renderStencil, stencilOff);
    if (!scene.reflectionMode) {
        ClearDepth(device);
        ClearStencil(device);
    }
}

bool IsExcludedFromReflection(const Object3D& object, const Object3D& mirror) {
    constexpr float flattest = 0.9f, largestShare = 0.8f, shallowest = 2;
    if (object.faces.empty() || &object == &mirror || mirror.planeCount > 1 ||
        std::abs(NormalizedPlane(mirror.planes[0]).y) < flattest) {
        return false;
    }
    const auto footprint = [](const Object3D& mesh) {
        return (mesh.calcBox[1] - mesh.calcBox[0]) * (mesh.calcBox[5] - mesh.calcBox[4]);
    };
    const float level = mirror.calcBox[2], top = object.calcBox[2], bottom = object.calcBox[3];
    const bool risesHigh = std::abs(top - level) > 2 * std::abs(bottom - level) && level > object.y;
    return !risesHigh && footprint(object) <= largestShare * footprint(mirror) &&
           bottom > level + shallowest;
}
