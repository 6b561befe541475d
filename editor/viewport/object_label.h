#pragma once

// The lines that describe an object beside the pointer after a click.

#include <string>

#include "editor/viewport/picking.h"

struct RenderDevice;
struct SceneRecord;

// How many different texture slots its faces name.
int CountObjectTextures(const Object3D& object);
// A face names a texture that the device doesn't have.
bool HasTextureProblem(const RenderDevice& device, const Object3D& object);

// `hover` tells the textures under the pointer.
std::string ObjectLabelText(const SceneRecord& scene, const RenderDevice& device, ObjectRef object,
                            const Picked& hover);
