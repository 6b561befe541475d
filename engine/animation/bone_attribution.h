#pragma once

// Gives bones to the parts of a mesh that have none, from the surface around them: eyes, buttons
// and clothes move with the limb that they lie on.

#include <cstdint>
#include <span>

struct Object3D;

constexpr uint16_t unattributedBone = 6666; // of vertices

// boneOf: the bone of each vertex. Faces with an unattributed corner form regions, by the
// neighbours that the object's faces have. Each region gets the bone of the nearest face that has
// one, to about a thirtieth of the object's shortest side. Without such a face nothing changes.
void PropagateBoneAttribution(const Object3D& object, std::span<uint16_t> boneOf);
