#pragma once

// Pictures of single objects on a transparent ground.

#include <string>
#include <vector>

#include "engine/image/image_buffer.h"
#include "engine/math/vectors.h"
#include "engine/scene/object_ref.h"

struct Session;

enum class ShotShade { ByObject, None, Shaded };

struct ObjectShot {
    std::vector<ObjectRef> objects; // of the current scene
    Vec3 eye, target;
    ShotShade shade = ShotShade::ByObject;
    bool fits = false; // the eye moves until all of them is in the picture
};

// As large as the target of captures. While W is held, texels of little alpha count as covered,
// too. False: there is no target, or no object.
[[nodiscard]] bool RenderObjectShot(Session& session, const ObjectShot& shot, ImageBuffer& picture);

// "shot(0_0_-255)", by the direction of the view.
std::string ShotName(const Vec3& eye, const Vec3& target);
