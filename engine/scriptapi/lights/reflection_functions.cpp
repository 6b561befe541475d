// Mirrors: planes that scripts draw through, and how the engine's own reflections look.

#include "engine/game/game_camera.h"
#include "engine/game/run_settings.h"
#include "engine/game/thread_shares.h"
#include "engine/math/directions.h"
#include "engine/mesh/object3d.h"
#include "engine/render/effect_parameters.h"
#include "engine/render/render_device.h"
#include "engine/scriptapi/arguments/object_shares.h"
#include "engine/scriptapi/lights/setting_handlers.h"
#include "engine/scriptapi/lights/texture_stages.h"
#include "engine/session/game_host.h"

namespace {

// ---- Planes: a point and a normal, or a, b, c and d

Vec4 PlaneAtPoint(const ScriptCall& call) {
    const Vec3 normal = call.Vector(1);
    return {normal.x, normal.y, normal.z, -Vec3Dot(call.Vector(0), normal)};
}

Vec4 PlaneOfNumbers(const ScriptCall& call) {
    return {call.Float(0), call.Float(1), call.Float(2), call.Float(3)};
}

Mat4 MirrorIn(const Vec4& plane) {
    const Vec4 unit = NormalizedPlane(plane);
    Mat4 mirror;
    Mat4Reflect(mirror, unit.x, unit.y, unit.z, unit.w);
    return mirror;
}

template <Mat4 ReflectionMatrices::*matrix, Vec4 (*Plane)(const ScriptCall&)>
int32_t SetMatrix(ScriptCall& call) {
    ThreadShare<ReflectionMatrices>(call).*matrix = MirrorIn(Plane(call));
    return 0;
}

template <Mat4 ReflectionMatrices::*matrix>
int32_t ResetMatrix(ScriptCall& call) {
    ThreadShare<ReflectionMatrices>(call).*matrix = {};
    return 0;
}

int32_t GiveMatrixToEffect(ScriptCall& call) {
    const ScriptShader* shader = FindShader(call, 0);
    if (shader == nullptr) {
        return -1;
    }
    const Mat4& matrix = ThreadShare<ReflectionMatrices>(call).builtInReflection;
    SetEffectMatrix(shader->buffer.get(), call.Text(1), matrix);
    SavedEffectParameter& saved = FindOrAddSavedParameter(*shader->buffer, call.Text(1));
    saved.kind = SavedKind::Matrix;
    saved.matrix = matrix;
    return 0;
}

// ---- The plane that the scene is drawn in

int32_t SetScenePlane(ScriptCall& call) {
    RenderDevice& device = DeviceOf(call);
    SceneRecord& scene = CurrentScene(call);
    const Vec4 plane = PlaneOfNumbers(call);
    SetReflectionMatrix(device, MirrorIn(plane));
    scene.reflectionPlaneIndex = 0;
    scene.reflectionPlaneEquation = NormalizedPlane(plane);
    if (call.Int(4) == 0) {
        scene.reflectionCull = false;
        return 0;
    }
    scene.reflectionPlaneSet = scene.reflectionCull = true;
    SetViewport(device, 0, 0, CurrentTargetWidth(device), CurrentTargetHeight(device));
    SetProjectionForSize(device, ViewportWidth(*call.session), ViewportHeight(*call.session));
    SetViewMatrix(device, scene.viewMatrix);
    return 0;
}

int32_t ResetScenePlane(ScriptCall& call) {
    SceneRecord& scene = CurrentScene(call);
    SetReflectionMatrix(DeviceOf(call), {});
    scene.reflectionPlaneSet = scene.reflectionCull = false;
    return 0;
}

// ---- Points

// As a ball bounces: the point's mirror image in the plane that was hit last.
int32_t ReflectPoint(ScriptCall& call) {
    CollisionResult& hit = ThreadShare<CollisionResult>(call);
    const Vec3 point = call.Vector(0), normal = hit.lastHitNormal;
    const float away = 2 * Vec3Dot(normal, hit.lastHitPoint - point);
    hit.lastHitResult = hit.lastHitPoint * 2 - point - normal * away;
    return 0;
}

// ---- How reflections look

struct ReflectionPicture {
    int texture = 0, target = 0;
};
constexpr ReflectionPicture small = {-6, 50043}, large = {-8, 50045};

int32_t SetReflectionDetails(ScriptCall& call) {
    const int details = call.Int(0);
    SceneRecord& scene = CurrentScene(call);
    if (details < -2 || details > 2) {
        return 0;
    }
    scene.reflectionDetails = details == 0 ? 0 : details > 0 ? 1 : 2;
    if (details != 0) {
        const ReflectionPicture& picture = std::abs(details) == 1 ? small : large;
        scene.reflectionSource = picture.texture;
        scene.reflectionTarget = picture.target;
    }
    return 0;
}

int32_t UseReflection(ScriptCall& call) {
    UseTexture(DeviceOf(call), call.Int(0), CurrentScene(call).reflectionSource);
    return 0;
}

// How often a reflecting surface of an object is softened, and how far each time.
int32_t SoftenReflection(ScriptCall& call) {
    Object3D* object = FindWorldObject(call, 0);
    if (object != nullptr && ElementAt(call, 1, object->planeReflectionCount) != nullptr) {
        object->planeReflectionCount[call.Int(1)] = call.Int(2);
        object->planeReflectionStep[call.Int(1)] = call.Float(3);
    }
    return 0;
}

int32_t SoftenAllReflections(ScriptCall& call) {
    if (Object3D* object = FindWorldObject(call, 0)) {
        for (int i = 0; i < std::min(object->planeCount, maximumObjectPlanes); i++) {
            object->planeReflectionCount[i] = call.Int(1);
            object->planeReflectionStep[i] = call.Float(2);
        }
    }
    return 0;
}

void EndMirror(Session& session) {
    SetReflectionMatrix(*session.host->device, {});
}

constexpr ScriptHandler handlers[] = {
    {"renderSetReflection", SetMatrix<&ReflectionMatrices::scriptReflection, PlaneAtPoint>},
    {"renderSetReflectionABCD", SetMatrix<&ReflectionMatrices::scriptReflection, PlaneOfNumbers>},
    {"renderResetReflection", ResetMatrix<&ReflectionMatrices::scriptReflection>},
    {"renderSetReflectionBuiltIn", SetMatrix<&ReflectionMatrices::builtInReflection, PlaneAtPoint>},
    {"renderSetReflectionBuiltInABCD",
     SetMatrix<&ReflectionMatrices::builtInReflection, PlaneOfNumbers>},
    {"renderResetReflectionBuiltIn", ResetMatrix<&ReflectionMatrices::builtInReflection>},
    {"setProcessReflection", GiveMatrixToEffect, Gate::Device},

    {"renderSetReflectionPlane", SetScenePlane, Gate::Device},
    {"renderResetReflectionPlane", ResetScenePlane, Gate::Device},
    {"isReflection", Get<&SceneRecord::reflectionCull>},
    {"reflexion", ReflectPoint},

    {"setReflectionEffectDetails", SetReflectionDetails},
    {"setTextureReflection", UseReflection, Gate::Device},
    {"drawExteriorReflections", SetUnlessZero<&SceneRecord::exteriorReflections>},
    {"drawExteriorReflectionOcclusion", SetFloat<&SceneRecord::exteriorReflectionOcclusion>},
    {"setReflectionParameter", SoftenReflection},
    {"setReflectionParameterAll", SoftenAllReflections},
};

} // namespace

void BindLightsReflectionFunctions(Session& session) {
    BindHandlers(session, handlers);
    AddGameHook(session, GameMoment::Stop, EndMirror);
}
