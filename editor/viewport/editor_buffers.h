#pragma once

// What the editor draws over scenes: the shapes of its marks.

#include <memory>
#include <string_view>

#include "engine/render/render_device.h"

// Null: not made yet.
struct EditorBuffers {
    std::shared_ptr<VertexBuffer> arrow; // of length 1.5, along an axis
    // White in the middle, or on the inner circle, and clear at the rim.
    std::shared_ptr<VertexBuffer> gizmoDiscBuffer; // radius 1
    std::shared_ptr<VertexBuffer> gizmoRingBuffer; // radius 1 to 2; see FillRingVertexBuffer
};

// Does nothing when they are there.
void CreateEditorBuffers(RenderDevice& device, EditorBuffers& buffers);

struct RingEdge {
    float radius = 1;
    Vec4 colour;
};
void FillRingVertexBuffer(VertexBuffer& ring, const RingEdge& inner, const RingEdge& outer);

// With room for so many, which the caller fills in. Null: there is no memory.
std::shared_ptr<VertexBuffer> MakeEditorBuffer(RenderDevice& device, int flags, int vertexCount,
                                               int triangleCount);

// ---- Effects of the editor, in the program's folder

// A buffer of this name, with a cube. Its effect is still to be set, on any thread.
std::shared_ptr<VertexBuffer> MakeEditorEffectBuffer(RenderDevice& device, std::string_view name);
// What is wrong with the effect is reported.
void SetEditorEffect(VertexBuffer& buffer);
// Both in one, for an effect that is made when it is first drawn with.
void EnsureEditorEffect(RenderDevice& device, std::shared_ptr<VertexBuffer>& buffer,
                        std::string_view name);
