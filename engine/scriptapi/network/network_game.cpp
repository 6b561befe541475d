#include "engine/scriptapi/network/network_game.h"

NetworkGame::~NetworkGame() {
    if (session != nullptr) {
        LeaveLanSession(*session);
    }
}

std::shared_ptr<LanSession> OpenLan(const ScriptCall& call) {
    return RunShare<NetworkGame>(call).session;
}

void WriteText(std::span<char> variable, std::string_view text) {
    if (!variable.empty()) {
        variable[CopyAtMost(variable.first(variable.size() - 1), text)] = 0;
    }
}
