// Systems of petals: their life, their steps and settings, and what scripts read of them.

#include "engine/game/game_camera.h"
#include "engine/game/run_settings.h"
#include "engine/render/render_device.h"
#include "engine/scene/drawing/scene_pass.h"
#include "engine/scriptapi/arguments/variable_arguments.h"
#include "engine/scriptapi/particles/petal_slots.h"
#include "platform/basics/text_numbers.h"

namespace {

// ---- Life

int32_t Init(ScriptCall& call) {
    if (!CheckIndex(call, 0, petalSlotCount)) {
        return -1;
    }
    *PetalSlotAt(call, 0) = MakePetals(call, call.Int(1));
    return call.Int(0);
}

int32_t Kill(ScriptCall& call) {
    if (FindPetals(call) == nullptr) {
        return -1;
    }
    PetalSlotAt(call, 0)->reset();
    return 0;
}

int32_t Reset(ScriptCall& call) {
    const auto petals = FindPetals(call);
    if (petals == nullptr) {
        return -1;
    }
    ResetPetals(petals->system);
    petals->animationFunction = {};
    return 0;
}

int32_t SwitchBank(ScriptCall& call) {
    if (!CheckIndex(call, 0, petalBankCount)) {
        return -1;
    }
    RunShare<PetalBanks>(call).currentPetalsBank = call.Int(0);
    return 0;
}

int32_t GetBank(ScriptCall& call) {
    return RunShare<PetalBanks>(call).currentPetalsBank;
}

// ---- Steps and drawing

int32_t Calculate(ScriptCall& call) {
    const auto petals = FindPetals(call);
    if (petals == nullptr) {
        return -1;
    }
    StartPetalStep(*call.session, petals, call.Float(1));
    return 0;
}

int32_t Draw(ScriptCall& call) {
    SceneRecord& scene = CurrentScene(call);
    RenderDevice& device = DeviceOf(call);
    const auto petals = PetalsAt(call, 0);
    const bool isCloud = petals != nullptr && petals->system.isActive && petals->system.isCloud;
    ResetWorldMatrix(device);
    SetRenderState(device, renderDepth, depthOn);
    if (!isCloud) {
        SetRenderState(device, renderDepth, depthNoWrite);
    }
    SetRenderState(device, renderCull, cullBack);
    SetRenderState(device, renderBlend, isCloud ? blendAlphaAdd : blendAlpha);
    if (petals != nullptr && petals->system.isActive && scene.device != nullptr) {
        DrawPetals(*call.session, scene, petals);
    }
    Flush2DBatch(device);
    return 0;
}

int32_t ToggleDraw(ScriptCall& call) {
    if (bool* hidden = ElementAt(call, 0, RunShare<PetalBanks>(call).petalsHidden)) {
        *hidden = call.Int(1) == 0;
    }
    return 0;
}

int32_t Log(ScriptCall& call) {
    const auto petals = FindPetals(call);
    if (petals == nullptr) {
        return -1;
    }
    for (const Petal& petal : petals->system.petals) {
        const auto text = [](const Vec3& v) {
            return "xyz: " + FormatFixed(v.x, 5) + " " + FormatFixed(v.y, 5) + " " +
                   FormatFixed(v.z, 5);
        };
        PrintScriptDebug(call.context.state, "(p) " + text(petal.position) + " - (v) " +
                                                 text(petal.velocity) + " - (tmp) " +
                                                 text(petal.offset));
    }
    return 0;
}

// ---- Changes of a system, with the arguments behind its number

template <void (*change)(const ScriptCall&, ScriptPetals&)>
int32_t Change(ScriptCall& call) {
    const auto petals = FindPetals(call);
    if (petals == nullptr) {
        return -1;
    }
    change(call, *petals);
    return 0;
}

template <float PetalSystem::*field>
void SetFloat(const ScriptCall& call, ScriptPetals& petals) {
    petals.system.*field = call.Float(1);
}
template <Vec3 PetalSystem::*field>
void SetVector(const ScriptCall& call, ScriptPetals& petals) {
    petals.system.*field = VectorFrom(call, 1);
}
template <ScriptCallback ScriptPetals::*function>
void SetFunction(const ScriptCall& call, ScriptPetals& petals) {
    petals.*function = NamedFunction(call, 1);
}
void SetActive(const ScriptCall& call, ScriptPetals& petals) {
    petals.system.isActive = call.Int(1) == 1;
}
void SetAlphaOfNew(const ScriptCall& call, ScriptPetals& petals) {
    petals.system.petalAlpha = call.Float(1);
    petals.system.petalAlphaStep = call.Float(2);
}
void SetGrid(const ScriptCall& call, ScriptPetals& petals) {
    if (call.Int(1) != 0) {
        BuildPetalGrid(petals.system);
    } else {
        ClearPetalGrid(petals.system);
    }
}
void RemoveTransparent(const ScriptCall&, ScriptPetals& petals) {
    RemoveTransparentPetals(petals.system);
}

int32_t SetShader(ScriptCall& call) {
    const auto petals = FindPetals(call);
    if (petals == nullptr) {
        return -1;
    }
    if (call.Int(1) < 0) {
        petals->effect = nullptr;
        return 0;
    }
    const ScriptShader* shader = FindShader(call, 1);
    if (shader == nullptr) {
        return -1;
    }
    petals->effect = shader->buffer;
    return 0;
}

// ---- Of all systems

template <float ParticleScales::*field>
int32_t SetScale(ScriptCall& call) {
    RunShare<ParticleScales>(call).*field = call.Float(0);
    return 0;
}

// Pictures of the view that are drawn into a target have the size of the window.
int32_t SetOffScreenScale(ScriptCall& call) {
    const int width = ViewportWidth(*call.session);
    RunShare<ParticleScales>(call).particleRenderScale =
        call.Int(0) == 1 && width > 0
            ? static_cast<float>(DeviceOf(call).screenWidth) / static_cast<float>(width)
            : 1;
    return 0;
}

int32_t SetFar(ScriptCall& call) {
    CurrentScene(call).zfarParticles = call.Float(0);
    return 0;
}

template <int KeptDrawing::*field>
int32_t SetPointCloud(ScriptCall& call) {
    CurrentScene(call).*field = call.Int(0);
    return 0;
}

// ---- Questions

int32_t Count(ScriptCall& call) {
    const auto petals = FindPetals(call);
    return petals != nullptr ? static_cast<int32_t>(petals->system.petals.size()) : -1;
}

// Of a petal that doesn't exist, all is 0. No value: there is no system.
std::optional<Petal> FindPetal(const ScriptCall& call) {
    const auto petals = FindPetals(call);
    if (petals == nullptr) {
        return {};
    }
    const Petal* petal = ElementAt(call, 1, petals->system.petals);
    return petal != nullptr ? *petal : Petal();
}

int32_t GetTexture(ScriptCall& call) {
    const auto petal = FindPetal(call);
    return petal ? petal->texture : -1;
}

template <float Petal::*field>
float GetFloat(ScriptCall& call) {
    const auto petal = FindPetal(call);
    return petal ? (*petal).*field : -1;
}

template <Vec3 Petal::*field>
int32_t GetVector(ScriptCall& call) {
    const auto petal = FindPetal(call);
    if (!petal) {
        return -1;
    }
    call.SetVector(2, (*petal).*field);
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"petalsInit", Init},
    {"petalsKill", Kill},
    {"petalsReset", Reset},
    {"petalsSwitchBase", SwitchBank},
    {"petalsGetBase", GetBank},
    {"petalsCalculate", Calculate},
    {"petalsDraw", Draw},
    {"petalsToggleDraw", ToggleDraw},
    {"petalsLog", Log},
    {"petalsSetActive", Change<SetActive>},
    {"petalsOrtho", Change<SetGrid>},
    {"petalsDelAlphaZero", Change<RemoveTransparent>},
    {"petalsSetAlpha", Change<SetFloat<&PetalSystem::alpha>>},
    {"petalsSetAlphaParticles", Change<SetAlphaOfNew>},
    {"petalsSetRadius", Change<SetFloat<&PetalSystem::radius>>},
    {"petalsSetForce", Change<SetVector<&PetalSystem::force>>},
    {"petalsSetLocal", Change<SetVector<&PetalSystem::localCentre>>},
    {"petalsSetTranslation", Change<SetVector<&PetalSystem::translation>>},
    {"petalsSetRotation", Change<SetVector<&PetalSystem::rotation>>},
    {"petalsUpLimit", Change<SetFloat<&PetalSystem::minimumY>>},
    {"petalsDownLimit", Change<SetFloat<&PetalSystem::maximumY>>},
    {"petalsSetAnimFunction", Change<SetFunction<&ScriptPetals::animationFunction>>},
    {"petalsSetShaderFunction", Change<SetFunction<&ScriptPetals::shaderFunction>>},
    {"petalsShader", SetShader},
    {"petalsScale", SetScale<&ParticleScales::petalsSizeScale>},
    {"renderScaleParticles", SetScale<&ParticleScales::particleRenderScale>},
    {"renderOffScreenScaleParticles", SetOffScreenScale},
    {"zfarParticles", SetFar},
    {"zfarParticlesCalculate", SetScale<&ParticleScales::particleStepFar>},
    {"setPointCloudSize", SetPointCloud<&KeptDrawing::pointCloudSize>},
    {"setPointCloudTexture", SetPointCloud<&KeptDrawing::pointCloudTexture>},
    {"petalsGetNbParticles", Count},
    {"petalsGetTextureParticle", GetTexture},
    {"petalsGetRadiusParticle", GetFloat<&Petal::size>},
    {"petalsGetTimeLapseParticle", GetFloat<&Petal::phase>},
    {"petalsGetXYZParticle", GetVector<&Petal::position>},
    {"petalsGetPrevXYZParticle", GetVector<&Petal::previous>},
    {"petalsGetPrev2XYZParticle", GetVector<&Petal::older>},
};

} // namespace

// Systems hold buffers of the device.
void BindParticlesPetalFunctions(Session& session) {
    BindHandlers(session, handlers, Gate::Device);
    KeepForEachThread(
        session,
        [](Session & its) -> auto& { return RunShare<PetalBanks>(its).currentPetalsBank; });
    KeepForEachThread(
        session,
        [](Session & its) -> auto& { return RunShare<ParticleScales>(its).particleRenderScale; });
}
