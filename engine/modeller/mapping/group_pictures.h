#pragma once

// The part of a texture that a group of faces shows, and where its pixels lie on the faces. A group
// is the faces with one tag.

#include <functional>
#include <optional>

#include "engine/image/image_buffer.h"
#include "engine/math/vectors.h"

struct Object3D;

struct GroupPicture {
    ImageBuffer picture;   // cut out of the texture of the group's last face
    Vec2 mapFrom, mapSize; // its place on the texture
};
// `textureOf` gives the picture of a texture number; empty: there is none. Nothing: the group has
// no faces, or shows no picture.
std::optional<GroupPicture> ExtractFaceGroupTexture(
    const Object3D& object, int tag, const std::function<const ImageBuffer&(int)>& textureOf);

// Points all over the group's faces where the mask, a byte for each pixel of its picture, isn't 0.
std::vector<Vec3> SampleMaskedGroupPoints(const Object3D& object, int tag,
                                          const GroupPicture& group, std::span<const uint8_t> mask);
