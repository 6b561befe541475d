#include "platform/net/addresses.h"

#include <gtest/gtest.h>

#include "platform/net/sockets.h"

TEST(Addresses, TextNamesAndOwnNetworks) {
    EXPECT_EQ(MachineText({0xC0A80102, 80}), "192.168.1.2");
    EXPECT_EQ(FindMachine("192.168.1.2", 80), (NetAddress{0xC0A80102, 80}));
    EXPECT_EQ(FindMachine("localhost", 1), (NetAddress{thisMachine, 1}));
    EXPECT_EQ(FindMachine("", 1), std::nullopt);
    EXPECT_EQ(FindMachine("a..b", 1), std::nullopt);
    for (const LocalNetwork& network : LocalNetworks()) {
        EXPECT_NE(network.machine >> 24, 127u);
        EXPECT_EQ(network.broadcast & network.mask, network.machine & network.mask);
    }
    EXPECT_NE(MachineName(), "");
}
