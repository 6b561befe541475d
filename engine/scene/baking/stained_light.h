#pragma once

// Daylight that comes in through surfaces whose texture is marked Emit, in the texture's colours.

#include <optional>
#include <vector>

#include "engine/image/slot_pictures.h"
#include "engine/mesh/face_tree.h"

struct SceneRecord;

// The emitting faces of a world object, as its calculated positions stand.
struct StainedObject {
    Object3D faces;
    FaceTree tree;
    std::vector<CopyOnWrite<ImageBuffer>> pictures; // of each face
    Vec3 sun;                                       // far away, in line with the object
};

// Of all world objects. While there are any, daylight reaches other surfaces only through them.
std::vector<StainedObject> FindStainedObjects(const SceneRecord& scene);

// Nothing: the way to the sun doesn't lead through the object.
std::optional<Vec3> SampleEmitTextureDaylight(const SceneTextures& scene,
                                              const StainedObject& object, const Vec3& point);
