#pragma once

// Letting go of what baked light and the objects' buffers are made anew from. Take physics bodies
// out of their worlds first: their meshes go, too.

struct SceneRecord;

// Buffers, precalculated copies, physics meshes and shadow volumes of all objects. Instances are on
// their own afterwards, until their tags are read again.
void FreeSceneDerivedData(SceneRecord& scene);

// The same with the lightmaps, before light is baked.
void ResetLightmapsAndBsp(SceneRecord& scene);
