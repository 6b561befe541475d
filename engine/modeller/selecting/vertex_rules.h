#pragma once

// Selections of vertices that follow from the object's shape and from what is selected in it. No
// vertex changes its place in the list.

struct Object3D;

// ---- From the selected vertices

// Their mirror images across the object's plane x = 0 or z = 0 (axis 0 or 2), and no others. Those
// that were selected aren't any more.
void SelectSymmetricVertices(Object3D& object, int axis);
// Adds the vertices at the same places.
void SelectCoincidingVertices(Object3D& object);
// The other corners of all faces at their places. In objects without faces, the vertices closer
// than a 128th of the radius. These come to the selection, or take its place.
void SelectJustCloseVertices(Object3D& object);
void SelectOnlyCloseVertices(Object3D& object);
// Keeps the ends of open edges both of whose ends are selected.
void KeepOnlyBorderEdgeVertices(Object3D& object);

// The longest side of their box.
float SelectedVerticesExtent(const Object3D& object);

// ---- From all

struct OpenEdgeOptions {
    bool ofSelectedFaces = false; // not of the others
    bool strict = false;          // only edges that IsBorderEdge takes for open
};
// The ends of open edges, across seams.
void SelectUnclosed(Object3D& object, const OpenEdgeOptions& options = {});
// The corners of the faces around the selected ones: their centres are less than the root of the
// factor times the mean distance between a centre and a corner away.
void CloseSelectedFaces(Object3D& object, float factor);
// Those with a vertex of opposite normal within the distance, as in thin sheets; `full`: and one
// whose normal is perpendicular.
void SelectSameFromSelected(Object3D& object, float distance, bool full);
// Adds those close to the upper or the lower border of the map: 0.05 from it, or 0.25 if `wide`.
void SelectVerticesByMapV(Object3D& object, bool up, bool wide);
