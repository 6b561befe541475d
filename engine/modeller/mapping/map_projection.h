#pragma once

struct Object3D;

// The vertices of the target's selected faces, or of all when none is selected, take the map of the
// source at the nearest place that lies straight before or behind one of its faces, up to 500 units
// away. The others keep theirs. Faces over a seam of that map get vertices of their own. Both count
// as they stand in the world.
void ProjectMappingFromObject(Object3D& target, Object3D& source);
