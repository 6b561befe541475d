#pragma once

// The strip of textures below the 3D view. The pointer chooses the texture that the menu "Options"
// works on, a click the one that tools put onto faces, and a double click opens the dialog
// "Textures". Ctrl and a click select the nearest object that shows the texture.

struct EditorProgram;

// The program's share, in pixels.
struct TextureStrip {
    float textureStripOffset = 0;   // never above 0
    float textureStripVelocity = 0; // in a sixtieth of a second
    int pointerX = 0;               // in the last frame
    int draggedPixels = 0;          // since the right button went down
};

void ToggleTextureStrip(EditorProgram& program);

// In each frame: the wheel, the left and right arrows and a drag with the right button move the
// strip while the pointer is on it, and it glides on.
void ScrollTextureStrip(EditorProgram& program);
void DrawTextureStrip(EditorProgram& program);
