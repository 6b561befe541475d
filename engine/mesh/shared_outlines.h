#pragma once

// The lines along which the flat regions of a mesh meet. What one region leaves out of its outline
// the one beyond has to leave out, too, or the mesh would no longer be closed.

#include <array>
#include <vector>

#include "engine/mesh/contours.h"
#include "engine/mesh/face_neighbours.h"

struct Object3D;

// SimplifyContour or RemovePointsOnEdges.
using SimplifyOutline = void (*)(Contour& contour, std::span<const ObjectVertex> vertices,
                                 const std::vector<bool>& kept);

class SharedOutlines {
public:
    SharedOutlines(const Object3D& object, std::span<const FaceNeighbours> neighbours);

    // The first vertex that stands where this one does.
    int PlaceOf(int vertex) const { return places[vertex]; }

    // An edge between a region and another one, or none. Either side may add it, or both.
    void Add(int from, int to);
    bool Has(int vertex) const { return joints[places[vertex]].neighbours[0] >= 0; }
    void Keep(int vertex);

    // Once all edges are there: leaves out what the outlines don't need to keep their shape, but
    // no point where three regions meet.
    void Simplify(SimplifyOutline simplify);

    // Without the points that are left out, and with one at each place.
    Contour Simplified(const Contour& contour) const;
    // Puts the contour's points back. False: all are there.
    bool Restore(const Contour& contour);

private:
    // What the edges at a place lead to. Two neighbours: the line only passes through.
    struct Joint {
        std::array<int, 2> neighbours = {-1, -1};
        bool isLeftOut = false;
    };

    void Join(int place, int neighbour);
    Contour FollowLine(int place, std::vector<bool>& isDone) const;

    std::span<const ObjectVertex> vertices;
    std::vector<int> places;   // of each vertex the first one there
    std::vector<Joint> joints; // by place
    std::vector<bool> isKept;  // by place
};
