#pragma once

// New meshes of evenly spaced vertices, for a surface or for a cloud of points.

#include "engine/modeller/surfacing/surface_samples.h"

struct Object3D;

struct DelaunayRemesh {
    // Along the shortest side of the object, at most: its small faces decide, too.
    int cells = 10;
    ColourOfFace colourOf; // for the vertices; empty: they are white
    JobControl* control = nullptr;
};
// Its faces look the way of the source's, and its vertices have the mean map coordinates. A welded
// copy when no surface grows. Null: the source has no faces.
std::unique_ptr<Object3D> RemodelizeDelaunay(const Object3D& source, const DelaunayRemesh& remesh);

enum class SurfaceGrowth { Delaunay, BallPivoting };

struct CloudSurface {
    int cells = 30; // along the shortest side of the cloud
    SurfaceGrowth growth = SurfaceGrowth::Delaunay;
    // The normals decide what belongs together, and points that stand alone are left out.
    bool trustsNormals = false;
    JobControl* control = nullptr;
};
// The faces look the way of the points' normals, and have their colours. A mesh counts as the
// points of its faces. Null: the cloud is not enough defined.
std::unique_ptr<Object3D> ReconstructPointCloudSurface(const Object3D& source,
                                                       const CloudSurface& surface);

// RemeshByVolume for a cloud, or for a mesh as the points of its faces.
std::unique_ptr<Object3D> RemeshSurfaceByVolume(const Object3D& source, int quality,
                                                JobControl* control = nullptr);

// A copy of each vertex and face that looks the other way.
void MakeDoubleSided(Object3D& object);
