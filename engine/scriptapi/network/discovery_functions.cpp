// Servers that announce themselves in the network, and clients that look for them.

#include "engine/scriptapi/network/network_game.h"

namespace {

constexpr double listeningSeconds = 0.4;
constexpr size_t listEntrySize = 16;

void StartDiscovery(const ScriptCall& call, LanDiscovery& discovery, LanDiscoveryMode mode) {
    const NetworkAccess& access = SessionShare<NetworkAccess>(call);
    discovery.machine = access.machine;
    discovery.port = access.port != 0 ? access.port : lanDiscoveryPort;
    StartLanDiscovery(discovery, mode);
}

int32_t StartAnnouncing(ScriptCall& call) {
    StartDiscovery(call, RunShare<NetworkGame>(call).announcer, LanDiscoveryMode::Announce);
    return 0;
}

int32_t SetSessionName(ScriptCall& call) {
    if (call.count > 0) {
        RunShare<NetworkGame>(call).announcer.sessionName = call.Text(0);
    }
    return 0;
}

int32_t StopAnnouncing(ScriptCall& call) {
    StopLanDiscovery(RunShare<NetworkGame>(call).announcer);
    return 0;
}

int32_t StartListening(ScriptCall& call) {
    StartDiscovery(call, RunShare<NetworkGame>(call).listener, LanDiscoveryMode::Listen);
    return 0;
}

int32_t StopListening(ScriptCall& call) {
    StopLanDiscovery(RunShare<NetworkGame>(call).listener);
    return 0;
}

int32_t GetLastHeard(ScriptCall& call) {
    SleepScript(call.context, listeningSeconds);
    LanDiscovery& listener = RunShare<NetworkGame>(call).listener;
    const std::lock_guard guard(listener.lock);
    if (!listener.lastHeard.empty()) {
        call.SetText(0, listener.lastHeard);
    }
    return 0;
}

template <std::string LanServerHeard::*text>
int32_t ListHeard(ScriptCall& call) {
    const std::span<char> target = NamedText(call, 0);
    if (target.empty()) {
        return -1;
    }
    LanDiscovery& listener = RunShare<NetworkGame>(call).listener;
    const std::lock_guard guard(listener.lock);
    for (size_t i = 0; i < listener.heard.size() && (i + 1) * listEntrySize <= target.size(); i++) {
        const std::span<char> entry = target.subspan(i * listEntrySize, listEntrySize);
        std::ranges::fill(entry, '\0');
        WriteText(entry, listener.heard[i].*text);
    }
    return static_cast<int32_t>(listener.heard.size());
}

constexpr ScriptHandler handlers[] = {
    {"netbroadcast", StartAnnouncing},
    {"netbroadcastsetname", SetSessionName},
    {"netbroadcastend", StopAnnouncing},
    {"netbroadcastclient", StartListening},
    {"netbroadcastclientend", StopListening},
    {"netbroadcastget", GetLastHeard},
    {"netbroadcastgetlist", ListHeard<&LanServerHeard::address>},
    {"netbroadcastgetlistnames", ListHeard<&LanServerHeard::name>},
};

} // namespace

void BindNetworkDiscoveryFunctions(Session& session) {
    BindHandlers(session, handlers);
}
