#pragma once

// World objects that the light of emitters, or the shadows of plants, are thrown onto. What falls
// on an object is kept in a buffer of its own, which is drawn over it.

#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "engine/mesh/object3d.h"

struct SceneRecord;
struct VertexBuffer;

// A copy with as few faces as its flat parts need. Maps may differ a little where vertices merge.
std::unique_ptr<Object3D> SimplifyMergedMesh(const Object3D& object);

struct Receiver {
    int object = -1;
    std::unique_ptr<Object3D> mesh; // null: nothing can fall on it
};

// The mesh for this copy of a world object: simplified, in the world's space.
std::unique_ptr<Object3D> MakeReceivingMesh(Object3D& copy);

// Calls throwOnto(mesh) for each receiver, which projects onto it (engine/render's
// light_projection.h). Returns their buffers; null: nothing fell on it.
std::vector<std::shared_ptr<VertexBuffer>> ProjectOntoReceivers(
    SceneRecord& scene, std::span<const Receiver> receivers, int bufferFlags,
    const std::function<void(const Object3D&)>& throwOnto);

// The usual tolerances of geometry, until the end of the block.
class PlainTolerances {
private:
    ScopedValue<float> tiny = {TINY_EPSILON, 1e-5f};
    ScopedValue<float> small = {SMALL_EPSILON, 0.001f};
    ScopedValue<float> coarse = {COARSE_EPSILON, 0.01f};
};
