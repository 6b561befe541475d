#pragma once

// Texels that no face shows. The small copies of a texture that distant faces show mix them into
// the faces' colours. A brush paints those close beside the faces that it meets; when its stroke
// ends, the others around take the colours that they lie next to.

#include "engine/modeller/painting/paint_history.h"
#include "engine/modeller/painting/paint_surface.h"

// What this changes in the picture after the stroke; for PasteImageRect. Nothing, if some of these
// texels were neither white nor filled so before the stroke: they may be of use later.
std::vector<PaintUndoRect> FillFreeTexels(const PaintSurface& surface, const PaintStroke& stroke,
                                          PaintedPicture name, const ImageBuffer& picture);
