#pragma once

// Cuts the faces of an object along the shadows on it, so that each piece is either lit by a light
// or not. Its tag holds a bit for every light that reaches it.

#include <memory>

#include "engine/geometry/bsp_solid.h"
#include "platform/jobs/jobs.h"

struct Object3D;

// Return a copy whose faces have the light's bit where no volume of the solid shades them. The bit
// 1 is that of the first light: it replaces the tags, others are added to them. The places of the
// object and the light count from the solid's origin.
//
// Where a volume comes near the object, faces turned away from the light lose the bit. Objects with
// a status other than 0 have their normals turned inward. Vertex keys go when faces are cut. Null:
// cancelled.
std::unique_ptr<Object3D> ApplyPointLightShadows(const BspSolid& solid, const Object3D& object,
                                                 int bit, const Vec3& lightPosition,
                                                 JobControl* control = nullptr);
std::unique_ptr<Object3D> ApplyDirectionalLightShadows(const BspSolid& solid,
                                                       const Object3D& object, int bit,
                                                       const Vec3& lightDirection,
                                                       JobControl* control = nullptr);
