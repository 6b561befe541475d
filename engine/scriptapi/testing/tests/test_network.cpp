#include "engine/scriptapi/testing/tests/test_network.h"

#include "platform/net/sockets.h"

NetworkAccess TestNetwork(int player) {
    constexpr uint32_t otherAddress = thisMachine + 0xFFFF; // leaves the port free at the others
    static const std::optional<Socket> holder = ListenForStreams({otherAddress, 0});
    return {.machine = thisMachine + static_cast<uint32_t>(player),
            .port = holder ? holder->LocalAddress().port : uint16_t{0}};
}
