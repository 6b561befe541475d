#pragma once

// Light through coloured surfaces and shadows of billboards, thrown from a light onto the faces of
// an object: the caster's triangles are cut to each face, laid into its plane and written into the
// device's projection buffer, which is drawn at once or kept by its owner.

#include <memory>

#include "engine/math/vectors.h"
#include "engine/render/vertex_buffer.h"

struct Object3D; // engine/mesh
struct RenderDevice;

// The device's share.
struct LightProjection {
    std::shared_ptr<VertexBuffer> defaultProjectionBuffer;
    std::shared_ptr<VertexBuffer> projectionBuffer; // written to; the default one, or a caller's
};

enum ProjectionFlags : int {
    projectAfresh = 1,      // the buffer is emptied first
    projectWithFaceMap = 2, // vertices get the receiving face's map, and the caster's as second
    projectInVolume = 4     // only faces that the billboard's light volume reaches
};

// Called when the device is created.
void CreateLightProjection(RenderDevice& device);

void ProjectEmitterOntoReceiver(RenderDevice& device, int light, const Object3D& emitter,
                                Object3D& receiver, int flags);
void ProjectBillboardOntoReceiver(RenderDevice& device, int light, const Vec3& centre,
                                  float halfHeight, float halfWidth, Object3D& receiver, int steps,
                                  int flags);
