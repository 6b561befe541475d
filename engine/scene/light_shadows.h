#pragma once

// The volumes in the shadow of each light. Baked light needs them, and so does whoever asks whether
// light reaches a point:
//
//     ComputeObjectBounds(scene); // calculated vertices, boxes and neighbours come first
//     BuildWorldBspForScene(scene);
//     for (int light = 0; light < scene.lightCount; light++) {
//         BuildLightBsp(scene, light);
//     }
//     const BspSolid* shadows = scene.lights[0].shadowVolumes.get();
//     const bool isLit = shadows == nullptr || IsPointOutsideBspVolumes(*shadows, point);
//
// Any number of threads may ask, each volume set at the same time. They are as old as their last
// build, and a new build leaves those alone that somebody still holds.

struct Object3D;
struct SceneRecord;
struct SceneTextures;

// Fills daylightShadowVolumes; null: the scene has no exterior. Plants throw shadows by vegetalMode
// (see vegetalBspMode), unless their shadows come from the sun's own maps (vegetalSunShadows).
void BuildWorldBsp(SceneRecord& scene, int vegetalMode);
void BuildWorldBspForScene(SceneRecord& scene); // by its vegetalBspMode

// Fills the shadowVolumes of a lamp from the objects near it. rangeFactor: of the distance that
// counts as near, twice the lamps' reach; the load of a project takes half of it.
void BuildLightBsp(SceneRecord& scene, int light, float rangeFactor = 1);

// Whether light shines through the texture, in its colours. Objects with such a face throw no
// shadow in daylight.
bool IsEmitTexture(const SceneTextures& scene, int texture);
bool HasEmitTexture(const SceneTextures& scene, const Object3D& object);
