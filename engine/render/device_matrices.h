#pragma once

// Where things are drawn: the world, view and projection matrices and the viewport.
//
// Projections look along +z; depth runs from 0 at the near plane to 1 at the far plane.

#include <array>

#include "engine/math/vectors.h"
#include "platform/gpu/gpu.h"

struct RenderDevice;

struct ScreenRect {
    int left = 0;
    int top = 0;
    int right = 0;
    int bottom = 0;

    bool operator==(const ScreenRect&) const = default;
};

void SetViewMatrix(RenderDevice& device, const Mat4& view);
void SetWorldMatrix(RenderDevice& device, const Mat4& world);
void ResetWorldMatrix(RenderDevice& device);
void SetReflectionMatrix(RenderDevice& device,
                         const Mat4& reflection); // with the next world matrix
void ComputeViewProjection(const RenderDevice& device, Mat4& out);
// View and projection as effects get them; computed once after each change.
const Mat4& EffectViewProjection(RenderDevice& device);

// Projections. All but the orthographic one let effects see identity world and view matrices until
// these are set again.
void BuildPerspective(Mat4& out, float fovRadians, float aspect, float nearPlane, float farPlane);
void SetPerspectiveFov(RenderDevice& device, float fovDegrees, float aspect);
void SetProjectionFov(RenderDevice& device, float fovDegrees);
void SetProjectionForSize(RenderDevice& device, int width, int height); // by projectionDistance
void UpdateProjection(RenderDevice& device);                            // for the screen's size
void SetOrthoProjection(RenderDevice& device, float width, float height);

// In pixels. The screen's viewport gets the device's margin at both sides.
void SetViewport(RenderDevice& device, int left, int top, int right, int bottom);
void ResetViewport(RenderDevice& device);
void BuildViewportMatrix(Mat4& out, const GpuViewport& viewport);
void Build2DProjection(Mat4& out, float width, float height);

// The point at depth 1 that is seen at this pixel.
Vec3 UnprojectScreenPoint(const RenderDevice& device, float x, float y);
Vec3 UnprojectViewportPoint(const RenderDevice& device, float x, float y, int width, int height);

// The eye, and the four corners of what it sees at depth 1.
std::array<Vec3, 5> ViewFrustumCorners(const RenderDevice& device);
