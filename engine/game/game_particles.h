#pragma once

// The particles that a game's scripts draw: systems of petals, lightning and quickballs.

#include <array>
#include <memory>

#include "engine/game/script_callbacks.h"
#include "engine/runtime/particles/petals.h"
#include "engine/scene/drawing/petal_drawing.h"
#include "engine/scene/drawing/quickball_drawing.h"
#include "platform/jobs/jobs.h"

struct SceneRecord;
struct Session;
struct VertexBuffer;

constexpr int petalBankCount = 16;
constexpr int petalSlotCount = 128; // of each bank

struct ScriptPetals {
    PetalSystem system;
    PetalCards cards; // drawn in the place of the petals, if there is a buffer
    std::shared_ptr<VertexBuffer> effect;
    ScriptCallback animationFunction, shaderFunction;
    bool isStepping = false; // its animation function runs
    Job step;                // last, so that it ends before the rest goes
};

// A run share. Use a system only after its step: see WaitPetals.
struct PetalBanks {
    std::array<std::array<std::shared_ptr<ScriptPetals>, petalSlotCount>, petalBankCount>
        petalsBanks; // null: the slot is free
    int currentPetalsBank = 0;
    std::array<bool, petalSlotCount> petalsHidden = {}; // in the frames, of whichever bank
};

// Runs beside the script, unless the system has an animation function.
void StartPetalStep(Session& session, const std::shared_ptr<ScriptPetals>& petals, float time);
void WaitPetals(ScriptPetals& petals);

// A session share: what draws particles, made when it is first needed.
struct ParticleBuffers {
    std::shared_ptr<VertexBuffer> cardEffect, thunder;
    QuickballEffects quickballs;
};

// Into the current target.
void DrawPetals(Session& session, const SceneRecord& scene,
                const std::shared_ptr<ScriptPetals>& petals);

// What a game's frame shows: the petals of the current bank, and its lightning. In mirrors only the
// petals that don't shine.
void DrawGameParticles(Session& session, const SceneRecord& scene, bool isMirrored = false);
