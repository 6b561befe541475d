#pragma once

// How a scene's light and shadows are drawn: see shadersMethod. The scenes that are drawn inside it
// get its effects each time, and its methods once it has baked light. Methods are 0 to 3; others
// change nothing.

struct SceneRecord;

constexpr int shadingMethodCount = 4;

// Of all passes. Builds the effects that the method needs, and the shadow volumes of the objects if
// they are drawn with the stencil. The scene's present method (the first of shadersMethod) changes
// nothing.
void SetShadersMethod(SceneRecord& scene, int method);

// Of the light passes, and of the pass of full shadow maps.
void SetDynamicShadersMethod(SceneRecord& scene, int method);
void SetInteriorShadersMethod(SceneRecord& scene, int method);

// The other scene, which draws with this one's effects, gets its methods, too.
void ShareShadersMethod(const SceneRecord& scene, SceneRecord& other);
