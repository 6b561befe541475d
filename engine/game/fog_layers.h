#pragma once

// Fog: pictures that fill the view at several distances, each of which hides a little of what lies
// behind it. They scroll as the camera turns.

#include "engine/math/vectors.h"

struct GpuViewport;
struct RenderDevice;

// Scripts hold the numbers.
enum FogMode : int { fogOff = 0, fogWritesDepth = 1, fogKeepsDepth = 2 };

constexpr int maximumFogLayers = 1024; // that are drawn

// A run share.
struct FogSettings {
    int fogMode = fogOff;
    int fogTexture = 0;
    float fogNearDistance = 0, fogFarDistance = 50;
    int fogLayerCount = 20;
    int fogRed = 100, fogGreen = 100, fogBlue = 100; // percent
    float fogAlpha = 1;
};

// Of the way between two points, seen from above: 0 along +x, pi / 2 along +z.
float HeadingAngle(const Vec3& from, const Vec3& to);

// The current texture as a wall around the viewer, which scrolls as the camera turns and is hidden
// by what is nearer. With the caller's blending and depth states.
void DrawPanorama(RenderDevice& device, const GpuViewport& area, float heading, float distance,
                  const Vec4& color);
// The same with the fog's texture, over the device's viewport.
void DrawFogLayer(RenderDevice& device, const FogSettings& fog, float heading, float distance);

// These set their states, and leave the device as it was. One layer behind the others, before the
// scene is drawn; and all others from far to near, after it.
void DrawBackgroundFog(RenderDevice& device, const FogSettings& fog, float heading);
void DrawFogLayers(RenderDevice& device, const FogSettings& fog, float heading);
