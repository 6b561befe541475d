#pragma once

// Finds the faces of an object that can be seen from outside, or from some directions.

#include <span>
#include <vector>

#include "engine/math/vectors.h"

struct JobControl; // platform/jobs
struct Object3D;

// Directions that the object is looked at from: along y, after the matrix.
// 37 of them, up to 80 degrees around the given one.
std::vector<Mat4> ViewsAround(const Mat4& view);
std::vector<Mat4> ViewsFromSide(float rx, float ry, float rz); // degrees
std::vector<Mat4> ViewsFromAbove();                            // also slantwise, from all round
std::vector<Mat4> ViewsFromEverywhere();

// Takes out the faces that no view shows. With a cull sign of 1 or -1 faces that turn their back to
// a view neither hide nor are seen there, but those that do so in the first view stay; 0: both
// sides count. False: nothing was unseen, or everything.
bool DeleteUnseenFaces(Object3D& object, std::span<const Mat4> views, float cullSign,
                       JobControl* control = nullptr);

// Selects the faces that can be seen from above or below the object, next to them. The front lies
// along the normals, or with -1 against them.
void MarkExteriorFaces(Object3D& object, float frontSign);
