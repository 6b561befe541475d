#pragma once

// The whole picture of a scene in its one order: fog and sky behind, water, objects, plants and
// lamps, then what lies over them. Games, probes and the editor's view all draw with it.
//
// The eye is the scene's camera, target and viewMatrix; see game_camera.h. The caller has selected
// and cleared the target, and has set its viewport and projection, which stay as they are.

#include <functional>
#include <optional>

struct SceneRecord;
struct Session;

constexpr int mostShadows = 2; // of shadowsEnabled

// A session share: what the user and scripts switch. It outlasts a game.
struct ViewSwitches {
    int shadowsEnabled = 0; // 0 none; 1; 2: objects throw the shadows of all their lights
    bool shadowMappingDegrade = false;
    int softShadowsInGlow = 0;                                   // from 1 on the glow has shadows
    bool showInteriorObjects = true, showExteriorObjects = true; // rooms, and all others
    // Sets leftOut of all objects. Not set: nothing is.
    std::function<void(SceneRecord&)> leaveOutObjects;
};

struct DepthRange {
    float nearPlane = 0, farPlane = 0;
};

// A run share.
struct RenderSettings {
    bool skipDraw = false; // the script draws the whole frame by itself
    float glowFarDistance = 10000;
    bool reflectionPassActive = false; // for a texture: as in a game, also while none runs
    // That of the finished scene while a script adds to it. Other depths don't fit there.
    std::optional<DepthRange> depthsOfScene;
};

struct SceneRender {
    bool fullPass = true; // false: the source of the glow, darker and without scripts' hooks
    bool wireframe = false;
};

// The current scene, by the steps below.
void DrawSceneToTarget(Session& session, bool fullPass);

// ---- Its steps, for views that draw more between them or other objects in their place

// The farthest fog and the sky, in games. Gives the device the scene's view.
void BeginSceneRender(Session& session, SceneRecord& scene, const SceneRender& render);
// Reflections, the script's function before the scene, objects, plants and lamps.
void DrawScenePasses(Session& session, SceneRecord& scene, const SceneRender& render);
// The glow of each lamp.
void DrawLightCoronas(SceneRecord& scene);
// The fog before the objects, and the script's function after the scene.
void FinishSceneRender(Session& session, SceneRecord& scene, const SceneRender& render);

// Part of DrawScenePasses: the plants, their shadows and the light of emitters. While plants are
// edited, the selected ones are solid among wireframes.
void DrawSceneVegetation(Session& session, SceneRecord& scene, bool wireframe = false);

// The main scene from its orbit, over a plain ground colour: for thumbnails and picture files.
void DrawSceneView(Session& session, int width, int height, bool wireframe = false);
