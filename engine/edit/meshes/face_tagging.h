#pragma once
// Selects faces of the current object by rules: by texture, chance, size, direction, neighbours or
// another object. Each is refused in a multiple selection, and faces are selected afterwards; where
// there is a `fromMenu`, keywords leave the mode as it is.
#include <optional>

#include "engine/edit/core/edit.h"
#include "engine/math/vectors.h"

// The faces with this texture, or these as well as the selected ones.
Outcome SetTagTexture(Edit& edit, int texture, bool adds);

// How much of a face has to be transparent: anything, or with Shift 97, with Control 88, and with
// both 60 percent.
struct TransparencyOptions {
    bool shift = false, control = false, fromMenu = false;
};
Outcome SetTagAlpha(Edit& edit, const TransparencyOptions& options);
// Selects the faces of which nothing can be seen. Their tags are 1.
Outcome SetTagFullAlpha(Edit& edit);

// One in `divisor` faces.
struct RandomTagOptions {
    int divisor = 5;
    std::optional<int> seed; // none: goes on where the last one ended
    bool fromMenu = false;   // on large objects the choice repeats, which takes no time
};
Outcome SetTagRandom(Edit& edit, const RandomTagOptions& options);
// Faces that look away from the object's origin, in a room towards it.
Outcome SetTagNormalRadius(Edit& edit, bool fromMenu);
Outcome SetTagUnderLength(Edit& edit, float length);

// Adds what lies inside the second object, or outside.
Outcome SetTagVolume(Edit& edit, bool exterior);
Outcome SetVertexTagVolume(Edit& edit, bool exterior); // vertices are selected afterwards

Outcome InvertFaceTags(Edit& edit);
Outcome ResetFaceTags(Edit& edit);

// ---- From the selected faces

// Notes how deep each face lies behind them; the second one grows a selection along that.
Outcome PrecalculateTagDepth(Edit& edit);
Outcome TagByDepth(Edit& edit);
Outcome TagSameNormals(Edit& edit);

// ---- By the side on which faces lie, to which they look, or that they have on the map. These add
// to the selection.

enum class SideMeasure { Position, Normal, Map };
struct SideOptions {
    SideMeasure measure = SideMeasure::Position;
    int axis = 0;         // of the map: u or v
    bool positive = true; // of the map: above its middle
    // Positions: all corners have to lie there, not one.
    bool wholeFaces = false;
    // Positions: from the outermost selected one on. Normals: by more than 60 degrees. Maps:
    // selects the vertices of selected faces instead.
    bool shift = false;
};
Outcome SelectBySide(Edit& edit, const SideOptions& options);
// Where the texture is stretched. Their vertices are shown as selected.
Outcome SelectStretchedMapping(Edit& edit);
