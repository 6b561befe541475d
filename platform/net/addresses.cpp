#include "platform/net/addresses.h"

#include <arpa/inet.h>
#include <ifaddrs.h>
#include <net/if.h>
#include <unistd.h>

namespace {

uint32_t MachineOf(const sockaddr* address) {
    return ntohl(reinterpret_cast<const sockaddr_in*>(address)->sin_addr.s_addr);
}

} // namespace

std::string MachineText(const NetAddress& address) {
    const in_addr machine{htonl(address.machine)};
    char text[INET_ADDRSTRLEN] = "";
    return inet_ntop(AF_INET, &machine, text, sizeof(text));
}

std::vector<LocalNetwork> LocalNetworks() {
    std::vector<LocalNetwork> networks;
    ifaddrs* first = nullptr;
    if (getifaddrs(&first) != 0) {
        return networks;
    }
    for (const ifaddrs* entry = first; entry; entry = entry->ifa_next) {
        const bool connected =
            (entry->ifa_flags & IFF_RUNNING) && !(entry->ifa_flags & IFF_LOOPBACK);
        if (connected && entry->ifa_addr && entry->ifa_addr->sa_family == AF_INET &&
            entry->ifa_netmask) {
            const uint32_t machine = MachineOf(entry->ifa_addr);
            const uint32_t mask = MachineOf(entry->ifa_netmask);
            networks.push_back({machine, mask, machine | ~mask});
        }
    }
    freeifaddrs(first);
    return networks;
}

std::string MachineName() {
    char name[256] = "";
    gethostname(name, sizeof(name) - 1);
    return name;
}
