#pragma once

// What the drawing of all scenes shares: settings that scripts change, what scripts may ask while
// they run within a draw, and the shadow maps. The session's share; only the interface thread uses
// it.

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <unordered_map>
#include <vector>

#include "engine/math/vectors.h"

struct PassLight; // scene_pass.h
struct SceneRecord;
struct ScriptFunction;
struct ShadowMaps; // shadow_maps.h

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

struct DrawingState {
    // Runs a function of the scripts within a draw, to its end or its first error. Not set: there
    // are no scripts.
    std::function<void(const ScriptFunction&)> runScript;
    uint64_t scriptRunCount = 0; // with each one anything may have changed
    // The session's Scenes::currentScene, which scripts work on. Null: there are no scripts.
    SceneRecord** currentScene = nullptr;

    // "MULTI" of lamps: what a shadow map holds for one unit of distance, how soft the sun's
    // shadows are, and what is taken off a surface's distance before it is compared.
    Vec3 multiConstant = {0.00125f, 10, 0.00025f};
    float daylightDistance = 160; // of the sun's shadow map from the middle of the picture
    float daylightMinDistance = 16;
    float shadowMappingWideLimit = 768; // the most that the sun's map covers
    float fourtyAngle = 135;            // of the maps around a lamp, in degrees
    // How soft the shadows of scripts' own lamps are in the effects that they loaded; negative: as
    // in others.
    float penumbraOfScripts = -1;
    float zfarWaterDivisor = 1.5f;

    // Of the shadow maps that were built last: the texture of the first one, and where their light
    // stands.
    int shadowMapTexture = -9;
    Vec3 shadowMapLight;

    // The target with the editor's view while one works; -1: none has it. Objects have no light and
    // no places for draws there, so lamps that scripts draw leave it alone.
    int plainViewTarget = -1;

    // For scripts and the information line.
    DrawingStage drawingStage = DrawingStage::DayLight;
    int lightPassCount = 0; // lamps of objects in this frame, and those with shadows
    int lightShadowPassCount = 0;

    // Textures of the targets that hold a picture for water, and the scene that it mirrors; null: a
    // script drew it, for any scene. Others may hold what another tab's game has left.
    std::map<int, const SceneRecord*> waterPictures;

    std::vector<std::shared_ptr<ShadowMaps>> shadowMaps; // of each light that had some lately
    std::unordered_map<uint64_t, Vec3> sheets; // by the stamps of meshes; see shadow_building.cpp

    // That a script built shadows for, to draw with it by itself; see script_shadows.h.
    std::shared_ptr<const PassLight> scriptLight;
};
