#pragma once

// The session in which a game plays with others, and what its functions share.

#include <memory>
#include <random>

#include "engine/game/network_access.h"
#include "engine/runtime/lan/lan_discovery.h"
#include "engine/runtime/lan/lan_session.h"
#include "engine/script/gate.h"
#include "engine/scriptapi/arguments/variable_arguments.h"

// A run share: the session ends with the game, and the others are told.
struct NetworkGame {
    std::string netName = "SNET";
    // Goes with its large blocks in the place of the name, which others can have, too.
    std::string blockMark = std::to_string(std::random_device()());
    int netProtocolMode = 0; // 1: a mesh, for the next session
    float netSyncAccumulator = 0;
    std::shared_ptr<LanSession> session; // null: not open. Waits keep it while others close it.
    LanDiscovery announcer, listener;

    ~NetworkGame();
};

// Null unless the game has an open session.
std::shared_ptr<LanSession> OpenLan(const ScriptCall& call);

// Cut where the variable ends; the rest stays as it was.
void WriteText(std::span<char> variable, std::string_view text);
