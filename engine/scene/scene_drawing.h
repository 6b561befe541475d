#pragma once

// How a scene is seen and drawn: the camera, the distances, the effects and what passes share.

#include <array>
#include <cstdint>
#include <memory>
#include <string>
#include <vector>

#include "engine/math/vectors.h"
#include "engine/render/draw_selection.h"
#include "engine/render/effect_set.h"
#include "engine/render/target_numbers.h"
#include "engine/scene/scene_objects.h"

struct RenderDevice;
struct ScriptFunction;
struct SecondaryScene;

constexpr int materialContextCount = 4096;
constexpr int scriptShaderCount = 64;
constexpr float waterLevelOff = -666;

struct SceneView {
    Vec3 camera;
    Vec3 target;
    Mat4 viewMatrix; // see SetSceneCamera
    Mat4 baseMatrix; // behind the camera's own view

    // Distances.
    float zfar = 10000;
    float zfarShadows = 10000; // of what throws shadows
    float zfarLOD = -1;        // where levels of detail change; negative: nowhere
    float zfarParticles = 10000;
    float forcedShadowMapDistance = -1; // negative: not forced

    // How far from the middle of the view things are drawn; 1: up to its edges.
    float clipping = 1;
    float exteriorReflectionOcclusion = 1; // the same, of the world in reflections

    int renderTarget = screenTargetId; // that the scene is drawn into
    // Of the view, to find the point under the mouse; -1: the screen's.
    int viewportWidth = -1, viewportHeight = -1;
    Vec3 aspect = {1, 1, 1};
    Vec3 frustumOrigin; // and the far corners of the view at zfarShadows, when it was last drawn
    std::array<Vec3, 4> frustumCornerRays;

    // Moves all clones of the scene. Not baseMatrix, which moves the view.
    Vec3 placementRotation; // Euler degrees
    Vec3 placementTranslation;
    Mat4 placementMatrix; // behind both
};

struct ScriptShader {
    std::shared_ptr<VertexBuffer> buffer; // null: the slot is free
    std::string name;                     // that it was loaded under
};

struct SceneShading {
    RenderDevice* device = nullptr; // not owned; null: nothing is drawn
    EffectSet effectSet;

    // 0 stencil shadows, 1 shadow maps, 2 full shadow maps, 3 soft shadows. Of the scene pass, the
    // pass of full shadow maps and the light passes.
    std::array<int, 3> shadersMethod = {};
    std::array<bool, 4> methodCompiled = {};
    int drawMethodStatic = -1; // -1: by itself
    int drawMethodDynamic = -1;

    std::array<DrawHook, 6> textureDrawHooks; // by a range's hook value: 1, 2, 4, always (two of
                                              // them), the texture alone

    // By texture: effects in the place of the object's own. Grows up to materialContextCount.
    std::vector<std::unique_ptr<ShaderContexts>> materialShaderContexts;
    bool sameShaderForLod = true;

    std::array<ScriptShader, scriptShaderCount> scriptShaders;

    // Script functions around the passes; null: none.
    const ScriptFunction* preShaderExterior = nullptr;
    const ScriptFunction* preShaderLighting = nullptr;
    const ScriptFunction* preShaderDynamic = nullptr;
    const ScriptFunction* afterShaderExterior = nullptr;
    const ScriptFunction* afterShaderLighting = nullptr;
    const ScriptFunction* afterShaderDynamic = nullptr;
    const ScriptFunction* preShaderAfterTime = nullptr;
    const ScriptFunction* preShaderAfterClones = nullptr;
    const ScriptFunction* drawReflectionInteriorFunction = nullptr;
    struct PreShaderInfo { // of the light that a function runs for
        int light = 0, shadowing = 0, details = 0, type = 0;
    };
    PreShaderInfo preShaderInfo;
};

// The settings that undo keeps.
struct KeptDrawing {
    int pointCloudSize = 100;
    int pointCloudTexture = 0;
    bool operator==(const KeptDrawing&) const = default;
};

// What the draws of objects do at the moment, and may.
struct SceneDrawing : KeptDrawing {
    bool useStoredLights = false; // objects take only their stored lights, and throw shadows of all
    int textureSlotBase = 0;      // added to texture numbers: 0, or 2944 for pre-lit copies
    bool renderDrawDaylight = true;
    bool renderDrawLights = true;
    bool isShadeByObject = false; // of objects and clones in this frame; see IsHiddenFromSun
    bool outdoorDaylight = false; // this frame a lit added object stands outside
    bool fullDrawDynamicLight = false;
    int dynamicLightIterations = 2; // rooms between the camera's and those that lamps are drawn in
    int lodRedirectIndex = -1;      // added object always drawn with its lower detail; -1: none
    bool drawEachEnviro = true;     // environment maps are drawn anew for each object
    bool envMappingInLight = false;
    int glassTexture = -1;  // of glass objects' environment maps; -1: none
    int envMapTexture = -1; // bound at the moment
    int envMapTarget = firstRenderTargetId;
    bool varsLights = false; // lamps are drawn with these values of "MULTI"
    float varsLightsX = 0, varsLightsZ = 0;
    std::array<bool, 3> reflectionSetup = {false, false, true}; // in reflections: secondary scenes,
                                                                // clones, lamps

    // Options that projects and scripts set by number: see SetSceneOption.
    bool prelitTextures = false;    // copies of textures with their light, where there are plants
    bool shadowDrawOption = true;   // added objects are drawn
    bool drawVariantOption = false; // rooms are not drawn before all others
    bool lightPassOption = true;
    bool dynamicLightsOn = true; // lamps that objects carry are drawn
    bool dayLightGlowOn = false;
    bool showInfo = true;

    // The clone being drawn.
    bool drawClones = true;
    bool occlusionAggressive = true; // clones are tested by their own radius, not by their source's
    int currentCloneIndex = -1;      // -1: none
    Vec3 currentClonePosition, currentCloneRotation;
    bool currentCloneDraw = false; // its script may clear it
    bool drawingCloneShadows = false;
    int currentCloneCull = 0;
    int currentCloneObject = -1;     // drawn for it; its script may change it
    int cloneShadowMappedAdded = -1; // drawn for its shadow; -1: the same

    // Scenes that are drawn inside this one, not owned. Scripts run while they are drawn: walk over
    // a copy.
    std::vector<SecondaryScene*> registeredSecondaryScenes;
    const SecondaryScene* placedFor = nullptr; // whose ObjectFrames the objects have
    bool isSecondaryScene = false;             // hands its effect settings to none of them
    bool virtualized = false;
};

// How shadows are drawn.
struct SceneShadows {
    int shadowMapPrecision = 0; // 0 large maps, 1 medium, 2 small
    bool clonesInShadows = true;
    bool clonesInFourMapShadows = true;
    int selfShadowedClones = 0;
    bool shadowsLOD = false; // lower detail throws the shadows of daylight
    bool shadowsInteriorLOD = false;
    bool keepExteriorShadows = false; // daylight's map stays as it is
    int fourtyProbeTarget = 0;        // gets a lamp's four maps in one picture; 0: they stay apart
    bool shadowVolumeCapTest = true; // volumes have ends; else quicker, and wrong where one is seen
    float shadowVolumeExtent = 4;    // how far volumes reach beyond their objects
    std::string shadowMapSizeVar;    // effect constant that gets the map's size; or empty

    int shadowMapOneSize = -1; // in pixels, when last drawn
    int shadowMapFourtySize = -1;
};

struct SceneReflections {
    // Reflections are drawn into a target of their own, and what reflects outside neither throws
    // nor gets shadows.
    bool reflectionMode = false;
    bool reflectionPlaneSet = false;
    Vec4 reflectionPlaneEquation;
    int reflectionPlaneIndex = -1; // -1: none
    bool reflectionCull = false;   // faces turn round in the mirror
    bool exteriorReflections = true;
    int reflectionDetails = 1;
    int reflectionPreviousTarget = screenTargetId;
    // Texture that is read, and target that is drawn into.
    int reflectionSource = -6, reflectionTarget = 50043;
    int waterSource = -6, waterTarget = 50043;

    float waterEffectLevel = waterLevelOff;
    bool waterEffectLOD = false;
    bool waterScaling = false; // for scripts: reflections always take the whole view
    bool bumpWaterOn = false;  // waves bend reflections; only with reflectionMode
    // "PARAMS" to "PARAMS3": two movements; speed and hypnosis; their second values.
    std::array<Vec4, 3> waterEffect = {Vec4{0.05f, 0.01f, 0.03f, 0.015f}, Vec4{8, 1, 5, 5},
                                       Vec4{3, 2, 1, 10}};
};
