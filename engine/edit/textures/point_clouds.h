#pragma once

// Meshes that are drawn as their coloured vertices.

#include "engine/edit/core/edit.h"

struct Object3D;
struct SceneTextures;

// Each vertex gets the colour that the texture of its faces has there.
void BakeVertexTextureColours(const SceneTextures& textures, Object3D& mesh);

// The current world object, outside a multiple selection, keeps its vertices in these colours and
// loses its faces.
Outcome ConvertToPointCloud(Edit& edit);
