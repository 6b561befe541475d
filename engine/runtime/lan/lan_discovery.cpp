#include "engine/runtime/lan/lan_discovery.h"

#include <algorithm>

#include "engine/runtime/lan/lan_addresses.h"

namespace {

constexpr uint8_t unnamed = 12, named = 13;
constexpr size_t unnamedSize = 4, namedSize = 20;
constexpr size_t longestText = 15; // of the lists
constexpr size_t mostServers = 256;
constexpr double announceSeconds = 0.01;
constexpr uint32_t broadcastHere = 0x7FFFFFFF; // 127.255.255.255: all programs of this machine

void Announce(const LanDiscovery& discovery, const Socket& socket, const NetAddress& target,
              std::span<const uint8_t> packet, const JobControl& control) {
    while (!control.cancelled) {
        // It can fail for a while, as when a cable is pulled.
        static_cast<void>(SendTo(socket, target, packet));
        static_cast<void>(WaitForAny({}, {announceSeconds, &discovery.stopWaker}));
    }
}

void Listen(LanDiscovery& discovery, const Socket& socket, const JobControl& control) {
    uint8_t packet[namedSize];
    while (!control.cancelled) {
        size_t size = 0;
        NetAddress sender;
        if (ReceiveFrom(socket, packet, size, sender, {-1, &discovery.stopWaker}) !=
            NetResult::Done) {
            continue;
        }
        std::optional<std::string> name = ReadLanAnnouncement({packet, size});
        if (!name) {
            continue;
        }
        const std::lock_guard guard(discovery.lock);
        discovery.lastHeard = MachineText(sender);
        const auto isSender = [&](const LanServerHeard& server) {
            return server.address == discovery.lastHeard;
        };
        if (std::ranges::none_of(discovery.heard, isSender) &&
            discovery.heard.size() < mostServers) {
            discovery.heard.push_back({discovery.lastHeard, name->substr(0, longestText)});
        }
    }
}

} // namespace

std::vector<uint8_t> WriteLanAnnouncement(std::string_view sessionName) {
    if (sessionName == unnamedLanSession) {
        std::vector<uint8_t> packet(unnamedSize);
        packet[0] = unnamed;
        return packet;
    }
    std::vector<uint8_t> packet(namedSize);
    packet[0] = named;
    std::copy_n(sessionName.begin(), std::min(sessionName.size(), namedSize - 1),
                packet.begin() + 1);
    return packet;
}

std::optional<std::string> ReadLanAnnouncement(std::span<const uint8_t> packet) {
    if (packet.empty() || (packet[0] != unnamed && packet[0] != named)) {
        return std::nullopt;
    }
    if (packet[0] == unnamed) {
        return std::string(unnamedLanSession);
    }
    const auto name = packet.subspan(1);
    return std::string(name.begin(), std::ranges::find(name, 0));
}

LanDiscovery::~LanDiscovery() {
    StopLanDiscovery(*this);
}

bool StartLanDiscovery(LanDiscovery& discovery, LanDiscoveryMode mode) {
    StopLanDiscovery(discovery);
    discovery.heard.clear();
    discovery.lastHeard.clear();
    const bool isAnnouncer = mode == LanDiscoveryMode::Announce;
    const NetAddress own = {isAnnouncer ? discovery.machine : 0,
                            isAnnouncer ? uint16_t{0} : discovery.port};
    auto socket = std::make_shared<std::optional<Socket>>(isAnnouncer ? OpenDatagrams(own)
                                                                      : OpenSharedDatagrams(own));
    if (!*socket) {
        return false;
    }
    const auto network = discovery.machine == 0 ? GameNetwork() : std::nullopt;
    const NetAddress target = {network ? network->broadcast : broadcastHere, discovery.port};
    discovery.thread = StartThread(
        [&discovery, socket, target, isAnnouncer,
         packet = WriteLanAnnouncement(discovery.sessionName)](const JobControl& control) {
            isAnnouncer ? Announce(discovery, **socket, target, packet, control)
                        : Listen(discovery, **socket, control);
        });
    return true;
}

void StopLanDiscovery(LanDiscovery& discovery) {
    if (discovery.thread.Started()) {
        discovery.thread.Cancel();
        discovery.stopWaker.Wake();
        discovery.thread.Join();
        discovery.thread = Job();
        discovery.stopWaker.Clear();
    }
}
