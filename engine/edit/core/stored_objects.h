#pragma once

// The objects that the banks and the replicates hold.

#include <vector>

#include "engine/scene/texture_use.h"

struct Object3D;
struct ObjectBanks;

std::vector<Object3D*> StoredObjects(const ObjectBanks& banks);

void MarkStoredTextures(const ObjectBanks& banks, TextureFlags& shown);
