#pragma once

// The lightning that a game's scripts draw.

#include <array>
#include <vector>

#include "engine/scene/drawing/thunder_bolts.h"

constexpr int thunderBankCount = 16;
constexpr int maximumThunderBolts = 512; // of each bank

struct LightningState {
    std::array<std::vector<ThunderBolt>, thunderBankCount> thunderBanks;
    int currentThunderBank = 0;    // that scripts edit and the frame draws
    int thunderRandomPosition = 0; // where the shape of the next new bolt begins
};
