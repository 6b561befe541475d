#pragma once

// Prepares pieces of terrain for being laid side by side.

struct Object3D;

// Straightens the four sides, and adds a band to one of each two opposite sides that ends in the
// profile of the other. Its faces turn the way the others do. Null: done; else why not, and then
// the object stays as it was.
const char* MakeEdgesRaccordable(Object3D& object);
