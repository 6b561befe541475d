#pragma once

// Adding the light of lamps and of the sun to what was drawn before.

#include "engine/scene/drawing/scene_pass.h"

struct LightPassOptions {
    bool castShadows = true;
    int mapClass = -1; // see ShadowOptions
    // Not in mirrors, where scripts choose.
    bool clones = true;
    bool secondaryScenes = true;
    bool connectedOnly = false; // see SceneContents
};

// A lamp that a frame has drawn, as scripts have left it.
struct DrawnLamp {
    PassLight light;
    LightPassOptions options;
};

// For passes with a glass order, which those for transparent faces need: whether there is anything
// in their layer.
bool HasGlassInLayer(const ScenePass& pass);

// One light that isn't the scene's own, by the shadersMethod of light passes or what a script chose
// for them. Draws again all that is near it.
void DrawLightPass(ScenePass& pass, PassLight light, const LightPassOptions& options);

// All lights of the scene that reach something in view: those with shadows first, when shadowsOn is
// set. Daylight too, unless daylightInAmbient is set. Scripts run before each light that is on,
// seen or not, and with shadows also within and after it.
void DrawFrameLights(ScenePass& pass, bool shadowsOn);
