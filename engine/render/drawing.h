#pragma once

// The one operation that draws.

struct RenderDevice;

// Draws the current vertex buffer with the current effect buffer's effect, with its own, or, when
// it has none, with one of the device's that fits its format and the render states.
void DrawVertexBuffer(RenderDevice& device);
