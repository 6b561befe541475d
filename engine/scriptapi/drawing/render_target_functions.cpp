// Drawing into the screen and the other targets, and drawing the scene itself from a script.

#include "engine/game/game_camera.h"
#include "engine/game/replaced_pictures.h"
#include "engine/game/run_settings.h"
#include "engine/game/scene_render.h"
#include "engine/game/scene_switches.h"
#include "engine/game/secondary_scenes.h"
#include "engine/render/drawing.h"
#include "engine/render/effect_parameters.h"
#include "engine/render/effect_sources.h"
#include "engine/render/render_device.h"
#include "engine/scene/drawing/clone_draws.h"
#include "engine/scene/drawing/object_visibility.h"
#include "engine/scene/drawing/pass_helpers.h"
#include "engine/scene/drawing/scene_pass.h"
#include "engine/scene/scene_buffers.h"
#include "engine/scene/view_culling.h"
#include "engine/scriptapi/arguments/scene_arguments.h"

namespace {

// A thread share: the clip planes of the projections that targets get.
struct TargetPlanes {
    float frontPlane = 0.01f, backPlane = 6666;
};

// What is added to the finished scene lies among its objects: the depths have to fit.
void FitDepthsOfScene(const ScriptCall& call) {
    if (const auto& depths = RunShare<RenderSettings>(call).depthsOfScene) {
        DeviceOf(call).nearPlane = depths->nearPlane;
        DeviceOf(call).farPlane = depths->farPlane;
    }
}

void ShowSceneView(const ScriptCall& call) {
    SetViewMatrix(DeviceOf(call), CurrentScene(call).viewMatrix);
}

// ---- Choosing a target

enum TargetScale { squareTarget = 0, ownShape = 1, shapeOfScreen = 2 };
constexpr int shapedTargets = 36, squareTargets = 37; // of renderTargetSetup

template <bool clears>
int32_t SetTarget(ScriptCall& call) {
    RenderDevice& device = DeviceOf(call);
    const int target = call.Int(0), scale = call.Int(1);
    if (target != screenTargetId && RenderTargetIndex(target) < 0) {
        return 0;
    }
    KeepRenderTarget(*call.session, target);
    call.session->drawing->waterPictures[RenderTargetTextureIndex(target)] = nullptr;
    ThreadShare<ScriptRenderTarget>(call) = {target, scale > 0};
    RunShare<ParticleScales>(call).particleRenderScale = 1;
    SetRenderState(device, renderDepth, depthOn);
    SetRenderState(device, renderTarget, target);
    SetRenderState(device, renderTargetSetup,
                   scale != squareTarget ? shapedTargets : squareTargets);
    WearHeadOnScreen(*call.session);
    const TargetPlanes& planes = ThreadShare<TargetPlanes>(call);
    device.nearPlane = planes.frontPlane;
    device.farPlane = planes.backPlane;

    const int width = ViewportWidth(*call.session), height = ViewportHeight(*call.session);
    if (target == screenTargetId) {
        FitDepthsOfScene(call);
        SetViewport(device, 0, 0, width, height);
        SetProjectionForSize(device, width, height);
    } else {
        SetViewport(device, 0, 0, CurrentTargetWidth(device), CurrentTargetHeight(device));
        if (clears) {
            ClearTargetBlack(device);
        }
        if (scale == shapeOfScreen) {
            SetProjectionForSize(device, width, height);
        } else {
            UpdateProjection(device);
        }
    }
    ShowSceneView(call);
    return 0;
}

int32_t ReturnToScreen(ScriptCall& call) {
    ThreadShare<ScriptRenderTarget>(call) = {};
    FitDepthsOfScene(call);
    SetDeviceTargetForPass(*call.session->scenes->mainScene, screenTargetId);
    WearHeadOnScreen(*call.session);
    ShowSceneView(call);
    return 0;
}

int32_t SetTargetArea(ScriptCall& call) {
    RenderDevice& device = DeviceOf(call);
    const int right = call.Int(2), bottom = call.Int(3);
    if (right > 0 && bottom > 0) {
        SetViewport(device, call.Int(0), call.Int(1), right, bottom);
        SetProjectionForSize(device, right, bottom);
        ShowSceneView(call);
    }
    return 0;
}

int32_t SetTargetPlanes(ScriptCall& call) {
    ThreadShare<TargetPlanes>(call) = {call.Float(0), call.Float(1)};
    DeviceOf(call).nearPlane = call.Float(0);
    DeviceOf(call).farPlane = call.Float(1);
    return 0;
}

// ---- The scene

// A run share. The scene runs scripts while it is drawn, and these must not draw it again without
// end.
struct SceneDrawByScript {
    bool isDrawing = false;
};

int32_t DrawWholeScene(ScriptCall& call) {
    bool& isDrawing = RunShare<SceneDrawByScript>(call).isDrawing;
    if (isDrawing) {
        return 0;
    }
    const ScopedValue drawing(isDrawing, true);
    const std::shared_ptr<SceneRecord> scene = KeepScene(*call.session, &CurrentScene(call));
    const SceneLightsScope lights(*call.session, *scene);
    DrawSceneToTarget(*call.session, call.Int(0) == 1);
    return 0;
}

// A session share, made when heights are first drawn.
struct HeightEffect {
    std::shared_ptr<VertexBuffer> heightEffect;
};

// The height as a 16-bit number in the colour.
constexpr std::string_view heightSource =
    "[VERTEXFORMAT] XYZ NORMAL TEX0 "
    "[DEFINES] MATRIX WORLD; MATRIX VIEWPROJ; PSVECTOR H; "
    "[TECHNIQUE] Model3 [PASS0] "
    "[POSITION] pos = iPos *4 WORLD; oPos = pos *4 VIEWPROJ; "
    "[MAPPING0] oTexture0.xy = iTexture0.xy; oTexture0.z = pos.y; "
    "[SHADER] tmp = coord(Tex0); tmp.x = (tmp.z-H.x)/H.y; Out = halfValue16ToRGB(-1.0,tmp.x); "
    "[RENDER_STATE] Blend False ZBuffer True ZBufferWrite True TextureCoordinate[0] TexCoo0 "
    "Min[0] Linear Mag[0] Linear Mip[0] Linear [END]";

VertexBuffer& HeightEffectFor(const ScriptCall& call) {
    std::shared_ptr<VertexBuffer>& effect = SessionShare<HeightEffect>(call).heightEffect;
    if (effect == nullptr || effect->device != &DeviceOf(call)) {
        effect = std::make_shared<VertexBuffer>();
        VertexBufferSetDevice(*effect, DeviceOf(call));
        effect->name = "heights";
        SetProgramEffect(*effect, heightSource);
    }
    return *effect;
}

void DrawHeights(RenderDevice& device, VertexBuffer& effect, const AddedObjectState& state,
                 const Mat4& world) {
    if (state.buffer != nullptr) {
        SetEffectPlacement(&effect, "WORLD", world);
        SetCurrentVertexBuffer(device, state.buffer.get());
        DrawVertexBuffer(device);
    }
}

// Seen from above, which is -y.
int32_t DrawHeightMap(ScriptCall& call) {
    constexpr float above = 1000;
    RenderDevice& device = DeviceOf(call);
    const SceneRecord& scene = CurrentScene(call);
    const Vec3 eye = call.Vector(2) - Vec3{0, above, 0};
    if (call.Float(0) == 0 || call.Float(1) == 0 || call.Float(4) == 0) {
        return call.Fail(parametersInvalid);
    }
    Mat4 view;
    Mat4LookAlong(view, eye, {0, above, 0}, 0);
    SetViewMatrix(device, view);
    SetOrthoProjection(device, call.Float(0), call.Float(1));
    VertexBuffer& effect = HeightEffectFor(call);
    const float lowest = call.Float(3) - EffectCentre(device).y;
    SetEffectConstant(&effect, "H", {lowest, call.Float(4), 0});
    SetEffectViewProj(&effect, "VIEWPROJ");
    SetCurrentEffectBuffer(device, &effect);
    SetRenderState(device, renderDepth, depthOn);
    for (int i = 0; i < AddedObjectCount(scene); i++) {
        if (scene.addedStates[i].visible) {
            DrawHeights(device, effect, scene.addedStates[i], AddedObjectMatrix(scene, i));
        }
    }
    for (const Clone& clone : scene.clones) {
        if (call.Int(5) != 0 && clone.kind == CloneKind::AddedObject &&
            IsAddedObject(scene, clone.source)) {
            DrawHeights(device, effect, scene.addedStates[clone.source], CloneMatrix(scene, clone));
        }
    }
    SetCurrentEffectBuffer(device, nullptr);
    SetCurrentVertexBuffer(device, nullptr);
    return 0;
}

// The edges of the voxel object, without the distant ground under it.
int32_t DrawVoxelEdges(ScriptCall& call) {
    constexpr float lowest = 1000;
    const Object3D* mesh = CurrentScene(call).voxelObject.get();
    RenderDevice& device = DeviceOf(call);
    if (mesh == nullptr) {
        return 0;
    }
    for (const ObjectFace& face : mesh->faces) {
        const Vec3 corners[] = {Position(mesh->vertices[face.n0]),
                                Position(mesh->vertices[face.n1]),
                                Position(mesh->vertices[face.n2])};
        const bool isSeen = std::ranges::any_of(corners, [&device](const Vec3& corner) {
            return Transformed(corner, device.viewMatrix).z > 0;
        });
        if (isSeen &&
            std::ranges::all_of(corners, [](const Vec3& corner) { return corner.y < lowest; })) {
            for (int i = 0; i < 3; i++) {
                DrawLine3D(device, corners[i], corners[(i + 1) % 3], 1, 1, 1);
            }
        }
    }
    return 0;
}

int32_t TestSphere(ScriptCall& call) {
    return TestSphereOcclusion(CurrentScene(call), call.Vector(0), call.Float(1));
}

int32_t SetBackground(ScriptCall& call) {
    RunShare<GameBackground>(call).backgroundTexture = call.Int(0);
    return 0;
}

// ---- What the engine draws

int32_t SkipSceneDraw(ScriptCall& call) {
    RunShare<RenderSettings>(call).skipDraw = call.Int(0) == 1;
    return 0;
}

// In the place of the scene's own method. Below 0 that counts again.
template <int SceneShading::*method>
int32_t ChooseMethod(ScriptCall& call) {
    (*call.session->scenes->mainScene).*method = call.Int(0);
    return 0;
}

template <void (*change)(SceneRecord&)>
int32_t ChangeEdgeBuffers(ScriptCall& call) {
    SceneRecord& scene = *call.session->scenes->mainScene;
    if (scene.superRender) {
        change(scene);
    }
    return 0;
}

int32_t IsReflectionDrawn(ScriptCall& call) {
    return CurrentScene(call).reflectionCull;
}

template <DrawingStage stage>
int32_t IsStageDrawn(ScriptCall& call) {
    return call.session->drawing->drawingStage == stage;
}

// ---- Values of the scene for the effects of scripts

VertexBuffer* EffectAt(const ScriptCall& call) {
    const ScriptShader* shader = ElementAt(call, 0, CurrentScene(call).scriptShaders);
    return shader != nullptr ? shader->buffer.get() : nullptr;
}

int32_t GiveLampFactors(ScriptCall& call) {
    const ScenePass pass(*call.session->drawing, CurrentScene(call));
    const auto& light = call.session->drawing->scriptLight;
    const bool isLamp = light != nullptr && light->kind != LightKind::Daylight;
    SetEffectConstant(EffectAt(call), call.Text(1), LampMulti(pass, isLamp ? light->range : 0));
    return 0;
}

int32_t GiveDaylightFactors(ScriptCall& call) {
    const ScenePass pass(*call.session->drawing, CurrentScene(call));
    SetEffectConstant(EffectAt(call), call.Text(1), DaylightOfScene(pass).multi);
    return 0;
}

// The matrix of mirrors, or that of one of the four shadow maps of the light that is drawn.
int32_t GiveMapMatrix(ScriptCall& call) {
    const int map = call.Int(1);
    const auto& light = call.session->drawing->scriptLight;
    if (map < 0) {
        SetEffectMatrix(EffectAt(call), call.Text(2),
                        MirrorOfEffects(DeviceOf(call), DeviceOf(call).reflectionMatrix));
    } else if (light != nullptr && map < std::ssize(light->mapViews)) {
        SetEffectMatrix(EffectAt(call), call.Text(2),
                        FromEffectPlaces(DeviceOf(call), light->mapViews[map]));
    }
    return 0;
}

constexpr ScriptHandler draws[] = {
    {"setRenderTarget", SetTarget<true>},
    {"setRenderTargetNoClear", SetTarget<false>},
    {"restoreRenderTarget", ReturnToScreen},
    {"setViewportRenderTarget", SetTargetArea},
    {"setFrontBackValues", SetTargetPlanes},
    {"renderDrawScene", DrawWholeScene},
    {"heightmapSceneDraw", DrawHeightMap},
    {"drawStuffsObjects", DrawVoxelEdges},
    {"testOcclusion", TestSphere},
    {"renderDrawCreateEdgesBuffers", ChangeEdgeBuffers<CreateAllEdgeBuffers>},
    {"renderDrawDeleteEdgesBuffers", ChangeEdgeBuffers<FreeAllEdgeBuffers>},
    {"drawRenderSetMulti", GiveLampFactors},
    {"drawRenderSetExteriorMulti", GiveDaylightFactors},
    {"drawRenderSetRef", GiveMapMatrix},
};

constexpr ScriptHandler settings[] = {
    {"setBackground", SetBackground},
    {"renderSkipDraw", SkipSceneDraw},
    {"renderDrawChooseMethodStatic", ChooseMethod<&SceneShading::drawMethodStatic>},
    {"renderDrawChooseMethodDynamic", ChooseMethod<&SceneShading::drawMethodDynamic>},
    {"isWhileDrawingReflection", IsReflectionDrawn},
    {"isWhileDrawingSpot", IsStageDrawn<DrawingStage::Spot>},
    {"isWhileDrawingSpotMap", IsStageDrawn<DrawingStage::SpotMap>},
};

} // namespace

void BindDrawingRenderTargetFunctions(Session& session) {
    BindHandlers(session, draws, Gate::Device);
    BindHandlers(session, settings);
}
