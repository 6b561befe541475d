// Opening, joining and watching a session.

#include <algorithm>

#include "engine/runtime/lan/lan_addresses.h"
#include "engine/scriptapi/network/network_game.h"
#include "engine/session/game_run.h"
#include "platform/system/machine.h"

namespace {

void EndSession(ScriptCall& call) {
    const std::shared_ptr<LanSession> session =
        std::exchange(RunShare<NetworkGame>(call).session, nullptr);
    if (session != nullptr) {
        const ScriptWait wait(call.context);
        LeaveLanSession(*session);
        CloseLanSession(*session);
    }
}

// Returns when the session can be used, or can't be had.
void OpenSession(ScriptCall& call, std::optional<std::string> serverAddress) {
    const int port = call.Int(0);
    EndSession(call);
    if (port < 0 || port > UINT16_MAX) {
        return;
    }
    const NetworkAccess access = SessionShare<NetworkAccess>(call);
    NetworkGame& game = RunShare<NetworkGame>(call);
    game.netSyncAccumulator = 0;
    const auto session = std::make_shared<LanSession>();
    session->port = access.port != 0 ? access.port : static_cast<uint16_t>(port);
    session->meshMode = game.netProtocolMode == 1;
    session->machine = access.machine;
    session->joinPatience = access.patience;
    if (!StartLanSession(*session, std::move(serverAddress))) {
        return;
    }
    game.session = session;
    const double end = ClockSeconds() + access.patience;
    bool isLate = false;
    WaitUntil(call.context, [&, name = game.netName, isNamed = false]() mutable {
        isNamed = isNamed || LanAnnounceName(*session, name);
        isLate = ClockSeconds() > end;
        return isLate || (isNamed && IsLanReady(*session)) ||
               StateOfLan(*session) == LanState::Failed;
    });
    if (isLate && !IsLanReady(*session) && game.session == session) {
        EndSession(call); // or the server would let it in later, and all would wait for its name
    }
}

int32_t OpenServer(ScriptCall& call) {
    OpenSession(call, std::nullopt);
    return 0;
}

int32_t JoinServer(ScriptCall& call) {
    OpenSession(call, std::string(call.Text(1)));
    return 0;
}

int32_t CloseSession(ScriptCall& call) {
    EndSession(call);
    return 0;
}

int32_t SetProtocol(ScriptCall& call) {
    if (call.Int(0) == 0 || call.Int(0) == 1) {
        RunShare<NetworkGame>(call).netProtocolMode = call.Int(0);
    }
    return 0;
}

int32_t SetName(ScriptCall& call) {
    constexpr size_t longestName = 63;
    NetworkGame& game = RunShare<NetworkGame>(call);
    if (game.session != nullptr) {
        game.netName = call.Text(0).substr(0, longestName);
    }
    return 0;
}

int32_t IsReady(ScriptCall& call) {
    const auto session = OpenLan(call);
    return session != nullptr && IsLanReady(*session) ? 1 : 0;
}

int32_t CountPlayers(ScriptCall& call) {
    const auto session = OpenLan(call);
    return session != nullptr ? LanPlayerCount(*session) : 0;
}

int32_t GetOwnAddress(ScriptCall& call) {
    const uint32_t machine = SessionShare<NetworkAccess>(call).machine;
    call.SetText(0, machine != 0 ? MachineText({machine, 0}) : GetLocalAddress());
    return 0;
}

int32_t GetNetmask(ScriptCall& call) {
    call.SetText(0, GetLocalNetmask());
    return 0;
}

int32_t GetAddressOfPlayer(ScriptCall& call) {
    const auto session = OpenLan(call);
    const std::span<char> text = NamedText(call, 1);
    if (session == nullptr || text.empty()) {
        return -1;
    }
    WriteText(text, GetPlayerAddress(*session, call.Int(0)));
    return 1;
}

int32_t TakeEvent(ScriptCall& call) {
    const auto session = OpenLan(call);
    return session != nullptr ? TakeLanEvent(*session).value_or(-1) : -1;
}

int32_t WaitUntilSent(ScriptCall& call) {
    if (const auto session = OpenLan(call)) {
        const double end = ClockSeconds() + SessionShare<NetworkAccess>(call).patience;
        WaitUntil(call.context, [&] {
            return !HasLanOutput(*session) || LanPlayerCount(*session) < 2 || ClockSeconds() > end;
        });
    }
    return 0;
}

int32_t CountSteps(ScriptCall& call) {
    float& sum = RunShare<NetworkGame>(call).netSyncAccumulator;
    sum += call.session->game->frameStepFactor;
    if (sum <= 1) {
        return 0;
    }
    sum = std::min(sum - 1, 1.0f); // slow frames aren't made up for later
    return 1;
}

constexpr ScriptHandler handlers[] = {
    {"netserver", OpenServer},        {"netconnect", JoinServer}, {"netclose", CloseSession},
    {"netprotocol", SetProtocol},     {"netname", SetName},       {"netok", IsReady},
    {"netnb", CountPlayers},          {"netIP", GetOwnAddress},   {"netmask", GetNetmask},
    {"netipstr", GetAddressOfPlayer}, {"netcheck", TakeEvent},    {"netwait", WaitUntilSent},
    {"netsynchro", CountSteps},
};

} // namespace

void BindNetworkSessionFunctions(Session& session) {
    BindHandlers(session, handlers);
}
