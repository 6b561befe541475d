#pragma once

// Objects and clouds of points get a new surface of evenly spaced vertices.

#include "engine/edit/core/edit.h"
#include "engine/modeller/surfacing/remeshed_surfaces.h"

// What the new mesh shows.
enum class RemeshLook {
    Plain,    // one texture of the old mesh, by the mean map coordinates
    Remapped, // its textures, by their map coordinates
    Coloured, // the colours under its vertices
    Textured, // a new texture of its own
};

struct DelaunayOptions {
    int cells = 10; // along the shortest side, at most
    RemeshLook look = RemeshLook::Plain;
    bool withHeights = false; // a bump map of what the new mesh lacks
};
Outcome RemodelizeByDelaunay(Edit& edit, const DelaunayOptions& options);

enum class CloudLook { OfPoints, Projected, FromPictures };

struct CloudMeshOptions {
    int cells = 30; // along the shortest side
    SurfaceGrowth growth = SurfaceGrowth::Delaunay;
    bool trustsNormals = false;
    CloudLook colours = CloudLook::OfPoints;
    bool mixesColours = false; // the projection with those of the new vertices
    bool isDoubleSided = false;
};
Outcome MeshPointCloud(Edit& edit, const CloudMeshOptions& options);

struct PivotOptions {
    int cells = 15;                                   // along the shortest side
    bool mixesColours = false, isDoubleSided = false; // as above
};
// The same for any object, by ball pivoting, with the colours of what it shows.
Outcome RemodelizeByBallPivoting(Edit& edit, const PivotOptions& options);

// The current object shows all that it showed before by one new texture.
Outcome ComposeTexture(Edit& edit);

// The current object gets the map coordinates that the second one has under its faces, each in its
// own space.
Outcome MapFromSecondObject(Edit& edit);

// See vertex_snapping.h.
Outcome Topologize(Edit& edit);
