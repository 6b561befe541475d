#pragma once

// Reworks the map that an object has, without projecting: evens out the lengths of its edges, and
// lays connected parts side by side. What has no extent in u or v goes to the low side of its cell.

#include <map>
#include <vector>

#include "engine/math/vectors.h"

struct Object3D;

// The whole map, whose mean then lies at (0, 0). Clears the tags.
void MappingParadize(Object3D& object);
// The marked faces, fitted into a square of the size 1.
void MappingParadizeSelection(Object3D& object);
// Each connected part by itself, into its cell of a grid. Clears the marks; the tags number the
// parts.
void MappingHeavenly(Object3D& object);
// Only the fitting into the grid.
void OrganizeMapping(Object3D& object);

void FitMapToRect(Object3D& object, float uLow, float vLow, float width, float height);

// ---- Their steps

struct AutoMapPart {
    std::vector<int> faces;
    std::vector<int> vertices; // a vertex belongs to the last face that uses it
};
using AutoMapState = std::map<int, AutoMapPart>;
AutoMapState LoadAutoMapState(const Object3D& object);          // by the faces' tags
AutoMapState LoadAutoMapStateSelection(const Object3D& object); // part 1 has the marked faces

// Each iteration widens the map at short edges, then pulls long ones back to the longest at first.
void RelaxPartMapping(Object3D& object, const AutoMapPart& part, int iterations, int shrinkPasses);
void FitPartToRect(Object3D& object, const AutoMapPart& part, Vec2 low, Vec2 size);
