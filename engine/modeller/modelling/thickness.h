#pragma once

// Makes bodies of open surfaces.

#include <memory>

struct Object3D;

// The surface, a copy of it along the normals, and a rim that joins their open edges. They are the
// shortest edge apart, but at most a fifth of the way across a body, times the factor; everywhere
// alike. All faces look inward. Null: the surface has no area.
std::unique_ptr<Object3D> AddThickness(const Object3D& source, float factor);

struct VolumOptions {
    int axis = 0;
    bool alongAxis = false; // only distances along the axis count, not those across it
    bool isCapped = false;  // far vertices move less
};
// Gives the surface a round back: a copy, which the open edges hold, and which rises along the axis
// with the distance from them. Its inner vertices are selected. False: there are no open edges, or
// the surface lies along the axis.
bool VolumThickness(Object3D& object, const VolumOptions& options);

// The back rises by as much as the surface rises from its border, ring by ring, so a dome becomes a
// lens. Null: there are no open edges, or the surface is flat or lies along the axis. The result is
// welded, and rounded with the flag.
std::unique_ptr<Object3D> CompleteThickness(const Object3D& source, int axis, bool isRounded);
