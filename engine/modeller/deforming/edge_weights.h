#pragma once

// Bones that fold a mesh over the rim of a group of its faces, as paper is folded round a box.

#include <vector>

#include "engine/math/vectors.h"

struct Object3D;

// Each edge of the rim of the faces with this tag gets a bone, which turns around it; bone 0 stays.
// A vertex beyond an edge follows its bone more and more up to `bendDistance` from it. Replaces
// the weights of all vertices, and gives the matrices of the bones, at most 128.
std::vector<Mat4> WeightFaceGroupOnEdges(Object3D& object, int group, float bendDistance);

// The same for the rim of another object's faces, in whose space both stand.
std::vector<Mat4> WeightOnEdgesOf(Object3D& bent, const Object3D& surface, int group,
                                  float bendDistance);
