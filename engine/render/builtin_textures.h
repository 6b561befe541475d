#pragma once

// Textures that belong to the program, not to a scene. Every table that the device draws from has
// them, at the same numbers.

#include "engine/image/image_buffer.h"
#include "engine/render/render_device.h"

// Between the bump maps of scenes (normalMapOffset) and what follows them (horizonMapOffset).
constexpr int firstProgramTexture = 896;
constexpr int endOfProgramTextures = 1120;
// From here to the glow copies (glowTextureOffset): the texts and the ground of the panels.
constexpr int firstPanelTexture = 2010;

// Scripts and stored projects name them by these numbers, too.
enum BuiltInTextureNumber : int {
    domeTexture = 998, // normal map of a dome
    noiseTexture = 999,
    panelTexture = 1009,
    cameraIconTexture = 1016,
    tagIconTexture,
    lightIconTexture,
    greyTexture = 1020, // half transparent
    purpleTexture,
    discTexture,  // fades towards its edge, as the glow of lamps
    whiteTexture, // for what has no texture
    emptyTexture,
    transparencyTexture, // the chequers behind transparent pictures
    brushTexture,
    softBrushTexture,
    pointTexture = 1029,      // of point clouds
    flatReliefTexture = 1031, // a normal map without slopes; its alpha is a middle height
    firstPlainTexture = 1090, // red, green, blue, magenta, pink, white
    environmentTexture = 1100,
    darkEnvironmentTexture
};

// Makes those that the current table lacks, apart from the environment.
void EnsureBuiltInTextures(RenderDevice& device);

// The second table gets the program's textures of the first one. What games have replaced stays in
// their own tables.
void ShareProgramTextures(const TextureManager& from, TextureManager& to);
// With what the game has replaced: for its other scenes.
void ShareShownTextures(const TextureManager& from, TextureManager& to);

// ---- What is around scenes: a picture of all directions, and the dark one that shines back from
// surfaces.

struct EnvironmentPictures {
    ImageBuffer picture, darkened;
};

// Hills under a blue sky with clouds. Takes a moment: for a job.
EnvironmentPictures MakeEnvironmentPictures();
ImageBuffer DarkenEnvironment(const ImageBuffer& picture);
void ShowEnvironment(RenderDevice& device, const EnvironmentPictures& pictures);
