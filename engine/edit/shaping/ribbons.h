#pragma once

// What is made of lines: a ribbon along a strip of faces, the shape path taken from such a strip,
// and sections that are swept along the shape path.

#include <span>
#include <vector>

#include "engine/edit/core/edit.h"

struct Object3D;

// ---- Meshes

// The middle line of a strip of faces, smoothed; of a closed one the last point is the first.
std::vector<Vec3> ExtractStripPath(const Object3D& object);

// Two vertices wide along the same line; its half width is the object's mean edge times the factor.
// Null: the object has no faces.
std::unique_ptr<Object3D> BuildRibbon(const Object3D& object, float factor);

// The section lies in the plane z = 0. A closed path has no ends; two points give a band that is
// seen from both sides. Null: the path has no length.
std::unique_ptr<Object3D> SweepShapeAlongPath(std::span<const Vec2> section,
                                              std::span<const Vec3> path);

// ---- Operations

Outcome CreateRibbon(Edit& edit, float factor);
Outcome CreateShapeFromStrip(Edit& edit); // the shape path becomes the object's middle line

enum class SweepSection { Line, Triangle, Quad, Circle8, Circle16 };
struct SweepOptions {
    SweepSection section = SweepSection::Quad;
    float scale = 1; // 1: as wide as the path's points stand apart
};
Outcome CreateSweptShape(Edit& edit, const SweepOptions& options);
