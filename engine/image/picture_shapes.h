#pragma once

// Pictures turned, tiled, and made smaller or larger. All take RGBA pixels and grey ones, and work
// on all cores. An empty picture stays so.

#include "engine/image/image_buffer.h"
#include "platform/jobs/jobs.h"

// A side is never made longer by these.
constexpr int maximumTextureSide = 8192;

void FlipPicture(ImageBuffer& picture, bool isVertical);
void RotatePicture(ImageBuffer& picture); // by a quarter, clockwise
// Pictures tell how the camera was held by a number from 1, which is upright, to 8.
void TurnUpright(ImageBuffer& picture, uint32_t orientation);

// The parts of a view's sides, from 0 to 1, that a picture of this size shows of its middle: as
// much as fits without stretching it.
struct ShownPart {
    float width = 1, height = 1;
};
ShownPart PartInPicture(float viewWidth, float viewHeight, int width, int height);

// Each side becomes at most this long; the shape may change. False: there isn't enough memory, and
// the picture may be larger.
[[nodiscard]] bool ShrinkPicture(ImageBuffer& picture, int width, int height);

// Four copies in a square; mirrored: they meet without seams. False: it would be too large.
[[nodiscard]] bool TilePicture(ImageBuffer& picture, bool isMirrored);

// Blends a band at the left and the top with the opposite edge, so that the picture repeats without
// a seam.
void MakePictureSeamless(ImageBuffer& picture);

// The average of five texels, with R in the lowest byte: it stands for pictures whose pixels were
// let go. Of RGBA pixels.
uint32_t SampledColour(const ImageBuffer& picture);

// ---- Twice as wide and as high. Without a result: cancelled, or it would be too large.

// Keeps edges sharp: the published filters EASU and RCAS of FidelityFX Super Resolution 1.0. The
// picture repeats.
ImageBuffer UpscalePicture2x(const ImageBuffer& picture, JobControl* control = nullptr);
// Invents fine strokes where the picture has none.
ImageBuffer UpscaleWithDetail2x(const ImageBuffer& picture, JobControl* control = nullptr);
