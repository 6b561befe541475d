#pragma once

// Emitters are world objects that glow, such as lamps and screens (status 55). Each throws its
// picture as light onto the other objects, but for those named "NOEMITANCE".

struct SceneRecord;

// Fills the emittanceBuffer of the world objects; the last step after light was baked.
void ComputeEmittanceLighting(SceneRecord& scene);
void FreeWorldPrecalcBuffers(SceneRecord& scene);
