#pragma once

// Small questions about edges, vertices and their selection, which many operations share.

#include <span>
#include <vector>

#include "engine/mesh/item_groups.h"

struct Object3D;

// No vertex or face is selected or has a tag afterwards.
void ClearObjectSelection(Object3D& object);

// Selects those vertices of the target, and no others, that stand in the world where a selected
// vertex of the source does.
void SelectCoincidentVertices(Object3D& target, Object3D& source);

// Of the edge from a to b of this face: false when an edge of another face touches one of its ends
// and runs the opposite way. Looks through all faces.
bool IsBorderEdge(const Object3D& object, const Vec3& a, const Vec3& b, int faceIndex);
// The same for callers that know the faces at its ends.
bool IsBorderEdge(const Object3D& object, const Vec3& a, const Vec3& b, int faceIndex,
                  std::span<const int> faces);

// The faces around each place, for many questions of this kind.
struct FacesAtPlaces {
    // Vertices closer than the size stand at one place.
    FacesAtPlaces(const Object3D& object, float placeSize);
    std::vector<int> AtEither(int a, int b) const; // vertices

    std::vector<int> places; // of each vertex, the first one that stands where it does
    GroupedNumbers corners;  // of each place: 3 * face + corner
};
