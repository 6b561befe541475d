#pragma once

// Pictures drawn over the whole view with sharper edges.

#include <memory>

#include "engine/render/vertex_buffer.h"

struct Session;

// A run share: whether scripts' pictures that fill the screen are sharpened by themselves.
struct SharpeningSettings {
    bool fsrEnabled = false;
    float fsrSharpness = 666;
};

// A session share. The effect is made when it is first drawn with.
struct SharpeningEffect {
    std::shared_ptr<VertexBuffer> fsrSharpenEffect;
};

// From the target's upper left corner on, in this colour. 0 is the sharpest. The 2D batch has its
// own effect again afterwards.
struct SharpenedPicture {
    int texture = 0; // of the device: also a render target's
    int width = 0, height = 0;
    float sharpness = 0;
    Vec4 color = {1, 1, 1, 1};
};
void DrawSharpened(Session& session, const SharpenedPicture& picture);

// Draws the picture of a render target if it is to be sharpened: onto the whole screen, from one of
// the targets 4 to 6. False: nothing was drawn.
bool DrawTargetWithSharpening(Session& session, int targetId, int x, int y, int width, int height);
