#pragma once

// Light through coloured surfaces and shadows of billboards, thrown from a light onto the faces of
// an object: the caster's triangles are cut to each face, laid into its plane and written into the
// device's projection buffer, which is drawn at once or kept by its owner (cachedProjections).

#include <memory>

#include "engine/math/vectors.h"
#include "engine/render/vertex_buffer.h"

struct Object3D; // engine/mesh
struct RenderDevice;

// The device's share.
struct LightProjection {
    std::shared_ptr<VertexBuffer> projectionBuffer; // written to; the device's own, or a caller's
};

enum ProjectionFlags : int {
    projectAfresh = 1,      // the buffer is emptied first
    projectWithFaceMap = 2, // vertices get the receiving face's map, and the caster's as second
    projectStanding = 4 // the billboard stands on its centre, unless the light is above or below
};

// Called when the device is created.
void CreateLightProjection(RenderDevice& device);

// The light is one of the device's. Objects are where their calculated positions and normals say,
// and the emitter's middle is its own position. The device's current texture is the caster's. The
// buffer grows as needed, and gets a draw range for each texture of the receiver that was reached.
void ProjectEmitterOntoReceiver(RenderDevice& device, int light, const Object3D& emitter,
                                const Object3D& receiver, int flags);
// The billboard turns towards the light. It is cut into steps x steps parts, since the picture is
// drawn straight within each.
void ProjectBillboardOntoReceiver(RenderDevice& device, int light, const Vec3& centre,
                                  float halfHeight, float halfWidth, const Object3D& receiver,
                                  int steps, int flags);
