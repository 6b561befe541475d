#pragma once

// Shadows of plants on the exterior. Each plant with leaves gets a picture of what it covers, which
// is thrown from the sun onto the world objects outside, but for those named "UNDERWATER".

struct SceneRecord;
struct VegetationObject;

// After light was baked, and after plants came or changed: fills the plants' coverage maps, their
// textures, and the vegetalShadowBuffer of world objects.
void RenderVegetalShadowMaps(SceneRecord& scene);
void FreeVegetalShadowMaps(SceneRecord& scene);

// The box of a plant in the world, half as large again as the plant.
void ComputeVegetalBounds(VegetationObject& plant);
