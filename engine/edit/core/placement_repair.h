#pragma once

// What operations on degenerate meshes can leave in a scene.

struct SceneRecord;

// Repairs the objects whose place is no number, from where no later edit would bring them back (see
// RepairInvalidObject). Returns how many there were.
int RepairNanPlacements(SceneRecord& scene);

// Those without vertices; clouds of points stay. False: there were none.
bool DeleteEmptyObjects(SceneRecord& scene);
