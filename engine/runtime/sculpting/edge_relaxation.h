#pragma once

// Pulls edges that are too long back to their lengths at rest, as in a cloth.

#include <array>
#include <span>
#include <vector>

struct Object3D;

using EdgeLengths = std::array<float, 3>; // of a face
std::vector<EdgeLengths> MeasureEdges(const Object3D& object);

// How far the first end of an edge goes to where both ends would have moved equally. The second
// end then follows it.
constexpr float clothStep = 0.5f, meltStep = 1;

// One pass over the faces, which have a rest length each; normals stay. False: nothing has moved.
bool RelaxEdges(Object3D& object, std::span<const EdgeLengths> edgeRestLengths, float step);
