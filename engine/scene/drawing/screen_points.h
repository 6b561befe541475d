#pragma once

// Where points of the world are on the screen, for flat pictures and lines that lie in the scene.

#include "engine/math/vectors.h"
#include "platform/gpu/gpu.h"

struct RenderDevice;

struct ScreenPoint {
    float x = 0, y = 0;  // pixels
    float depth = 0;     // as the depth test compares it
    float distance = 0;  // along the view; not positive: it is behind the eye, and not seen
    float unitSize = 0;  // pixels that a length of 1 takes there
    float unitWidth = 0; // the same across, for a target that is stretched when it is shown
};

// Takes points from the space of a world matrix to the view. They may have map coordinates, where
// floats would lose what one matrix adds and takes away.
struct PointView {
    Mat4 toView;
    Vec3 from; // points are counted from here

    Vec3 operator()(const Vec3& point) const { return Transformed(point - from, toView); }
};
PointView PointsInView(const RenderDevice& device, const Mat4& world);

// For many points with one world matrix.
struct ScreenPlaces {
    PointView toView;
    Mat4 toPixels;
    float projectionDistance = 0;
    float viewScale = 1;     // see ScaleOfView
    float widthOfSquare = 1; // for a height of 1
};
ScreenPlaces ScreenPlacesOf(const RenderDevice& device, const Mat4& world);
ScreenPoint FindScreenPoint(const ScreenPlaces& places, const Vec3& point, float depthOffset = 0);

// The world matrix places the point. The offset moves its depth towards the eye, nothing else.
ScreenPoint FindScreenPoint(const RenderDevice& device, const Vec3& point, const Mat4& world,
                            float depthOffset = 0);

// A picture in front of the whole view that is hidden by what is nearer than the distance, also
// where a mirror cuts the view.
struct ScreenWall {
    float distance = 0;
    GpuViewport area;
    Vec2 mapStart, mapEnd;
    Vec4 color;
};
void DrawScreenWall(RenderDevice& device, const ScreenWall& wall);

// Whether some of it may lie between the four sides of the view, before the eye.
bool IsSphereInDeviceView(const RenderDevice& device, const Vec3& centre, float radius);
