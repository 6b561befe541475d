#pragma once

// Which texels of a texture the map of faces covers, and what stands around them. Maps repeat.

#include <array>
#include <cstdint>
#include <functional>
#include <span>
#include <vector>

#include "engine/image/triangle_texels.h"

struct Object3D;
struct ObjectFace;

// The map coordinates of a face's vertices.
MapTriangle VertexMaps(const Object3D& object, const ObjectFace& face);
// 1: as much as the whole texture. Mirrored maps have another sign than others.
float MapAreaOf(const MapTriangle& map);

// Calls visit(x, y, weights) for every texel whose middle lies on the triangle, with the part that
// each corner has in it. Triangles that repeat more than 16 times are left out.
using VisitTexel = std::function<void(int x, int y, const std::array<float, 3>& weights)>;
void ForEachTexel(const MapTriangle& map, int width, int height, const VisitTexel& visit);

struct TexelMask {
    int width = 0, height = 0;
    std::vector<uint8_t> texels; // row by row; 255: covered
};
TexelMask MakeTexelMask(int width, int height);

// Covers every texel that the triangle touches, so that also the narrowest leaves a trace.
void FillUvTriangleMask(TexelMask& mask, const MapTriangle& map);
// The mask is only that part of a texture of this width and height which begins at left and top.
void FillUvTriangleMask(TexelMask& part, const MapTriangle& map, int width, int height, int left,
                        int top);

// The texels of this texture that the selected faces show (mark 1).
TexelMask BuildSelectedFacesMask(const Object3D& object, int texture, int width, int height);

// Spreads the colours of the covered texels over the others, up to this many texels far; -1:
// everywhere. So what is drawn smaller, or filtered, doesn't show the gaps between the charts. The
// mask then has what was filled, too.
void FillChartGaps(ImageBuffer& picture, TexelMask& mask, int distance);
