#pragma once
// Scales or moves everything in a scene.
#include "engine/edit/core/edit.h"

struct SceneScaleOptions {
    Vec3 factors = {1, 1, 1};
    bool preserveAddedSize = false, preserveVegetalSize = false; // these only move
};
// Objects, bones, links, plants, lamps, stored positions, the animation's keys and the drawn path.
Outcome FullSceneScaling(Edit& edit, const SceneScaleOptions& options);

struct DisplaceOptions {
    Vec3 offset;
    bool onlyLights = false, exceptLights = false;
};
Outcome DisplaceScene(Edit& edit, const DisplaceOptions& options);
// Moves everything until the origin is in the middle of all vertices' box, or else of all objects'
// positions.
Outcome CentreScene(Edit& edit, bool byBox);

// The map coordinates of the marked objects, else of all in the edited table.
Outcome ScaleSceneMapping(Edit& edit, float factor);
