#pragma once

// The one operation that draws.

struct DrawStates;
struct RenderDevice;
struct VertexBuffer;

// Entry of the render states' cache: what draws do with glass. Clear glass writes no depth, so that
// one sees what is drawn behind it later, and is left out with the blend groups that have none.
constexpr int cachedClearGlass = 107;
enum ClearGlass : int {
    glassHides = 0,
    glassIsClear = 1,
    // Windows whose texture has a frame, too, are drawn in two steps after all else.
    glassWithoutWindows = 2,
    windowFrames = 3, // nothing else. They write depth: the alpha test has to leave out the panes
    windowPanes = 4   // nothing else, and only where there is no frame
};

// Draws the current vertex buffer with the current effect buffer's effect, with its own, or, when
// it has none, with one of the device's that fits its format and the render states.
void DrawVertexBuffer(RenderDevice& device);
// The same with this buffer, effect and states for once: the device's current ones stay.
void DrawVertexBuffer(RenderDevice& device, VertexBuffer* buffer, VertexBuffer* effect,
                      const DrawStates& states);

// All of it is glass, which throws no shadows.
bool IsBufferOfGlass(const RenderDevice& device, const VertexBuffer& buffer);
// Some of it has a texture of panes and their frame.
bool HasWindows(const RenderDevice& device, const VertexBuffer& buffer);
// Some of it dims what lies behind it, but doesn't hide it.
bool IsSeenThrough(const RenderDevice& device, const VertexBuffer& buffer);
