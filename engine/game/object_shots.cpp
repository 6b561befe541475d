#include "engine/game/object_shots.h"

#include <algorithm>

#include "engine/game/game_camera.h"
#include "engine/game/run_shares.h"
#include "engine/game/view_pictures.h"
#include "engine/mesh/measures.h"
#include "engine/mesh/transforms.h"
#include "engine/render/drawing.h"
#include "engine/render/effect_parameters.h"
#include "engine/render/effect_sources.h"
#include "engine/render/object_buffers.h"
#include "engine/scene/drawing/scene_pass.h"
#include "engine/session/game_host.h"
#include "platform/basics/joined_text.h"

namespace {

constexpr std::string_view shotHead =
    "[VERTEXFORMAT] XYZ DIFFUSE TEX0 "
    "[DEFINES] TEXTURE Tex; MATRIX WORLD; MATRIX VIEWPROJ; "
    "[TECHNIQUE] Model3 [PASS0] "
    "[POSITION] pos = iPos *4 WORLD; oPos = pos *4 VIEWPROJ; "
    "[DIFFUSE] oDiffuse = iDiffuse; "
    "[MAPPING0] oTexture0.xy = iTexture0.xy; "
    "[SHADER] Out = sample(0,Tex0); ";

constexpr std::string_view colourTail =
    "if (Out.a<0.625) discard; Out.rgb = Out.rgb * Diffuse.rgb; "
    "[RENDER_STATE] Blend True SrcBlend SrcAlpha DstBlend InvSrcAlpha "
    "Texture[0] Tex TextureCoordinate[0] TexCoo0 "
    "AlphaTest True AlphaRef 0x0F AlphaFunc Greater [END]";

// Adds to the picture's alpha and leaves its colour, also where the texture is half clear.
constexpr std::string_view coverageTail =
    "if (Out.a<0.3) discard; Out=vec4(0,0,0,1); "
    "[RENDER_STATE] Blend True SrcBlend One DstBlend One "
    "Texture[0] Tex TextureCoordinate[0] TexCoo0 [END]";

// A session share.
struct ShotEffects {
    std::shared_ptr<VertexBuffer> shotCoverageEffect, shotColourEffect;
};

VertexBuffer* EnsureShotEffect(RenderDevice& device, std::shared_ptr<VertexBuffer>& effect,
                               std::string_view tail) {
    if (effect == nullptr || effect->device != &device) {
        effect = std::make_shared<VertexBuffer>();
        VertexBufferSetDevice(*effect, device);
        effect->name = "object shot";
        SetProgramEffect(*effect, Joined(shotHead, tail));
        SetEffectTextureName(*effect, "Tex", 1);
    }
    return effect.get();
}

// The daylight on each vertex, never darker than a third.
std::unique_ptr<Object3D> ShadedCopy(const SceneRecord& scene, ObjectRef object,
                                     const Mat4& placement, ShotShade shade) {
    constexpr int normalShading = 2;
    constexpr float darkest = 0.3f;
    std::unique_ptr<Object3D> copy = DuplicateObject3D(MeshOf(scene, object));
    TransformObjectByMatrices(*copy, placement, placement);
    const bool isShaded = shade == ShotShade::Shaded ||
                          (shade == ShotShade::ByObject && (copy->status2 & 3) == normalShading);
    const float side = IsStoredInsideOut(scene, object) ? -1.0f : 1.0f;
    for (ObjectVertex& vertex : copy->vertices) {
        const float light = -Vec3Dot(scene.lightDirection, vertex.calcNormal) * side;
        const float tone = isShaded ? std::max(light, darkest) : 1;
        SetVertexColour(vertex, {tone, tone, tone, 1});
    }
    return copy;
}

void DrawObjectForShot(Session& session, const SceneRecord& scene, ObjectRef object,
                       ShotShade shade) {
    RenderDevice& device = *session.host->device;
    const Mat4 placement = StandingPlacement(ObjectOf(scene, object));
    const std::shared_ptr<VertexBuffer> buffer = CreateVertexBufferFromObject(
        device, *ShadedCopy(scene, object, placement, shade),
        bufferPosition | bufferColor | bufferMap | bufferVertexMaps | bufferSharedVertices);
    if (buffer == nullptr) {
        return;
    }
    SetRenderState(device, renderCull, IsStoredInsideOut(scene, object) ? cullFront : cullBack);
    SetWorldMatrix(device, placement);
    const auto draw = [&](std::shared_ptr<VertexBuffer>& kept, std::string_view tail) {
        VertexBuffer* effect = EnsureShotEffect(device, kept, tail);
        SetEffectWorld(effect, "WORLD");
        SetEffectViewProj(effect, "VIEWPROJ");
        SetCurrentEffectBuffer(device, effect);
        SetCurrentVertexBuffer(device, buffer.get());
        DrawVertexBuffer(device);
    };
    ShotEffects& effects = SessionShare<ShotEffects>(session);
    const KeyTable* keys = session.host->input.keys;
    if (keys != nullptr && keys->keyStates['W'] != 0) {
        draw(effects.shotCoverageEffect, coverageTail);
    }
    draw(effects.shotColourEffect, colourTail);
    device.frameTempBuffers.push_back(buffer);
}

// Around all of them, with their origins.
void FitEye(const SceneRecord& scene, const ObjectShot& shot, float distanceOfUnit, Vec3& eye,
            Vec3& target) {
    constexpr float margin = 1.05f;
    std::vector<Vec3> points;
    for (const ObjectRef object : shot.objects) {
        if (ObjectExists(scene, object)) {
            const Mat4 matrix = StandingPlacement(ObjectOf(scene, object));
            points.push_back(TranslationOf(matrix));
            for (const ObjectVertex& vertex : MeshOf(scene, object).vertices) {
                points.push_back(Transformed(Position(vertex), matrix));
            }
        }
    }
    if (points.empty()) {
        return;
    }
    Vec3 low = points[0], high = points[0];
    for (const Vec3& point : points) {
        low = {std::min(low.x, point.x), std::min(low.y, point.y), std::min(low.z, point.z)};
        high = {std::max(high.x, point.x), std::max(high.y, point.y), std::max(high.z, point.z)};
    }
    target = (low + high) * 0.5f;
    Vec3 away = shot.eye - shot.target;
    Vec3Normalize(away);
    Mat4 view;
    Mat4LookAlong(view, target, away * -1, 0);
    float distance = 0;
    for (const Vec3& point : points) {
        const Vec3 seen = Transformed(point, view);
        const float aside = std::max(std::abs(seen.x), std::abs(seen.y));
        distance = std::max(distance, 2 * aside * distanceOfUnit * margin - seen.z);
    }
    eye = target + away * distance;
}

} // namespace

bool RenderObjectShot(Session& session, const ObjectShot& shot, ImageBuffer& picture) {
    RenderDevice& device = *session.host->device;
    const SceneRecord& scene = *session.scenes->currentScene;
    if (shot.objects.empty() || !HasCaptureTarget(device)) {
        return false;
    }
    Flush2DBatch(device);
    const DeviceScope scope(device);
    OpenCaptureTarget(device);
    const auto height = static_cast<float>(CurrentTargetHeight(device));
    const auto viewHeight = static_cast<float>(std::max(ViewportHeight(session), 1));
    constexpr float distanceOfViews = 768;
    device.projectionDistance = height * distanceOfViews / viewHeight;
    SetProjectionForSize(device, CurrentTargetWidth(device), CurrentTargetHeight(device));

    Vec3 eye = shot.eye, target = shot.target;
    if (shot.fits) {
        FitEye(scene, shot, device.projectionDistance / height, eye, target);
    }
    if (!(Vec3Length(target - eye) > 0)) {
        return false; // it looks nowhere
    }
    Mat4 view;
    Mat4LookAlong(view, eye, target - eye, 0);
    SetViewMatrix(device, view);
    for (const ObjectRef object : shot.objects) {
        if (ObjectExists(scene, object)) {
            DrawObjectForShot(session, scene, object, shot.shade);
        }
    }
    if (!ReadRenderTarget(device, captureTarget, picture)) {
        return false;
    }
    picture.hasAlpha = true;
    return true;
}

std::string ShotName(const Vec3& eye, const Vec3& target) {
    Vec3 direction = target - eye;
    Vec3Normalize(direction);
    const auto part = [](float value) { return std::to_string(TruncateToInt(255 * value)); };
    return "shot(" + part(direction.x) + "_" + part(direction.y) + "_" + part(direction.z) + ")";
}
