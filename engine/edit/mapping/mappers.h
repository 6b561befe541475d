#pragma once

// Gives the selected objects another map, or changes the one that they have. Of each object the
// selected faces count, or all when none is selected.

#include "engine/edit/core/edit.h"

// In the order of the rows in mappers.cpp.
enum class Mapper {
    // ---- Changes of the map
    InvertU,
    InvertV,
    InvertLocalU,
    InvertLocalV,
    RotateLeft,
    RotateRight,
    RotateLocalLeft,
    RotateLocalRight,
    RotateHalfLeft,
    RotateHalfRight,
    BoundXZ,
    BoundYZ,
    BoundXY,
    Scale2,
    Scale4,
    Scale8,
    ScaleHalf,
    ScaleY2,
    ScaleYHalf,
    ScaleYHalfPlusHalf,
    // ---- Projections
    Automatic,
    Spherical,
    Cylindrical,
    CylindricalCentred, // the axis runs through the middle of the vertices
    CylindricalOrtho,
    Planar,
    PlanarClose,
    PlanarRadial,
    PlanarCloseRadial,
    PlanarBounds,
    PlanarBoundsOrtho,
    PlanarBoundsShared, // one projection for all selected objects, across which a texture runs on
    // ---- Layouts
    Paradize, // from the menu the selected faces alone, while faces are selected by the mouse
    Heavenly
};

struct MapperOptions {
    Mapper mapper = Mapper::Planar;
    // The selected faces of a single object get vertices of their own first, so that the others
    // keep their map.
    bool detach = false;
    bool fromMenu = false; // Paradize minds the selected faces
};
Outcome ApplyMapper(Edit& edit, const MapperOptions& options);

// All world objects at once; a face and its back are projected along the same direction.
Outcome MapWholeWorld(Edit& edit);

// ---- Operations on the current object, outside a multiple selection

enum class OrientedMapper { Box, Cylindrical, CylindricalDepth, CylindricalDepthMore, Normals };
struct OrientedOptions {
    OrientedMapper mapper = OrientedMapper::Box;
    bool detach = false;
    bool keepU = false; // cylinders change only v
};
Outcome MapOriented(Edit& edit, const OrientedOptions& options);

Outcome MapAsFur(Edit& edit);                  // PlanarCloseFur
Outcome MapRings(Edit& edit);                  // MapRingDistance
Outcome OrganizeMapParts(Edit& edit);          // side by side, each as it is
Outcome SetFaceMaps(Edit& edit);               // the faces' corners take the map of the vertices
Outcome SetVertexMaps(Edit& edit);             // and back, with new vertices where they differ
Outcome TurnPartsUp(Edit& edit, bool topOnly); // TurnPartsByMapUp

struct SphericalMapOptions {
    int axis = 0; // 0 to 2 for x, y and z
    bool organic = false;
};
Outcome MapFromCentre(Edit& edit, const SphericalMapOptions& options);

// The current object takes the map of the second one where they lie close.
Outcome ProjectMapping(Edit& edit);

// ---- Operations on the selected objects

// Moves parts by chance to the next repeat of their textures: nearly all selected ones while faces
// are selected by the mouse, else about half of all.
struct DispatchSelectedOptions {
    bool oneAxis = false;
    // Of this texture; -1: of all. Then the selection doesn't count.
    int texture = -1;
    bool allFaces = false;   // whatever is selected
    std::optional<int> seed; // nothing: another result each time
};
Outcome DispatchMapping(Edit& edit, const DispatchSelectedOptions& options);

// The parts of all added objects that show this texture. The threshold is that of
// DispatchMappingCoordinates.
Outcome DispatchTexture(Edit& edit, int texture, int threshold);
// The parts of all edited objects whose faces show transparent places of their textures.
Outcome DispatchTransparent(Edit& edit, int threshold);

// Keeps maps off what repeats: each part shrinks a little, or toOpaque: what was the whole texture
// becomes the part of it that isn't transparent.
Outcome AdaptToClamp(Edit& edit, bool toOpaque);

// Cuts long edges, and gives every face vertices of its own.
Outcome TessellateMaps(Edit& edit);
