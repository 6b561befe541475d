#pragma once

// How far the strip of textures below the 3D view is scrolled.

struct EditorProgram;

// The program's share, in pixels.
struct TextureStrip {
    float textureStripOffset = 0;   // never above 0
    float textureStripVelocity = 0; // in a sixtieth of a second
};

// In each frame: takes the wheel and the left and right arrows while the pointer is on the strip.
void ScrollTextureStrip(EditorProgram& program);
