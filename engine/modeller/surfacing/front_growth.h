#pragma once

// An advancing front: grows a surface over evenly spaced points, triangle by triangle across its
// open edges, as a Delaunay triangulation would have them.

#include "engine/modeller/surfacing/surface_triangles.h"

struct FrontRules {
    int reach = 2;               // cells around an edge where its third point may lie
    float leastAgreement = 0.2f; // cosine between a triangle and the normals of its points
    float longestEdge = 10;      // in cells: shorter ones can't span what stands side by side
};

// Cancelled: what has grown until then.
SurfaceTriangles GrowFront(const CellPoints& cells, const FrontRules& rules,
                           JobControl* control = nullptr);
