#pragma once

// The shadows of one light, built in the way of the pass's shading method:
//
//     PassLight lamp = LightOfScene(pass, 3);
//     BuildShadows(pass, lamp);
//     ScenePass lit = pass;
//     lit.purpose = DrawPurpose::Light;
//     lit.light = &lamp;
//     SetPassStates(lit);
//     DrawSceneContents(lit);
//
// The marks in the stencil and the maps hold until the next light's shadows are built.

#include "engine/scene/drawing/scene_pass.h"

struct ShadowOptions {
    int mapClass = -1; // 0 large maps, 1 medium, 2 small; -1: as the scene and its light say
};

// Fills what PassLight says about shadows. The device is as before. False: nothing throws one, and
// the light shines everywhere.
bool BuildShadows(ScenePass& pass, PassLight& light, const ShadowOptions& options = {});

// The view from a spot map, through which its picture is thrown.
OtherView ProjectorOf(const ScenePass& pass, const PassLight& light);

// ---- For whoever draws casters

// Whether a caster can throw a shadow that is seen, and be on the map that is being drawn.
bool IsSphereInShadowView(const ScenePass& pass, const Vec3& centre, float radius);
// Whether the shadow of a ball, thrown in this direction, can reach the picture.
bool IsShadowColumnInView(const SceneRecord& scene, const Vec3& direction, const Vec3& centre,
                          float radius);
