#pragma once

// Faces that mirror the scene.

#include "engine/edit/core/edit.h"

struct SceneRecord;

struct ReflectionOptions {
    int texture = 0;   // whose opacity is set: the rest is the mirror's picture
    int opacity = 100; // percent
    // Water: all faces of the current world object reflect, and so do those of the marked ones or,
    // without a multiple selection, of all that lie in its plane. Else the selected faces.
    bool isWater = false;
};
Outcome SetReflection(Edit& edit, const ReflectionOptions& options);

// Of the first selected face of the current world object, or of its last one. -1: there is none.
int TextureOfReflection(const SceneRecord& scene, bool isWater);

// How strongly the picture in a plane is blurred where it lies far behind it: so many times, each
// by this step more.
struct PlaneReflections {
    int plane = -1; // -1: all
    int count = 0;
    float step = 0;
};
// Of the current world object.
Outcome SetPlaneReflections(Edit& edit, const PlaneReflections& options);
