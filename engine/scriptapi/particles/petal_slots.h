#pragma once

// The slots of petals that the functions of this folder address: those of the current bank.

#include "engine/game/game_particles.h"
#include "engine/scriptapi/arguments/scene_arguments.h"

// Null: there is no such slot.
inline std::shared_ptr<ScriptPetals>* PetalSlotAt(const ScriptCall& call, int argument) {
    PetalBanks& banks = RunShare<PetalBanks>(call);
    return ElementAt(call, argument, banks.petalsBanks[banks.currentPetalsBank]);
}

// Null: the slot is empty. A step that runs is waited for.
inline std::shared_ptr<ScriptPetals> PetalsAt(const ScriptCall& call, int argument) {
    const std::shared_ptr<ScriptPetals>* slot = PetalSlotAt(call, argument);
    if (slot == nullptr || *slot == nullptr) {
        return nullptr;
    }
    WaitPetals(**slot);
    return *slot;
}

// Also "Parameters not initialized."
inline std::shared_ptr<ScriptPetals> FindPetals(const ScriptCall& call, int argument = 0) {
    std::shared_ptr<ScriptPetals> petals = PetalsAt(call, argument);
    if (petals == nullptr) {
        call.Fail(notInitialized);
    }
    return petals;
}

// A new system with random numbers of its own.
inline std::shared_ptr<ScriptPetals> MakePetals(const ScriptCall& call, int capacity) {
    auto petals = std::make_shared<ScriptPetals>();
    petals->system.capacity = capacity;
    petals->system.random = {static_cast<uint32_t>(NextRandom(call.session->random))};
    return petals;
}
