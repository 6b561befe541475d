#pragma once

// An object as a stamp: its picture from above and its heights are pressed onto another object.

#include "engine/edit/core/edit.h"
#include "engine/image/software_raster.h"

struct Object3D;
struct SceneRecord;

struct ImpostorStamp {
    uint64_t madeFrom = 0; // the object's mesh; 0: none
    float sizeX = 0, sizeZ = 0;
    float impostorHeight = 0;
    SoftwareRaster raster; // depths run from 1 at the top to 2 at the bottom
};

// Only faces with a texture of the scene leave a print.
ImpostorStamp RenderImpostorImage(const SceneRecord& scene, const Object3D& object, int width,
                                  int height);

// A rectangle in the plane y = 0, with the whole map.
void CreateImpostorQuad(Object3D& object, float sizeX, float sizeZ);

struct StampOptions {
    Mat4 placement; // the stamp stands before the surface, and its y axis points at it
    bool colours = true, relief = true;
};
// Onto the current object, where that is turned to the stamp. Its texture repeats where it did.
Outcome ApplyImpostorStamp(Edit& edit, const ImpostorStamp& stamp, const StampOptions& options);
