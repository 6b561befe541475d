#include "engine/scene/drawing/mirrors.h"

#include <cmath>

#include "engine/math/directions.h"
#include "engine/mesh/mirror_planes.h"
#include "engine/mesh/transforms.h"
#include "engine/render/effect_parameters.h"
#include "engine/scene/drawing/daylight_glow.h"
#include "engine/scene/drawing/lamp_lists.h"
#include "engine/scene/drawing/mirrored_view.h"
#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/drawing/scene_contents.h"
#include "engine/scene/drawing/world_draws.h"
#include "engine/scene/room_lookups.h"

namespace {

constexpr size_t maximumMirrors = 128;
constexpr int mirroredRooms = 2;      // steps from the mirror's own room
constexpr float largestInRoom = 1.3f; // of its radius: what is larger belongs outside
constexpr int glowTexture = 1022;
constexpr float glowSize = 2.75f; // in the world

// Of reflectionDetails.
constexpr int direct = 0, throughTarget = 1, onlyTarget = 2;

// Objects with the same plane share it.
struct Mirror {
    Vec4 plane; // with a normal of unit length
    int blurCount = 0;
    float blurStep = 0;
    std::vector<int> objects;
};

// ---- Which mirrors are seen

bool IsSamePlane(const Vec4& a, const Vec4& b) {
    const float alike = a.x * b.x + a.y * b.y + a.z * b.z;
    return (alike > 0.999f && std::abs(a.w - b.w) < 0.001f) ||
           (alike < -0.999f && std::abs(a.w + b.w) < 0.001f);
}

void AddMirror(std::vector<Mirror>& mirrors, const SceneRecord& scene, int object, int index,
               const Vec3& viewDirection) {
    const Object3D& mesh = *scene.worldObjects[object];
    const Vec4 plane = NormalizedPlane(mesh.planes[index]);
    const auto same = std::ranges::find_if(
        mirrors, [&plane](const Mirror& mirror) { return IsSamePlane(mirror.plane, plane); });
    if (same != mirrors.end()) {
        same->objects.push_back(object);
        return;
    }
    const Vec3 normal = {plane.x, plane.y, plane.z};
    const bool facesAway = Vec3Dot(viewDirection, normal) >= 0.7f;
    if (Vec3Length(normal) > 0 && !facesAway && mirrors.size() < maximumMirrors) {
        mirrors.push_back(
            {plane, mesh.planeReflectionCount[index], mesh.planeReflectionStep[index], {object}});
    }
}

// Opaque faces would hide the picture, unless it only goes into the target.
bool CanReflect(const SceneRecord& scene, int object, int details) {
    const WorldObjectState& state = scene.worldStates[object];
    const Object3D& mesh = *scene.worldObjects[object];
    return state.inView && mesh.status == roomStatus &&
           (details == onlyTarget ||
            (state.buffer != nullptr && state.buffer->hasTransparentRanges)) &&
           IsMirror(mesh, false);
}

std::vector<Mirror> FindMirrors(const SceneRecord& scene, const SceneFrame& frame, int details) {
    Vec3 viewDirection = frame.target - frame.eye;
    Vec3Normalize(viewDirection);
    std::vector<Mirror> mirrors;
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        if (!CanReflect(scene, i, details)) {
            continue;
        }
        const int planeCount = std::min(scene.worldObjects[i]->planeCount, maximumObjectPlanes);
        for (int plane = 0; plane < planeCount; plane++) {
            AddMirror(mirrors, scene, i, plane, viewDirection);
        }
    }
    return mirrors;
}

// ---- What a mirror shows

bool IsBefore(const Mirror& mirror, const Vec3& place) {
    const Vec4& plane = mirror.plane;
    return plane.x * place.x + plane.y * place.y + plane.z * place.z + plane.w > 0;
}

// Rooms near the mirror, with what stands before it.
void PlaceMirroredContents(ScenePass& pass, const Mirror& mirror) {
    SceneRecord& scene = pass.scene;
    ClearConnectedMarks(scene);
    MarkConnectedWorldObjects(scene, mirror.objects.front(), mirroredRooms);
    float largestRoom = 0;
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        const Object3D& mesh = *scene.worldObjects[i];
        const std::array<float, 6>& box = mesh.calcBox;
        const Vec3 origin = StandingPosition(mesh);
        const Vec3 place = {origin.x, 0.25f * box[2] + 0.75f * box[3], origin.z};
        WorldObjectState& state = scene.worldStates[i];
        state.inView =
            state.connectedMark && mesh.status < exteriorStatus && IsBefore(mirror, place);
        if (state.inView && IsStillWorldObject(scene, i)) {
            largestRoom = std::max(largestRoom, mesh.radius);
        }
    }

    PlaceContents(pass, MirroredViewpoint(scene, pass.device.reflectionMatrix));
    const auto isPlacedBefore = [&mirror](const Mat4& matrix) {
        return IsBefore(mirror, TranslationOf(matrix));
    };
    const auto hideBehind = [&](ObjectFrame& frame) {
        frame.inView = frame.inView && isPlacedBefore(frame.matrix);
    };
    for (int i = 0; i < WorldObjectCount(scene); i++) {
        if (!IsStillWorldObject(scene, i)) {
            hideBehind(scene.worldStates[i]);
        }
    }
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        AddedObjectState& state = scene.addedStates[i];
        state.inView &= scene.addedObjects[i]->radius < largestInRoom * largestRoom;
        hideBehind(state);
    }
    const auto hideClones = [&](SceneRecord& drawn, SecondaryScene* secondary) {
        for (Clone& clone : drawn.clones) {
            clone.visible = clone.visible && isPlacedBefore(clone.matrix);
        }
        if (secondary != nullptr) {
            std::ranges::for_each(secondary->placedWorld, hideBehind);
            std::ranges::for_each(secondary->placedAdded, hideBehind);
            drawn.placedFor = nullptr;
        }
    };
    ForEachDrawnScene(pass, hideClones);
}

// Over each lamp before the mirror, also those that objects carry.
void DrawLampGlows(ScenePass& pass, const Mirror& mirror, int lampCount) {
    RenderDevice& device = pass.device;
    if (!TextureExists(device, glowTexture)) {
        return;
    }
    SetGlowStates(device);
    if (pass.inMirrorStencil) {
        SetRenderState(device, renderStencil, stencilEqualOne);
    }
    for (int lamp = 0; lamp < std::min(lampCount, deviceLightCount); lamp++) {
        const Vec3 place = device.lights[lamp].position;
        const bool isLamp = lamp >= device.lightCount || LightOfScene(pass, lamp).attenuation >= 0;
        if (isLamp && IsBefore(mirror, place)) {
            DrawGlow(device, {.place = place, .size = glowSize, .depthOffset = 0});
        }
    }
    Flush2DBatch(device);
}

void DrawMirrored(ScenePass& pass, const Mirror& mirror, bool inStencil, bool isAlone) {
    RenderDevice& device = pass.device;
    SceneRecord& scene = pass.scene;
    Mat4 reflection;
    Mat4Reflect(reflection, mirror.plane.x, mirror.plane.y, mirror.plane.z, mirror.plane.w);
    const DeviceScope deviceScope(device);
    const ScopedValue stage(pass.state.drawingStage, pass.state.drawingStage); // lamps change it
    SetReflectionMatrix(device, reflection);
    if (isAlone) {
        CutViewAtMirror(device, mirror.plane);
    }

    ScenePass mirrored = pass;
    mirrored.purpose = DrawPurpose::Everything;
    mirrored.isMirrored = true;
    mirrored.inMirrorStencil = inStencil;
    PlaceMirroredContents(mirrored, mirror);
    SetPassStates(mirrored);
    const auto [withSecondaryScenes, withClones, withLamps] = scene.reflectionSetup;
    DrawSceneContents(
        mirrored,
        {.clones = withClones, .secondaryScenes = withSecondaryScenes, .connectedOnly = true});
    RunHook(mirrored, scene, scene.drawReflectionInteriorFunction);
    const int lampCount = withLamps ? DrawMirrorLightList(mirrored) : device.lightCount;
    DrawLampGlows(mirrored, mirror, lampCount);
}

// ---- Into the picture

// Without its colours: into the stencil, or as depth.
void DrawMirrorFaces(ScenePass& pass, const Mirror& mirror, PassValue kind) {
    RenderDevice& device = pass.device;
    ScenePass faces = pass;
    faces.purpose = DrawPurpose::Ambient;
    faces.faces = FaceGroups::Transparent;
    faces.daylightInAmbient = false;
    SetPassStates(faces);
    SetRenderState(device, renderAlphaTest, alphaTestOff);
    SetRenderState(device, renderTarget, kind);
    if (kind == passStencil) {
        SetRenderState(device, renderStencil, stencilSetOne);
        SetRenderState(device, renderDepth, depthNoWrite);
    }
    for (const int object : mirror.objects) {
        DrawWorldObject(faces, pass.scene, object);
    }
}

// The stencil is 1 where the mirror is seen.
void MarkMirror(ScenePass& pass, const Mirror& mirror) {
    ClearStencil(pass.device);
    DrawMirrorFaces(pass, mirror, passStencil);
}

// Hides mirrors that stand behind this one.
void CloseMirror(ScenePass& pass, const Mirror& mirror) {
    DrawMirrorFaces(pass, mirror, passDepthOnly);
}

// As far away as can be, and white if it's to be drawn into.
void OpenMirror(ScenePass& pass, bool keepsPicture) {
    RenderDevice& device = pass.device;
    const GpuViewport& view = device.activeViewport;
    SetPassStates(pass);
    SetRenderState(device, renderTarget, passStencilAndDepth);
    SetRenderState(device, renderStencil, stencilEqualOne);
    SetRenderState(device, renderDepth, depthGreater);
    if (keepsPicture) {
        SetRenderState(device, renderTarget, passDepthOnly);
    }
    SetCurrentTexture(device, noTexture);
    DrawQuad2DNow(device, view.x, view.y, view.width, view.height, 0, 0, 1, 1, 1, 1, 1);
}

// The mirror's picture lies in the scene's reflectionTarget.
void ShowTarget(ScenePass& pass, const Mirror& mirror) {
    RenderDevice& device = pass.device;
    const GpuViewport& view = device.activeViewport;
    SetPassStates(pass);
    SetRenderState(device, renderTarget, passBoth);
    SetRenderState(device, renderStencil, stencilEqualOne);
    SetRenderState(device, renderBlend, blendAlpha);
    const auto blur = SceneEffectOf(pass.scene.effectSet, "EFFECT_SCRIPT_SHADER_DOF");
    if (mirror.blurCount > 0 && blur != nullptr) {
        SetEffectVector4(blur.get(), "PARAMS",
                         {0, mirror.blurStep, 1, 1 / static_cast<float>(mirror.blurCount)});
        Set2DBatchEffect(device, blur);
    }
    SetCurrentTexture(device, pass.scene.reflectionSource);
    const auto show = [&](float right, float down) {
        DrawQuad2DAlpha(device, view.x + right, view.y + down, view.width, view.height, 0, 0, 1, 1,
                        1, 1, 1, 1);
        Flush2DBatch(device);
    };
    // Rounding leaves clear pixels along the mirror's edge: what is beside them lies below.
    if (mirror.blurCount <= 0) {
        show(-1, 0);
        show(1, 0);
        show(0, -1);
        show(0, 1);
    }
    show(0, 0);
    Set2DBatchEffect(device, nullptr);
}

void DrawIntoTarget(ScenePass& pass, const Mirror& mirror, bool isCleared, bool isAlone) {
    RenderDevice& device = pass.device;
    const DeviceScope deviceScope(device);
    SetRenderState(device, renderTarget, pass.scene.reflectionTarget);
    SetViewport(device, 0, 0, CurrentTargetWidth(device), CurrentTargetHeight(device));
    if (isCleared) {
        ClearTargetBlack(device);
    }
    DrawMirrored(pass, mirror, false, isAlone);
}

// Water may show what is in the target already.
int DetailsOf(const ScenePass& pass) {
    const SceneRecord& scene = pass.scene;
    const int details = std::clamp(scene.reflectionDetails, direct, onlyTarget);
    const bool isMissing = !pass.device.renderTargetsEnabled ||
                           RenderTargetTexture(pass.device, scene.reflectionSource) == nullptr;
    const bool isTaken = scene.reflectionMode && scene.reflectionTarget == scene.waterTarget;
    return details == throughTarget && (isMissing || isTaken) ? direct : details;
}

// ---- What the view itself shows

template <typename State>
std::vector<bool> SeenObjects(const std::vector<State>& states) {
    std::vector<bool> seen;
    for (const ObjectFrame& frame : states) {
        seen.push_back(frame.inView);
    }
    return seen;
}

// Scripts may have added and deleted objects.
template <typename State>
void SetSeenObjects(std::vector<State>& states, const std::vector<bool>& seen) {
    for (size_t i = 0; i < states.size(); i++) {
        states[i].inView = i >= seen.size() || seen[i];
    }
}

} // namespace

void DrawMirrors(ScenePass& pass, const SceneFrame& frame) {
    SceneRecord& scene = pass.scene;
    const int details = DetailsOf(pass);
    const std::vector<Mirror> mirrors = FindMirrors(scene, frame, details);
    if (mirrors.empty()) {
        return;
    }
    const DeviceScope deviceScope(pass.device);
    const std::vector<bool> seenWorld = SeenObjects(scene.worldStates);
    const std::vector<bool> seenAdded = SeenObjects(scene.addedStates);
    for (const Mirror& mirror : mirrors) {
        const bool isFirst = &mirror == &mirrors.front();
        if (details != direct) {
            // Mirrors that share a picture need the same depths.
            DrawIntoTarget(pass, mirror, isFirst || details == throughTarget,
                           mirrors.size() == 1 || details == throughTarget);
        }
        if (details != onlyTarget) {
            MarkMirror(pass, mirror);
        }
        if (details == direct) {
            OpenMirror(pass, false);
            DrawMirrored(pass, mirror, true, true);
            OpenMirror(pass, true); // its depths were of another projection
        } else if (details == throughTarget) {
            ShowTarget(pass, mirror);
        }
        if (details != onlyTarget) {
            CloseMirror(pass, mirror);
        }
    }
    SetSeenObjects(scene.worldStates, seenWorld);
    SetSeenObjects(scene.addedStates, seenAdded);
    PlaceContents(pass, scene);
}
