#pragma once

// Vertex buffers filled from meshes, with a draw range for each group of faces that share their
// textures.

#include <memory>
#include <span>

#include "engine/mesh/packed_mesh.h"
#include "engine/render/lightmap_atlas.h"
#include "engine/render/vertex_buffer.h"

struct Object3D;
struct ObjectVertex;
struct RenderDevice;

// Null: the object has no faces, or there is no memory. The tiles are those that the faces' numbers
// mean; without any given, those of the device's atlas.
std::shared_ptr<VertexBuffer> CreateVertexBufferFromObject(RenderDevice& device,
                                                           const Object3D& object, int flags);

// Fills a buffer that has its device like the first one does. Any thread may do this, so that many
// buffers can be filled at a time. False: no memory. An object without faces leaves it as it was.
[[nodiscard]] bool FillVertexBufferFromObject(VertexBuffer& buffer, const Object3D& object,
                                              int flags);

// Give the buffer these flags and the whole object, or the faces of one tag; without such faces it
// stays as it was. False: no memory.
[[nodiscard]] bool FillVertexBuffer(VertexBuffer& buffer, const Object3D& object, int flags);
[[nodiscard]] bool FillVertexBufferFaceGroup(VertexBuffer& buffer, const Object3D& object, int tag,
                                             int flags);
[[nodiscard]] bool FillVertexBufferUnitCube(VertexBuffer& buffer);

// A small triangle for each vertex, for the effect of point clouds. Null: there are no vertices.
std::shared_ptr<VertexBuffer> CreatePointSpriteBuffer(RenderDevice& device, const Object3D& object);

// Like the other setters; the bones and weights of an object's vertex.
void VertexBufferSetBones(VertexBuffer& buffer, int vertex, const ObjectVertex& source);

// The vertices of all faces' corners. Damaged files name vertices that don't exist: their faces are
// left without area, at vertex 0.
PackedArray<FaceVertices> DrawnCorners(const Object3D& object);
