#pragma once

// Scripts draw an object themselves in steps: they select it, give it a matrix and an effect, and
// draw. This is what they have set so far.

#include <map>
#include <memory>

#include "engine/game/script_callbacks.h"
#include "engine/math/vectors.h"

struct VertexBuffer;

// The drawObjectIndex that means a scene's voxelObject. Whoever draws it makes its voxelBuffer.
constexpr int drawnVoxelObject = 123456;

// Meshes that scripts make are drawn by these numbers. Whoever makes one puts its buffer here.
constexpr int drawnText = -777, drawnTextEdges = -778, drawnWholeTextEdges = -779;
constexpr int drawnMetaballs = -999, drawnVolume = -666;

// A run share.
struct DrawnMeshes {
    std::map<int, std::shared_ptr<VertexBuffer>> meshes;
};

enum class DrawObjectMode { Added, Diffuse, World, Tree, Edges, EdgesSimple, Clone, CloneEdges };

// A thread share.
struct DrawSequence {
    int drawObjectIndex = 0; // unchecked: the object may be gone by the time of the draw
    DrawObjectMode drawObjectMode = DrawObjectMode::Added;
    int drawSceneSelector = -1; // -1: the current scene; -666: the main one; else a secondary one
    int drawShaderSlot = -1;    // -1: none, and nothing is drawn
    ScriptCallback drawShaderFunction;

    Vec3 drawPosition, drawRotation; // Euler degrees
    Vec3 drawScale = {1, 1, 1};
    Mat4 drawMatrix; // the world matrix of the next draw
};

// The effect has to be chosen anew after each selection.
inline void SelectDrawObject(DrawSequence& draw, DrawObjectMode mode, int index, int scene = -1) {
    draw.drawObjectIndex = index;
    draw.drawObjectMode = mode;
    draw.drawSceneSelector = scene;
    draw.drawShaderSlot = -1;
}
