// Lightning between two points.

#include "engine/render/render_device.h"
#include "engine/scriptapi/arguments/scene_arguments.h"
#include "engine/session/lightning.h"

namespace {

std::vector<ThunderBolt>& Bolts(const ScriptCall& call) {
    LightningState& lightning = *call.session->lightning;
    return lightning.thunderBanks[lightning.currentThunderBank];
}

// The arguments from `first` on are both ends and the texture.
ThunderBolt MakeBolt(const ScriptCall& call, int first) {
    return {.a = call.Vector(first),
            .b = call.Vector(first + 1),
            .texture = call.Int(first + 2),
            .textures = DeviceOf(call).textures,
            .randomPosition = call.session->lightning->thunderRandomPosition};
}

int32_t Add(ScriptCall& call) {
    std::vector<ThunderBolt>& bolts = Bolts(call);
    if (std::ssize(bolts) >= maximumThunderBolts) {
        return -1;
    }
    bolts.push_back(MakeBolt(call, 0));
    return static_cast<int32_t>(bolts.size()) - 1;
}

int32_t Set(ScriptCall& call) {
    if (ThunderBolt* bolt = ElementAt(call, 0, Bolts(call))) {
        *bolt = MakeBolt(call, 1);
    }
    return 0;
}

int32_t Delete(ScriptCall& call) {
    std::vector<ThunderBolt>& bolts = Bolts(call);
    if (ThunderBolt* bolt = ElementAt(call, 0, bolts)) {
        *bolt = bolts.back();
        bolts.pop_back();
    }
    return 0;
}

int32_t Reset(ScriptCall& call) {
    Bolts(call).clear();
    return 0;
}

int32_t SetAlpha(ScriptCall& call) {
    if (ThunderBolt* bolt = ElementAt(call, 0, Bolts(call))) {
        bolt->alpha = call.Float(1);
    }
    return 0;
}

// Bolts that don't exist have zeros.
float GetAlpha(ScriptCall& call) {
    const ThunderBolt* bolt = ElementAt(call, 0, Bolts(call));
    return bolt != nullptr ? bolt->alpha : 0;
}

template <Vec3 ThunderBolt::*end>
int32_t GetEnd(ScriptCall& call) {
    const ThunderBolt* bolt = ElementAt(call, 0, Bolts(call));
    call.SetVector(1, bolt != nullptr ? bolt->*end : Vec3());
    return 0;
}

int32_t Count(ScriptCall& call) {
    return static_cast<int32_t>(Bolts(call).size());
}

int32_t SwitchBank(ScriptCall& call) {
    if (!CheckIndex(call, 0, thunderBankCount)) {
        return -1;
    }
    call.session->lightning->currentThunderBank = call.Int(0);
    return 0;
}

int32_t GetBank(ScriptCall& call) {
    return call.session->lightning->currentThunderBank;
}

constexpr ScriptHandler handlers[] = {
    {"thunderNew", Add, Gate::Device},
    {"thunderSet", Set, Gate::Device},
    {"thunderDelete", Delete, Gate::Device}, // may end a table of textures, as the next one
    {"thunderReset", Reset, Gate::Device},
    {"thunderSetAlpha", SetAlpha},
    {"thunderGetAlpha", GetAlpha},
    {"thunderGetA", GetEnd<&ThunderBolt::a>},
    {"thunderGetB", GetEnd<&ThunderBolt::b>},
    {"thunderNB", Count},
    {"thunderSwitchBank", SwitchBank},
    {"thunderGetBank", GetBank},
};

} // namespace

void BindParticlesThunderFunctions(Session& session) {
    BindHandlers(session, handlers);
    KeepForEachThread(
        session, [](Session & its) -> auto& { return its.lightning->currentThunderBank; });
}
