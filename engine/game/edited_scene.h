#pragma once

// How the edited scene becomes that of a game, and comes back.
//
// Its settings are kept as whole records (SceneView, SceneLighting, SceneDrawing, SceneShadows,
// SceneReflections, the session's DrawingState and the device's lamps), so a script function may
// change any of their fields without telling anybody. A snapshot also brings back all that the
// project stores: objects, meshes, bones, textures, lamps and keys. Only its scripts, their
// parameters and packed files stay as they have become.

#include <optional>

#include "engine/math/vectors.h"

struct SceneRecord;
struct Session;

// A session share: the scene's light as the user tunes it while the game runs. The editor gives it
// to the scene afterwards, as a step that can be undone.
struct TunedLight {
    std::optional<Vec4> ambient, ambient2;
    std::optional<Vec3> lightColor;
};

// Keeps how the main scene is, and gives it the settings that every game starts with.
void PrepareSceneForGame(Session& session);

// Part of it: notes where the objects start and how far keys carry figures, reads their tags and
// hides the markers.
void PrepareObjectsForRun(SceneRecord& scene);

// Without `restoreObjects` they stay where the game left them.
void RestoreAfterGameRun(Session& session, bool restoreObjects);

// What an earlier script may have left in a scene: all objects are shown and animated, have the
// matrices of their places, and are drawn in the usual way. Measures how far keys carry figures.
void ResetSceneRunState(SceneRecord& scene);

// Objects and materials are drawn with the built-in effects again.
void ClearObjectSlotBindings(SceneRecord& scene);
