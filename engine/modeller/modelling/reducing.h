#pragma once

// Copies of objects with fewer faces.

#include <memory>

struct Object3D;

enum class ReduceProfile {
    KeepBorders, // faces at open edges stay
    KeepShape,   // the same, and no loose part crumples: more may be left
    Aggressive,  // as KeepBorders, sooner done and rougher
    WithBorders, // these faces are reduced too, but the border keeps its line
};

enum class WeldedMaps {
    Same,
    Near // up to a 25th of the texture apart
};

// About this percentage of the faces is left; of 100 and more all. Null: the object has no faces
// with an area, or so few that none would be left. Nothing is selected in the result, and it has no
// vertex keys.
std::unique_ptr<Object3D> ReduceFaces(const Object3D& source, int percent, ReduceProfile profile,
                                      WeldedMaps maps = WeldedMaps::Same);

// Only the selected faces, which come after the others in the result. The mesh stays whole between
// them.
std::unique_ptr<Object3D> ReduceFacesInSelection(const Object3D& source, int percent,
                                                 ReduceProfile profile,
                                                 WeldedMaps maps = WeldedMaps::Same);

// Welds what a reduction has left apart: vertices at one place with these map coordinates.
void RebuildAddedObjectMesh(Object3D& object, WeldedMaps maps = WeldedMaps::Same);
