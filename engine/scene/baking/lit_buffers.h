#pragma once

// The vertex buffers of world objects with baked light, made from their precalculated copies. The
// device's thread calls this; a scene without device gets none.

#include <cstdint>
#include <memory>
#include <span>

struct Object3D;
struct SceneRecord;
struct VertexBuffer;

// Of these world objects, on all processors. Also for copies that were loaded with a project.
void BuildSmoothedDrawBuffers(SceneRecord& scene, std::span<const int> objects);
// They are current while this is the buffersMadeFrom of an object with a precalculated copy.
uint64_t OriginOfLitBuffers(const SceneRecord& scene, int object);

// The part of the object before its first reflection plane; the buffer of the whole object if there
// is no plane, or nothing before it.
std::shared_ptr<VertexBuffer> BuildClippedDrawBuffer(const SceneRecord& scene,
                                                     const Object3D& object,
                                                     const std::shared_ptr<VertexBuffer>& whole);
