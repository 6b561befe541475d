#pragma once

// Finer copies of objects whose surface is rounded.

#include <memory>

struct Object3D;

enum class NurbsDivision { Four, Nine }; // what becomes of each face

// Vertices at open edges stay. Vertices at one place move as one, so seams stay closed. Null: the
// object has no faces with an area. Vertex keys are rounded the same way. Bodies keep their size,
// or shrink and get smoother if the result needn't follow their curve.
std::unique_ptr<Object3D> QuickNurbsSmooth(const Object3D& source, NurbsDivision division,
                                           bool followsCurve = true);
