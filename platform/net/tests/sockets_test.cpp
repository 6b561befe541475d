#include "platform/net/sockets.h"

#include <gtest/gtest.h>

#include <numeric>
#include <thread>
#include <vector>

#include "platform/system/machine.h"

namespace {

struct Pair {
    Socket listener;
    Socket client;
    Socket server;
};

Pair Connect() {
    Pair pair;
    pair.listener = ListenForStreams({thisMachine, 0}).value_or(Socket());
    NetAddress peer;
    EXPECT_EQ(ConnectStream(pair.client, pair.listener.LocalAddress(), {5}), NetResult::Done);
    EXPECT_EQ(AcceptStream(pair.listener, pair.server, peer, {5}), NetResult::Done);
    EXPECT_EQ(peer, pair.client.LocalAddress());
    return pair;
}

} // namespace

// Far more than the system holds between the two ends, and the last of it arrives although the
// sender closes with bytes unread.
TEST(Sockets, LongStreamsArriveWhole) {
    Pair pair = Connect();
    std::vector<uint8_t> sent(20'000'000);
    std::iota(sent.begin(), sent.end(), 0);
    ASSERT_EQ(Send(pair.server, {sent.data(), 100}), NetResult::Done);
    std::jthread sender([&] {
        EXPECT_EQ(Send(pair.client, sent, {20}), NetResult::Done);
        FinishStream(pair.client, {20});
    });
    std::vector<uint8_t> all;
    std::vector<uint8_t> piece(70'000);
    size_t received = 0;
    NetResult result = NetResult::Done;
    while ((result = Receive(pair.server, piece, received, {5})) == NetResult::Done) {
        all.insert(all.end(), piece.begin(), piece.begin() + static_cast<ptrdiff_t>(received));
    }
    EXPECT_EQ(result, NetResult::Closed);
    EXPECT_TRUE(all == sent);
    pair.server = Socket();
}

TEST(Sockets, EveryWaitHasALimit) {
    Pair pair = Connect();
    uint8_t byte = 0;
    size_t received = 0;
    NetAddress peer;
    Socket other;
    const double start = ClockSeconds();
    EXPECT_EQ(Receive(pair.client, {&byte, 1}, received, {0}), NetResult::TimedOut);
    EXPECT_EQ(AcceptStream(pair.listener, other, peer, {0.05}), NetResult::TimedOut);
    EXPECT_GE(ClockSeconds() - start, 0.05);
    const std::vector<uint8_t> tooMuch(50'000'000);
    EXPECT_EQ(Send(pair.client, tooMuch, {0.05}), NetResult::TimedOut);

    // Another thread ends a wait; a wake that comes before the wait counts, too.
    NetWaker waker;
    std::jthread second([&] { waker.Wake(); });
    EXPECT_EQ(AcceptStream(pair.listener, other, peer, {-1, &waker}), NetResult::Woken);
    EXPECT_EQ(Receive(pair.client, {&byte, 1}, received, {-1, &waker}), NetResult::Woken);
    second.join();
    waker.Clear();
    EXPECT_EQ(Receive(pair.client, {&byte, 1}, received, {0.01, &waker}), NetResult::TimedOut);
    EXPECT_LT(ClockSeconds() - start, 20);
}

TEST(Sockets, LostConnectionsAreResults) {
    Pair pair = Connect();
    const NetAddress address = pair.listener.LocalAddress();
    EXPECT_FALSE(ListenForStreams(address)); // taken
    pair.server = Socket();
    uint8_t byte = 0;
    size_t received = 0;
    EXPECT_EQ(Receive(pair.client, {&byte, 1}, received, {5}), NetResult::Closed);
    NetResult result = NetResult::Done;
    for (int i = 0; i < 100 && result == NetResult::Done; i++) {
        result = Send(pair.client, {&byte, 1}, {5});
    }
    EXPECT_EQ(result, NetResult::Closed);
    pair.listener = Socket();
    EXPECT_EQ(ConnectStream(pair.client, address, {5}), NetResult::Failed);
    EXPECT_EQ(Receive(Socket(), {&byte, 1}, received, {5}), NetResult::Failed);
    EXPECT_TRUE(ListenForStreams(address)); // free again at once
}

TEST(Sockets, DatagramsToOneAndToAll) {
    const std::optional<Socket> hearer = OpenDatagrams({0, 0});
    const std::optional<Socket> speaker = OpenDatagrams({0, 0});
    ASSERT_TRUE(hearer && speaker);
    const uint16_t port = hearer->LocalAddress().port;
    const std::vector<uint8_t> packet = {13, 'a', 'b', 0};
    for (const uint32_t machine : {thisMachine, 0x7FFFFFFFu}) {
        ASSERT_EQ(SendTo(*speaker, {machine, port}, packet), NetResult::Done);
        std::vector<uint8_t> bytes(20);
        size_t received = 0;
        NetAddress sender;
        ASSERT_EQ(ReceiveFrom(*hearer, bytes, received, sender, {5}), NetResult::Done);
        bytes.resize(received);
        EXPECT_EQ(bytes, packet);
        EXPECT_EQ(sender, (NetAddress{thisMachine, speaker->LocalAddress().port}));
    }
}

TEST(Sockets, OneThreadServesMany) {
    Pair first = Connect();
    Pair second = Connect();
    const uint8_t byte = 1;
    ASSERT_EQ(Send(second.client, {&byte, 1}), NetResult::Done);
    NetWait waits[] = {{&first.server}, {&second.server}, {&first.listener}, {nullptr}};
    ASSERT_EQ(WaitForAny(waits, {5}), NetResult::Done);
    EXPECT_TRUE(!waits[0].ready && waits[1].ready && !waits[2].ready && !waits[3].ready);
    first.client = Socket();
    NetWaker waker;
    waker.Wake();
    ASSERT_EQ(WaitForAny(waits, {5, &waker}), NetResult::Woken);
    EXPECT_TRUE(waits[1].ready);
}
