#pragma once

// The sky of games: the picture of the environment on a large sphere, around the origin
// as long as the viewer is near it.

#include <memory>

#include "engine/render/vertex_buffer.h"

struct RenderDevice;

// A session share. The buffer is made when it is first drawn.
struct SkyDome {
    std::shared_ptr<VertexBuffer> environmentBuffer;
};

// A run share.
struct DayNight {
    float night = 0; // 1: the sky is dark and grey, and has stars
    float red = 0;   // of the horizon
};

// Behind all that follows, with the device's view. The device is as before.
void DrawSkyDome(RenderDevice& device, SkyDome& dome, const DayNight& time, int texture);
