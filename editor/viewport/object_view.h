#pragma once

// Shows one object from all sides: lit, textured, in the middle of the view.

#include <memory>
#include <string>

#include "engine/image/image_buffer.h"
#include "engine/mesh/object3d.h"
#include "engine/render/render_device.h"

// Where the eye stands around the object.
struct ObjectView {
    float yawDegrees = 30;
    float pitchDegrees = 25; // above the object; up to 90
    float distance = 2.6f;   // in radii of the object
    bool turning = true;     // by itself, slowly
    bool wireframe = false;
};

// Turns the view as the pointer drags it, by pixels of a viewport with this height.
void DragObjectView(ObjectView& view, float dx, float dy, int viewportHeight);
// Moves the eye nearer by notches of the wheel.
void ZoomObjectView(ObjectView& view, float notches);
// Lets time pass for a view that turns by itself.
void AdvanceObjectView(ObjectView& view, double seconds);

// The object over a ground that its shadow falls on.
struct ObjectDrawing {
    std::shared_ptr<VertexBuffer> object, ground, shadow;
    Vec3 centre;
    float radius = 1;
};

// Takes two textures of the device's table that no project uses; the picture has four bytes a
// pixel. Null: error says why.
std::unique_ptr<ObjectDrawing> PrepareObjectDrawing(RenderDevice& device, const Object3D& object,
                                                    const ImageBuffer& texture, std::string& error);

// Draws background and object over the whole target, within a frame.
void DrawObjectView(RenderDevice& device, const ObjectDrawing& drawing, const ObjectView& view);

// What the editor shows before a project is opened: a ring with a chequered picture.
Object3D MakeSampleObject();
ImageBuffer MakeSampleTexture();
