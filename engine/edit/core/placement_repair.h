#pragma once

// An operation on a degenerate mesh can leave an object at a place that is no number, from where no
// later edit would bring it back.

#include "engine/scene/scene_record.h"

// Such parts of its position and rotation become 0, and vertices that are no numbers go with their
// faces. False: its place was sound, and nothing was done.
bool RepairNanPlacement(Object3D& mesh);

// Of all objects. Returns how many were repaired.
int RepairNanPlacements(SceneRecord& scene);
