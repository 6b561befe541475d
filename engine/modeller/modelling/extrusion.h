#pragma once

// Prepares a part of a mesh for being pulled out. The copies lie where the originals do, and are
// the selected vertices afterwards.

struct Object3D;

// The selected faces get vertices of their own, with walls between them and the rest.
void ExtrudeFaces(Object3D& object);

// A strip along each edge between two selected vertices. False: there is none.
bool ExtrudeEdges(Object3D& object);
