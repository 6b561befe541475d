#pragma once

// What the drawing of all scenes shares: settings that scripts change, what scripts may ask while
// they run within a draw, and the shadow maps. The session's share; only the interface thread uses
// it.

#include <array>
#include <functional>
#include <memory>

#include "engine/math/vectors.h"
#include "engine/render/render_targets.h"

struct PassLight; // scene_pass.h
struct SceneRecord;
struct ScriptFunction;

// Scripts hold the numbers.
enum class DrawingStage : int {
    Ambient = 0,
    Light = 1, // a lamp of the scene
    LightSecondary = 2,
    DynamicLight = -1, // a lamp that an object carries
    DynamicLightSecondary = 3,
    Spot = -2,
    SpotMap = -3,
    DayLight = -666
};

// A render target that shadow maps are drawn into. Scenes and lights share them: whoever uses one
// clears it if this mark is set, and sets the mark when it draws a caster.
struct ShadowTarget {
    bool holdsCasters = true;
};

struct DrawingState {
    // Runs a function of the scripts within a draw, to its end or its first error. Not set: there
    // are no scripts.
    std::function<void(const ScriptFunction&)> runScript;
    // The session's Scenes::currentScene, which scripts work on. Null: there are no scripts.
    SceneRecord** currentScene = nullptr;

    // "MULTI" of lamps: what a shadow map holds for one unit of distance, how soft the sun's
    // shadows are, and what is taken off a surface's distance before it is compared.
    Vec3 multiConstant = {0.00125f, 10, 0.00025f};
    float daylightDistance = 160; // of the sun's shadow map from the middle of the picture
    float daylightMinDistance = 16;
    float shadowMappingWideLimit = 768; // the most that the sun's map covers
    float fourtyAngle = 135;            // of the maps around a lamp, in degrees
    float zfarWaterDivisor = 1.5f;
    float viewRangeScale = 1; // of the distance up to which objects are seen; players: 2

    // For scripts and the information line.
    DrawingStage drawingStage = DrawingStage::DayLight;
    int lightPassCount = 0; // lamps of objects in this frame, and those with shadows
    int lightShadowPassCount = 0;

    std::array<ShadowTarget, renderTargetLimit> shadowTargets;

    // That a script built shadows for, to draw with it by itself; see script_shadows.h.
    std::shared_ptr<const PassLight> scriptLight;
};
