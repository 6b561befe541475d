#pragma once

// Projects the textures of one object onto those of another, like a picture onto a screen.

#include <map>

#include "engine/edit/core/edit.h"
#include "engine/image/image_buffer.h"

struct Object3D;
struct SceneRecord;

// The second object is the picture, the current one takes it: each texel gets the colour that lies
// before it, along the normal of the face there. What lies behind the current object's own faces
// stays as it is, and so does alpha.
Outcome PasteTextureProjection(Edit& edit);

// The same with these pictures, by the textures of the source's faces. Their texels with an alpha
// up to this one paint nothing. Both objects with their calculated positions. False: nothing lies
// before the target.
bool ProjectPictures(SceneRecord& scene, const Object3D& target, const Object3D& source,
                     const std::map<int, ImageBuffer>& pictures, int clearAlpha);
