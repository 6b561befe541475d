#pragma once

// How fast the GPU is, as a number for games that choose their details by it.

struct RenderDevice;

// How often 16 quads that fill the first render target are drawn: with two effects in turn, then
// with the slower one alone.
struct GpuLoad {
    int rounds = 4;
    int mixedDraws = 1024, slowDraws = 480;
};

// 8,091 for a best round of one millisecond, half as much for two; 0 for more than 8 seconds, or
// without the target. Waits for the GPU. The screen is the target afterwards, without depth test
// and with blending.
int MeasureGpu(RenderDevice& device, const GpuLoad& load = {});
