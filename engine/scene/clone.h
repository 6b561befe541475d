#pragma once

// Clones: copies of world objects and added objects that a scene draws at other places and in other
// poses. They have no geometry of their own.

#include <array>
#include <cstdint>
#include <memory>
#include <vector>

#include "engine/math/vectors.h"
#include "engine/mesh/prop.h"

struct SceneRecord;
struct ScriptFunction; // engine/script; owned by the program that it belongs to

constexpr int maximumClones = 16384;
constexpr int noScriptShader = -1;
constexpr int polledScriptShader = -666; // shaderFunction runs, then the clone is drawn normally

// Scripts hold the numbers.
enum class CloneKind : uint8_t {
    SkinnedWorldObject = 0,
    KeyedWorldObject = 1,
    AddedObject = 2,
    KeyedAddedObject = 3
};

inline bool ShowsAddedObject(CloneKind kind) {
    return kind == CloneKind::AddedObject || kind == CloneKind::KeyedAddedObject;
}

enum class ClonePose : uint8_t {
    Keys = 0,          // the keys below
    Palette = 1,       // the bone matrices, in the world
    PlacedPalette = 2, // the bone matrices, moved by the clone's matrix
};

// A fresh record is a free clone.
struct Clone {
    int source = -1; // world or added object, by kind; -1: the clone is free
    CloneKind kind = CloneKind::SkinnedWorldObject;

    Vec3 position;
    Vec3 rotation; // Euler degrees
    Vec3 scale = {1, 1, 1};
    Mat4 matrix; // by the passes, from the three above or from the body
    bool onGround = false;
    float height = 1.5f;
    std::shared_ptr<Prop> prop; // the physics body that moves it, or null; saved copies share it

    // Pose: t blends keyA and keyB. With two animations t1 blends these, t2 the second pair, and t
    // the results.
    int keyA = 0, keyB = 0;
    float t = 0;
    bool twoAnimations = false;
    float t1 = 0;
    int sndKeyA = 0, sndKeyB = 0;
    float t2 = 0;
    ClonePose paletteMode = ClonePose::Keys;
    std::vector<Mat4> palette; // one for each bone of the source that it was made for
    int deformable = -1;       // -1: none
    int deformablePivot = -1;

    // The room: computed when insiderDirty is set, foundFor no longer holds, or the clone left
    // insiderTestPosition. Nothing resets it between frames, so a resting clone keeps its room's
    // light.
    int insider = -1;     // world object that contains the clone; -1: none
    bool inShade = false; // of the world, from the sun; found with the room
    int shadeMethod = -1; // shading method that inShade was found for
    bool insiderDirty = true;
    struct FoundFor {
        const SceneRecord* world = nullptr; // that it was drawn in; only compared
        uint32_t roomsVersions = 0;         // of that scene and its own, added up
        int source = -1;

        bool operator==(const FoundFor&) const = default;
    } foundFor;
    Vec3 insiderTestPosition;
    std::array<int, 3> lights = {-1, -1, -1}; // it is drawn with, in the current frame

    // Drawing.
    bool castShadow = true;
    bool onlyShadow = false; // drawn only into shadows
    bool visible = false;    // in the current frame
    bool shadowVisible = false;
    int forceDraw = 0;                 // draw mode that a script chose
    bool drawEnviroOn = true;          // the scene's drawEachEnviro while the clone is drawn
    Vec4 vsParams, psParams;           // "VSParams" and "PSParams" while it is drawn
    int shader = noScriptShader;       // script shader slot, or polledScriptShader
    int shadowShader = noScriptShader; // script shader slot
    bool optimizedOcclusion = false;   // a box is tested for visibility, not a sphere
    float visibilityRadius = -1;       // or size of the box; not positive: the source's radius
    Vec3 boxOffset;                    // of the box's centre from the position
    const ScriptFunction* shaderFunction = nullptr;
    const ScriptFunction* shadowShaderFunction = nullptr;
    const ScriptFunction* preShader = nullptr; // before each draw
    const ScriptFunction* preShaderShadows = nullptr;
    const ScriptFunction* generateFunction = nullptr; // for the geometry generators
    const ScriptFunction* method = nullptr;

    // For scripts to use as they like.
    std::array<int, 4> values = {};
    std::array<float, 4> floatValues = {};
    int param = 0;
};
