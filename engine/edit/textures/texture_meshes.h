#pragma once

// Meshes that get the shapes of their textures and bump maps.

#include "engine/edit/core/edit.h"

struct Object3D;
struct SceneTextures;

// The edges of the current object follow the borders between the basic colours of its textures. It
// is divided so often before.
Outcome ShapeTextureFromBasicColours(Edit& edit, int divisions);
// The vertices keep their colours in their weights, and the class in their group.
std::unique_ptr<Object3D> ShapeByColourClasses(const SceneTextures& textures, const Object3D& mesh);

constexpr int mostBumpIterations = 5;
struct BumpTesselation {
    int iterations = 2;       // one less is how often the faces are divided; up to 5
    float scale = 100;        // percent
    bool keepsBorder = false; // open edges stay in place
};
// Divides the selected faces and raises them by the heights of their bump maps. In a multiple
// selection all faces of all objects.
Outcome TesselateBump(Edit& edit, const BumpTesselation& options);

// Each cell of 32 pixels of the texture, as a group of textures has them, becomes a whole picture:
// the map coordinates of the current object's faces grow out of their cell.
Outcome TileMapToTexelCells(Edit& edit);
