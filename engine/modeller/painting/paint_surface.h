#pragma once

// Which texels a brush reaches from a point of an object: those of the face that was hit and of the
// faces around it. So a stroke runs over many small faces and over the seams of the map, and never
// spills onto another part that only lies beside them on the texture. It goes on some texels beyond
// the edge of a part where these are free: the small copies of the texture that distant faces show
// mix them into the part. The brush is round on the object, also where the map is stretched. Where
// several faces show the same texels, it is round on the texture, and stops at seams: paint beyond
// them would also show up far from the brush.

#include <array>
#include <cstdint>
#include <map>
#include <optional>
#include <span>
#include <vector>

#include "engine/image/height_maps.h"
#include "engine/image/slot_picture.h"
#include "engine/image/triangle_texels.h"
#include "engine/math/vectors.h"

struct Object3D;

struct TextureUse {
    double mapArea = 0; // of its faces; 1: all of the texture
    double surfaceArea = 0;
};

struct ShownPart {
    int texture = 0;
    MapTriangle map;
};

// What objects show of textures, each part once.
struct ShownParts {
    std::vector<ShownPart> parts;
    std::vector<std::vector<int>> cells; // of a grid over the textures, row by row
    std::map<int, float> mapAreas;       // of the parts of a texture; 1: all of it
};

struct PaintSurface {
    uint64_t stamp = 0;                            // of the mesh; 0: of none
    std::vector<std::array<int, 3>> mapNeighbours; // across each edge, where the map goes on
    std::vector<std::array<int, 3>> neighbours;    // wherever faces touch; -1: none
    std::map<int, TextureUse> textureUses;
    ShownParts own, others;    // of the mesh, and of other objects
    bool onlySelected = false; // some faces are selected: others take no paint
};

bool IsSurfaceOf(const PaintSurface& surface, const Object3D& mesh);
PaintSurface MakePaintSurface(const Object3D& mesh);
// What these objects show of the textures of the surface.
ShownParts FindShownParts(const PaintSurface& surface, std::span<const Object3D* const> objects);
// False: objects show the texture over and over, as on the ground.
bool HasFreeTexels(const PaintSurface& surface, int texture);

// The faces of the same texture around this one, over any seams, that lie in its plane.
std::vector<int> FindCoplanarFaces(const PaintSurface& surface, const Object3D& mesh, int face);

// A square of texels, of which some take paint.
struct PaintMask {
    PictureRect area;            // within the picture
    std::vector<uint8_t> isOpen; // for each texel, row by row
    // Of open texels, 1 in the middle of the brush and 0 at its rim. Empty: as they lie on the
    // texture around the middle.
    std::vector<float> nearness;
};

struct PaintCentre {
    int face = 0;
    Vec2 map; // any numbers: the texture repeats
};

// Where the texel lies in the picture.
struct Texel {
    int x = 0, y = 0;
};
Texel TexelOfMap(Vec2 map, int width, int height);

// One for each part of the map that the brush reaches; that of the hit comes first. Its radius is
// in texels. onlyCoplanar: the faces in the plane of the first one.
std::vector<PaintMask> FindPaintMasks(const PaintSurface& surface, const Object3D& mesh,
                                      const PaintCentre& centre, const PictureShape& picture,
                                      int radius, bool onlyCoplanar);

// From the middle of a brush on this face to two points of its rim, for a radius of one texel.
// Nothing: the face has no place on the texture.
struct BrushWays {
    Vec3 right, down;
};
std::optional<BrushWays> FindBrushWays(const PaintSurface& surface, const Object3D& mesh, int face,
                                       const PictureShape& picture);

// All texels of these faces, and free ones around them.
PaintMask MaskOfFaces(const PaintSurface& surface, const Object3D& mesh,
                      const std::vector<int>& faces, const PictureShape& picture);
