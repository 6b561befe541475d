#pragma once

// Which effect draws a surface.

#include "engine/scene/drawing/scene_pass.h"

// What a surface needs of its effect.
enum class SurfaceKind : uint8_t {
    World, // rooms, masses and ground
    Added,
    AddedMorph, // with keys
    Reflecting, // with an environment map
    ReflectingMorph,
    Skinned,   // with bones
    KeyedRoom, // world objects with keys, by their status; also added ones
    KeyedSolid,
    BakedWorld, // drawn with its baked light: what the light's maps hide, in the light everywhere
    Water,
    BumpWater // chosen for Water by the scene's bumpWaterOn
};

constexpr bool IsReflecting(SurfaceKind kind) {
    return kind == SurfaceKind::Reflecting || kind == SurfaceKind::ReflectingMorph;
}

// One effect draws such a surface in the light that is everywhere and in the sun. The others need a
// draw for each.
constexpr bool HasSunInAmbient(SurfaceKind kind) {
    return kind < SurfaceKind::Skinned;
}

// By the pass's purpose and its light with its shadows: the object's own effect of that role, or
// the built-in one. Null: surfaces of this kind aren't drawn for this purpose. What the scene's set
// lacks for its method is built, or else the effect without shadows takes its place.
VertexBuffer* EffectOfSurface(ScenePass& pass, SurfaceKind kind, const ShaderContexts* contexts);
