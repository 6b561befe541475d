#pragma once

// How games find servers in their network: a server announces itself a hundred times a second, and
// clients keep a list of whom they hear. An announcement is a datagram:
//
//   u8 kind | 12: 3 bytes without a meaning; 13: 19 bytes name, with a zero if it is shorter

#include <mutex>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "platform/jobs/jobs.h"
#include "platform/net/sockets.h"

constexpr uint16_t lanDiscoveryPort = 6666;
constexpr std::string_view unnamedLanSession = "Brackfen";

// With the start-up name it is one without a name.
std::vector<uint8_t> WriteLanAnnouncement(std::string_view sessionName);
// The name; one without a name has the start-up name. No value: it is no announcement.
std::optional<std::string> ReadLanAnnouncement(std::span<const uint8_t> packet);

struct LanServerHeard {
    std::string address, name; // up to 15 characters
};

// An announcer or a listener.
struct LanDiscovery {
    std::string sessionName{unnamedLanSession};
    uint32_t machine = 0; // see LanSession
    uint16_t port = lanDiscoveryPort;

    std::mutex lock; // guards these two
    std::vector<LanServerHeard> heard;
    std::string lastHeard; // empty: nothing was heard since the start

    NetWaker stopWaker;
    Job thread;

    ~LanDiscovery();
};

enum class LanDiscoveryMode { Announce, Listen };

// Starts it anew if it runs. False: the network can't be used, or the port is taken.
bool StartLanDiscovery(LanDiscovery& discovery, LanDiscoveryMode mode);
void StopLanDiscovery(LanDiscovery& discovery);
