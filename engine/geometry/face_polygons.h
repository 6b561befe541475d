#pragma once

// Triangles for what a crossing leaves of single faces.
//
// Their corners are nodes: points of the crossing, or ~ a place of the surface that is none.

#include <array>
#include <vector>

#include "engine/geometry/node_loops.h"
#include "engine/geometry/surface_crossing.h"

using NodeTriangle = std::array<int, 3>;

class FacePolygons {
public:
    // For what lies behind the cutter, or in front of it.
    FacePolygons(const Surface& surface, const SurfaceCrossing& crossing, bool behind);

    int NodeOf(int place) const;
    const Vec3& PositionOf(int node) const {
        return node >= 0 ? crossing.points[node] : surface.positions[~node];
    }
    // Whether corners of the face became one.
    bool HasCollapsed(int face) const;

    // How often a part is kept that lies behind the cutter this often. Negative: turned round.
    int TimesKept(int timesBehind) const { return behind ? timesBehind : 1 - timesBehind; }

    // Adds the triangles that fill what is left of a face, counter-clockwise as the face.
    void Triangulate(int face, std::vector<NodeTriangle>& triangles) const;

private:
    std::vector<NodeEdge> FindOutline(int face) const;
    void FillPlane(int face, const std::vector<NodeLoop>& loops,
                   std::vector<NodeTriangle>& triangles) const;
    void FillSliver(NodeLoop loop, std::vector<NodeTriangle>& triangles) const;

    const Surface& surface;
    const SurfaceCrossing& crossing;
    bool behind;
    std::vector<char> isPoint;  // of each place
    std::vector<int> seamFaces; // of each seam
};
