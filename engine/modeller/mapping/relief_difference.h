#pragma once

#include "engine/image/image_buffer.h"
#include "platform/jobs/jobs.h"

struct Object3D;

// How far a detailed object rises above a simple one, as a bump map of the simple one: a grey
// picture with 1,024 x 1,024 pixels, laid out by its map coordinates, which repeat. The highest
// place is white. `outward` is -1 if the simple one's normals point inward. Where faces share a
// part of the map, the first one counts.
ImageBuffer RenderReliefDifference(const Object3D& detailed, const Object3D& simple, float outward,
                                   const JobControl* control = nullptr);
