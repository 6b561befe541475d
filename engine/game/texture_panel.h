#pragma once

// What scripts can ask about the editor's textures.

#include <functional>

// A session share. Players leave it as it is.
struct TexturePanel {
    std::function<int()> selectedTexture; // its slot; -1: none is selected
    unsigned textureLoadMode = 0;         // that the project was opened with; see picture_limits.h
};
