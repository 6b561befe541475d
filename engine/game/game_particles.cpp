#include "engine/game/game_particles.h"

#include "engine/game/run_settings.h"
#include "engine/game/run_shares.h"
#include "engine/scene/drawing/scene_pass.h"
#include "engine/session/game_host.h"
#include "engine/session/game_run.h"
#include "engine/session/lightning.h"

namespace {

// Clouds shine: light is added, and they hide what is drawn later behind them.
void SetPetalStates(RenderDevice& device, bool isCloud) {
    SetRenderState(device, renderAlphaTest, alphaTestOff);
    SetRenderState(device, renderCull, cullBack);
    SetRenderState(device, renderDepth, depthOn);
    if (!isCloud) {
        SetRenderState(device, renderDepth, depthNoWrite);
    }
    SetRenderState(device, renderBlend, isCloud ? blendAlphaAdd : blendAlpha);
}

// Calls the script's function for each petal.
PetalAnimation AnimationBy(Session& session, const ScriptCallback& function) {
    return
        [&session, function](Vec3& position, Vec3& velocity, Vec3& colour, const Vec3& startColour,
                             const Vec3& endColour, float phase, float distance) {
            Vec3 start = startColour, end = endColour;
            return RunCallback(session, function,
                               {{&position.x, 3},
                                {&velocity.x, 3},
                                {&colour.x, 3},
                                {&start.x, 3},
                                {&end.x, 3},
                                phase,
                                distance});
        };
}

} // namespace

void WaitPetals(ScriptPetals& petals) {
    if (petals.step.Started()) {
        petals.step.Join();
        petals.step = {};
    }
}

void StartPetalStep(Session& session, const std::shared_ptr<ScriptPetals>& petals, float time) {
    PetalStep step = {.time = time,
                      .eye = session.scenes->mainScene->camera,
                      .farDistance = RunShare<ParticleScales>(session).particleStepFar};
    WaitPetals(*petals);
    if (petals->isStepping) {
        return; // the animation function asks for another step
    }
    if (petals->animationFunction) {
        const std::shared_ptr<ScriptPetals> kept = petals; // the function may end the system
        const ScopedValue stepping(kept->isStepping, true);
        step.animation = AnimationBy(session, kept->animationFunction);
        UpdatePetals(kept->system, step);
        return;
    }
    petals->step =
        StartJob([&system = petals->system, step](JobControl&) { UpdatePetals(system, step); });
}

void DrawPetals(Session& session, const SceneRecord& scene,
                const std::shared_ptr<ScriptPetals>& petals) {
    const std::shared_ptr<ScriptPetals> kept = petals; // its functions may end it
    WaitPetals(*kept);
    RenderDevice& device = *scene.device;
    if (kept->system.petals.empty()) {
        return;
    }
    if (kept->cards.buffer != nullptr) {
        DrawPetalCards(device, SessionShare<ParticleBuffers>(session).cardEffect, kept->system,
                       kept->cards);
        return;
    }
    const ParticleScales& scales = RunShare<ParticleScales>(session);
    PetalView view = {.eye = scene.camera,
                      .farDistance = scene.zfarParticles,
                      .renderScale = scales.particleRenderScale,
                      .sizeScale = scales.petalsSizeScale,
                      .effect = kept->effect};
    if (kept->shaderFunction) {
        view.prepareEffect = [&] {
            const bool givesPlaces = RunCallback(session, kept->shaderFunction) != 0;
            WaitPetals(*kept); // it may have asked for a step
            return givesPlaces;
        };
    }
    DrawPetalQuads(device, kept->system, view);
}

void DrawGameParticles(Session& session, const SceneRecord& scene, bool isMirrored) {
    if (!session.game->gameRunActive) {
        return;
    }
    RenderDevice& device = *scene.device;
    const DeviceScope scope(device);
    ResetWorldMatrix(device);
    for (const bool isCloud : {false, true}) {
        if (isCloud && isMirrored) {
            return;
        }
        SetPetalStates(device, isCloud);
        for (int slot = 0; slot < petalSlotCount; slot++) {
            // Scripts run in between, and may change the bank.
            const PetalBanks& banks = RunShare<PetalBanks>(session);
            const std::shared_ptr<ScriptPetals> petals =
                banks.petalsBanks[banks.currentPetalsBank][slot];
            if (petals != nullptr && !banks.petalsHidden[slot] && petals->system.isActive &&
                petals->system.isCloud == isCloud) {
                DrawPetals(session, scene, petals);
                SetPetalStates(device, isCloud);
            }
        }
        Flush2DBatch(device);
    }
    LightningState& lightning = *session.lightning;
    std::vector<ThunderBolt>& bolts = lightning.thunderBanks[lightning.currentThunderBank];
    DrawThunderBolts(device, SessionShare<ParticleBuffers>(session).thunder, bolts);
    if (!bolts.empty()) {
        // Scripts that make their bolts anew for each frame get other shapes, too.
        lightning.thunderRandomPosition = bolts.back().randomPosition;
    }
}
