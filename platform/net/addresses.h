#pragma once

// Addresses of machines and their programs. The peers speak IPv4, so only that is used.

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

struct NetAddress {
    uint32_t machine = 0; // a.b.c.d as 0xAABBCCDD; 0: any
    uint16_t port = 0;

    bool operator==(const NetAddress&) const = default;
};

constexpr uint32_t thisMachine = 0x7F000001; // 127.0.0.1

// "192.168.1.2"; the port is left out.
std::string MachineText(const NetAddress& address);

// This machine in one of its networks.
struct LocalNetwork {
    uint32_t machine = 0;
    uint32_t mask = 0;
    uint32_t broadcast = 0; // reaches every machine there
};

// All networks that are connected, 127.0.0.1 left out.
std::vector<LocalNetwork> LocalNetworks();

// The name that this machine has given itself.
std::string MachineName();
