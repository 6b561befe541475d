#pragma once

// Between the scene and the pixels of the 3D view.

#include <span>
#include <vector>

#include "engine/math/vectors.h"
#include "engine/scene/drawing/screen_points.h"
#include "engine/scene/scene_picking.h"

struct EditorProgram;
struct RenderDevice;

// Gives the device the viewport, the projection and the view matrix of the 3D view.
void SetEditorView(EditorProgram& program);
// The device's own, which games have, too; but nearer before a small object, and farther away from
// large ones, so that faces close to each other don't flicker. Only for while the view is drawn or
// used: other pictures have the device's.
float NearPlaneOfView(EditorProgram& program);

// From the eye through the pointer, in the device's view.
PickRay CursorRay(EditorProgram& program);
PickRay RayThroughPixel(EditorProgram& program, Vec2 pixel);

// FindScreenPoint for many points of one object. It leaves out the unitSize.
class Projector {
public:
    explicit Projector(const RenderDevice& device, const Mat4& world = {});
    ScreenPoint operator()(const Vec3& point, float depthOffset = 0) const;
    // x and y on the screen times the distance, and the distance. The mean of these values is that
    // of the mean of the points.
    Vec3 Unscaled(const Vec3& point) const;

private:
    PointView toView;
    Mat4 toPixels;
};

// Where so many points of an object are seen that squares around them would cover each other: the
// numbers of those that are the nearest to the eye in their place.
std::vector<int> PointsToMark(std::span<const ScreenPoint> points, float squareSide);

// ---- Pictures at points of the scene, hidden by what stands before them

struct ViewIcon {
    int texture = 0;
    float side = 0; // pixels
    Vec3 colour = {1, 1, 1};
    float alpha = 1;
    bool standsOnPoint = false; // else the point is in its middle
    bool isUpsideDown = false;
    bool isAlwaysSeen = false;
};

// Nothing is drawn for a point behind the eye. Icons are collected: end a run of them with
// ResetViewStates.
void DrawViewIcon(RenderDevice& device, const ScreenPoint& point, const ViewIcon& icon);

// Draws what is queued, and sets the states that every step of the view starts from: solid, opaque,
// unlit, with depth, back faces culled, no effect, the world matrix an identity.
void ResetViewStates(RenderDevice& device);
