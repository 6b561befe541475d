#pragma once

// Draws triangles into cells without the graphics card, each with a number or a colour and a depth:
// views of objects that become textures, height maps, and what covers what.
//
//     SoftwareRaster raster = MakeRaster(256, 256);
//     raster.texture = &picture;
//     RasterizeTriangle(raster, {corners, map}, RasterPaint::Blend);
//     const ImageBuffer view = RasterPicture(raster);
//
// A raster belongs to one thread at a time.

#include <array>
#include <cstdint>
#include <vector>

#include "engine/image/image_buffer.h"
#include "engine/math/vectors.h"

struct RasterCell {
    int32_t id = 0; // a number, or a colour as 0xAARRGGBB; 0: nothing is there
    float depth = 0;
};

enum class DepthTest { Nearer, Farther, Always };

struct SoftwareRaster {
    int width = 0, height = 0;
    std::vector<RasterCell> cells; // row by row from the top
    DepthTest depthTest = DepthTest::Nearer;
    float nearPlane = 0.01f, farPlane = 100; // of views in perspective
    bool isPerspective = false;
    const ImageBuffer* texture = nullptr; // of the triangles that follow; RGBA, or grey as coverage
    // Of the same size: what is nearest to its depths shows, before or behind. Null: the test above
    // counts.
    const SoftwareRaster* surface = nullptr;
};

// All cells have the id 0 and the depth of the far plane.
SoftwareRaster MakeRaster(int width, int height);
void ClearRaster(SoftwareRaster& raster, int id, float depth);

// ---- Drawing. Only depths above 0 are drawn.

struct RasterTriangle {
    std::array<Vec3, 3> corners; // x and y in cells, whose middles count; z is the depth
    std::array<Vec2, 3> map;     // of the texture, which repeats
    int id = -1;
};

// What a cell takes. Without a texture it is always the triangle's id.
enum class RasterPaint {
    Id,
    Blend,    // the texel over the cell's colour, by its alpha; the cell is opaque then
    Average,  // the texel; where something was painted already, the mean of both
    CutOut,   // the texel, unless it is nearly transparent: what lies behind shows there
    AlphaMask // the texture's coverage makes the cell lighter
};
// Corners that run against the clock, as seen, draw nothing.
void RasterizeTriangle(SoftwareRaster& raster, const RasterTriangle& triangle, RasterPaint paint);

// ---- Reading; 0 outside the raster

int RasterCellId(const SoftwareRaster& raster, int column, int row);
float RasterCellDepth(const SoftwareRaster& raster, int column, int row);

// The ids as colours.
ImageBuffer RasterPicture(const SoftwareRaster& raster);
