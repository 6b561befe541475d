#pragma once

// How selected objects stand out: a glow around them, which is drawn before them, and a highlight,
// which is drawn over them.

#include <span>

#include "engine/scene/object_ref.h"

struct EditorProgram;
struct VertexBuffer;

// Steps of the depth bias. A copy is selected in the place of its original, whose glow and
// highlight must not show through: its surface lies over both.
constexpr int highlightBias = 1; // over the object's own surface
constexpr int currentSurfaceBias = 2;

// Draws a view buffer under the device's world matrix, without its transparent pixels. Without an
// effect it has its own look.
void DrawViewBuffer(EditorProgram& program, VertexBuffer* buffer, VertexBuffer* effect = nullptr);

// One glow around all of them. That of the current object alone is wider.
void DrawSelectionGlow(EditorProgram& program, std::span<const ObjectRef> objects);
void DrawSelectionHighlight(EditorProgram& program, ObjectRef object);
