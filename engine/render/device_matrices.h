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
// So far from the world's centre that floats are too coarse for places.
bool HasMapCoordinates(const Vec3& place);
// At map coordinates a view holds its eye's place only to half a unit, so who makes one tells it:
// the picture would tremble while it turns. The offset is added exactly, as both eyes of a headset
// can stand between the same two floats.
void TellEyeOfView(RenderDevice& device, const Mat4& view, const Vec3& eye,
                   const Vec3& offset = {});
// How far it really is from this place.
Vec3 OffsetOfEye(const RenderDevice& device, const Mat4& view, const Vec3& eye);
void ComputeViewProjection(const RenderDevice& device, Mat4& out);
// View and projection as effects get them; computed once after each change.
const Mat4& EffectViewProjection(RenderDevice& device);

// At map coordinates floats can't tell where things stand: at 5 million, the next one is half a
// unit away. So far from the world's centre effects count all places from a point near the eye,
// which these functions take into account.
const Vec3& EffectCentre(RenderDevice& device); // {}: near the world's centre
Mat4 ToEffectPlaces(RenderDevice& device, const Mat4& toWorld);
Mat4 MirrorOfEffects(RenderDevice& device, const Mat4& worldToWorld);
// How another picture shows the scene, such as a shadow map.
struct OtherView {
    Mat4 matrix; // its EffectViewProjection
    Vec3 centre; // and its EffectCentre
};
Mat4 FromEffectPlaces(RenderDevice& device, const OtherView& view);
Mat4 PlaceInPicture(RenderDevice& device, const Mat4& toWorld); // with EffectViewProjection
// The same for callers who aren't effects: the matrix followed by the view.
Mat4 PlaceInView(const RenderDevice& device, const Mat4& toWorld);
Vec3 EyeOfView(const Mat4& view);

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
// The way there from the eye, which is exact also far from the world's centre.
Vec3 RayThroughViewport(const RenderDevice& device, float x, float y, int width, int height);

// The eye, and the four corners of what it sees at depth 1.
std::array<Vec3, 5> ViewFrustumCorners(const RenderDevice& device);
