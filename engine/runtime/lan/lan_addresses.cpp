#include "engine/runtime/lan/lan_addresses.h"

std::optional<LocalNetwork> GameNetwork() {
    std::optional<LocalNetwork> chosen;
    const auto isSmall = [](const LocalNetwork& network) {
        const uint32_t first = network.machine >> 24;
        return first >= 192 && first <= 223;
    };
    for (const LocalNetwork& network : LocalNetworks()) {
        if (!chosen || isSmall(network) || !isSmall(*chosen)) {
            chosen = network;
        }
    }
    return chosen;
}

std::string GetLocalAddress() {
    const auto network = GameNetwork();
    return network ? MachineText({network->machine, 0}) : "";
}

std::string GetLocalNetmask() {
    const auto network = GameNetwork();
    return MachineText({network ? network->mask : UINT32_MAX, 0});
}
