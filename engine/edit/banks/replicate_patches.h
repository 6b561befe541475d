#pragma once

// Dresses the flat regions of an object with copies of the replicate, which fold over their rims.

#include "engine/edit/core/edit.h"
#include "engine/edit/shaping/surface_placing.h"

struct Object3D;

struct PatchOptions {
    bool mirrors = false;  // each patch is the replicate or a mirrored copy, by chance
    int spreadDegrees = 0; // and turned by up to half of this
    bool onPoint = false;  // its origin lies on the surface; else it stands there
    int cutMode = 0;       // of the panel "Modes"; 2 and 3 flatten the foot
    int face = -1;         // only the region around this face, whatever is selected
};

// Regions of the current object's selected faces, or of all. The patches have the size and the
// angles of SurfacePlacing. They are added objects; with PlacingSettings::groupToSingle those of a
// region are one. The selection stays.
Outcome PatchFaceRegions(Edit& edit, const PatchOptions& options);

// One copy on this spot, which folds over the rim of the flat region around the spot's face.
struct FoldOptions {
    bool onPoint = false;
    int cutMode = 0;
    bool wholePart = false; // the rim is that of all faces that are connected
};
Outcome FoldOntoSurface(Edit& edit, const SurfaceSpot& spot, const FoldOptions& options);

// A copy of the replicate stands on one point and looks towards the other; `stretches` makes it as
// long as the way. The matrix is where a preview goes. With groupToSingle it joins the last copy.
struct SegmentPose {
    Vec3 from, to;
    bool stretches = false;
};
Mat4 SegmentPlace(const Object3D& shape, const SegmentPose& options);
Outcome PlaceOnSegment(Edit& edit, const SegmentPose& options);

// A thorn or a dent where this point lies on a face of the current object.
struct ThornOptions {
    int face = 0;
    Vec3 point; // in the world
    bool isDent = false;
};
Outcome PullThorn(Edit& edit, const ThornOptions& options);
