#pragma once

// Cuts an object into charts, lays each one out by itself, and paints a texture that shows where
// they are: a guide to paint over.
//
// The operations that return a picture give all faces this texture. An empty one: the object has no
// faces, or there is no room for the picture. The map may be spoilt then, so work on a copy.

#include "engine/image/image_buffer.h"
#include "platform/basics/random.h"

struct Object3D;

struct UnwarpOptions {
    float threshold = -0.01f; // of TagNormalCharts
    bool continuous = false;  // charts go on where vertices were split
    bool isSeenBehind =
        false; // the faces are seen from the side that their normals point away from
};

// Each chart gets a checker of its own colour in an atlas. Its size follows the chart's size.
ImageBuffer MappingUnwarp(Object3D& object, const UnwarpOptions& options, int texture,
                          RandomGenerator& random);
// Each chart takes the whole map, upright; textures stay.
void MappingUnwarpPlain(Object3D& object, const UnwarpOptions& options);

// The map of each chart is that of a plane or a ball inside the object, which its vertices find
// against their normals. Charts show in plain colours.
struct DissociateOptions {
    bool onBall = false;
    bool isSeenBehind = false;
};
ImageBuffer MappingDissociate(Object3D& object, const DissociateOptions& options, int texture,
                              RandomGenerator& random);

// Faces that look along the same axis, x, y or z, make a chart as seen along it. Red, green and
// blue tell the axes, and white lines the faces.
ImageBuffer MappingButcher(Object3D& object, int texture);
// The same with a place for each of the six directions, where its charts lie as they stand.
ImageBuffer MappingButcherSixFaces(Object3D& object, int texture);

// Every connected part of the object shows a checker of its own colour, into which its map is
// scaled. The checkers have 32 x 32 pixels and lie side by side, without borders.
ImageBuffer TextureGroupCheckers(Object3D& object, int texture, RandomGenerator& random);
