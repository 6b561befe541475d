#pragma once

// The texture slots of the island.

enum IslandTexture : int {
    landPicture,
    waterPicture,
    barkPicture,
    needlePicture,
    leafPicture,
    rockPicture,
    plankPicture,
    plasterPicture,
    redPicture,
    roofPicture,
    coatPicture,
    skinPicture,
    bootPicture,
    glowPicture, // lit windows and lanterns
    metalPicture,
    grassPicture,
    petalPicture,
    islandTextureCount
};
