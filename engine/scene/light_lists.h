#pragma once

// The lights that objects store, since lamps seldom move: rooms the lamps of the rooms around them,
// added objects the nearest ones. Compute them anew when lights or objects came, went or moved.
// Bounds and neighbours come first (scene_bounds.h).

struct SceneRecord;

// lightSlots of the world objects; secondLightSlots, rooms and their lights of the added ones;
// rooms of figures.
void ComputeLightLists(SceneRecord& scene);

// The same for added objects from this one on, after new ones came.
void ComputeAddedLightLists(SceneRecord& scene, int first);
