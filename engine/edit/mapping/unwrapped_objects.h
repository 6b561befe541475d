#pragma once

// Unwraps the current object, outside a multiple selection. What shows the new map is a new
// texture; all faces of the object take it. Refused when no texture number is free.

#include "engine/edit/core/edit.h"

struct UnwrapObjectOptions {
    float threshold = -0.01f; // see TagNormalCharts
    bool continuous = false;
    bool plain = false; // every chart takes the whole map, and the textures stay
};
Outcome UnwrapObject(Edit& edit, const UnwrapObjectOptions& options);

Outcome ButcherMapping(Edit& edit, bool sixFaces);
Outcome DissociateMapping(Edit& edit, bool onBall);
Outcome GroupTextures(Edit& edit); // a checker for each connected part

// A place of its own for every region of the object, to paint on. withPictures: DumpMappingEdges
// follows.
Outcome MapForPainting(Edit& edit, bool withPictures);
// The same for smooth regions. withTexture: it shows them in colours.
Outcome MapForForms(Edit& edit, bool withTexture);

// Saves a picture of each texture that the object uses, with the edges of its faces in black, as
// mapping_edges_N.png in the project's folder, or in a new one there if it has such pictures.
Outcome DumpMappingEdges(Edit& edit);
