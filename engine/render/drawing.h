#pragma once

// The one operation that draws.

struct DrawStates;
struct RenderDevice;
struct VertexBuffer;

// Entry of the render states' cache. 1: glass is clear. It writes no depth, so that one sees what
// is drawn behind it later, and is left out with the blend groups that have none.
constexpr int cachedClearGlass = 107;

// Draws the current vertex buffer with the current effect buffer's effect, with its own, or, when
// it has none, with one of the device's that fits its format and the render states.
void DrawVertexBuffer(RenderDevice& device);
// The same with this buffer, effect and states for once: the device's current ones stay.
void DrawVertexBuffer(RenderDevice& device, VertexBuffer* buffer, VertexBuffer* effect,
                      const DrawStates& states);

// All of it is glass, which throws no shadows.
bool IsBufferOfGlass(const RenderDevice& device, const VertexBuffer& buffer);
