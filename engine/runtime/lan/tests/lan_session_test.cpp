// Sessions of several nodes in this process. All traffic stays on 127.0.0.0/8.

#include "engine/runtime/lan/lan_session.h"

#include <sys/socket.h>

#include <gmock/gmock.h>

#include <chrono>
#include <functional>
#include <set>
#include <thread>

#include "engine/runtime/lan/lan_control.h"
#include "engine/runtime/lan/lan_discovery.h"
#include "platform/system/machine.h"

using testing::ElementsAre;

namespace {

constexpr double longestWait = 20;

bool Eventually(const std::function<bool()>& isTrue) {
    const double end = ClockSeconds() + longestWait;
    while (!isTrue() && ClockSeconds() < end) {
        std::this_thread::sleep_for(std::chrono::milliseconds(2));
    }
    return isTrue();
}

// A session of four; player i has the address 127.0.0.(i + 1).
struct FourPlayers {
    explicit FourPlayers(bool meshMode) {
        for (int i = 0; i < 4; i++) {
            Add(meshMode);
            EXPECT_TRUE(Eventually([&] { return AreTogether(i + 1); })) << i;
        }
    }

    void Add(bool meshMode) {
        const auto i = static_cast<uint32_t>(nodes.size());
        LanSession& node = *nodes.emplace_back(std::make_unique<LanSession>());
        node.machine = thisMachine + i;
        node.meshMode = meshMode;
        node.port = i == 0 ? 0 : nodes[0]->port;
        const std::string server = "127.0.0.1";
        EXPECT_TRUE(StartLanSession(node, i == 0 ? std::nullopt : std::optional(server)));
        EXPECT_TRUE(Eventually([&] { return LanAnnounceName(node, "P" + std::to_string(i)); }));
    }

    bool AreTogether(int count) const {
        return std::ranges::all_of(nodes, [&](const auto& node) {
            return !node || (IsLanReady(*node) && LanPlayerCount(*node) == count &&
                             IsConnected(*node, count));
        });
    }

    // With who sends to it.
    static bool IsConnected(LanSession& node, int count) {
        const std::lock_guard guard(node.lock);
        std::set<int> players;
        for (const auto& connection : node.connections) {
            players.insert(connection->remoteIndex);
        }
        players.erase(-1);
        const size_t expected = node.isServer || node.meshMode ? count - 1 : 1;
        return players.size() == expected && !players.contains(node.myIndex) &&
               players.lower_bound(count) == players.end();
    }

    LanSession& Node(int index) const { return *nodes[index]; }
    int IndexOf(int node) const {
        const std::lock_guard guard(Node(node).lock);
        return Node(node).myIndex;
    }

    // Each sends to all, and to the player before it.
    void ExpectDataArrives() const {
        for (const auto& sender : nodes) {
            if (sender) {
                const int index = sender->myIndex;
                const std::string name = "all" + std::to_string(index);
                EXPECT_TRUE(LanSendToAll(*sender, WriteLanRecord({.name = name}), "me"));
                EXPECT_TRUE(
                    LanSendToPlayer(*sender, index - 1, WriteLanRecord({.name = "one"}), "me"));
            }
        }
        const int count =
            static_cast<int>(std::ranges::count_if(nodes, [](auto& n) { return !!n; }));
        for (const auto& node : nodes) {
            if (!node) {
                continue;
            }
            const size_t expected = count - 1 + (node->myIndex < count - 1 ? 1 : 0);
            const auto received = [&] {
                const std::lock_guard guard(node->lock);
                return node->incoming.records.size();
            };
            EXPECT_TRUE(Eventually([&] { return received() >= expected; }));
            EXPECT_EQ(received(), expected) << node->myIndex;
            node->incoming = {};
        }
    }

    void Remove(int node) {
        LeaveLanSession(Node(node));
        nodes[node].reset();
    }

    std::vector<std::unique_ptr<LanSession>> nodes;
};

} // namespace

class LanTopologies : public testing::TestWithParam<bool> {};
INSTANTIATE_TEST_SUITE_P(, LanTopologies, testing::Values(false, true),
                         [](const auto& info) { return info.param ? "Mesh" : "Relay"; });

TEST_P(LanTopologies, GoOnWhenPlayersAndTheServerLeave) {
    FourPlayers players(GetParam());
    players.ExpectDataArrives();

    players.Remove(2);
    EXPECT_TRUE(Eventually([&] { return players.AreTogether(3) && players.IndexOf(3) == 2; }));
    EXPECT_EQ(TakeLanEvent(players.Node(0)), 2);
    EXPECT_EQ(GetPlayerAddress(players.Node(1), 2), "127.0.0.4");
    EXPECT_EQ(GetPlayerAddress(players.Node(1), 3), "127.0.0.1");
    players.ExpectDataArrives();

    players.Remove(0);
    EXPECT_TRUE(Eventually([&] { return players.AreTogether(2); }));
    EXPECT_EQ(TakeLanEvent(players.Node(1)), becameServer);
    EXPECT_EQ(TakeLanEvent(players.Node(3)), movedToServer);
    EXPECT_EQ(players.IndexOf(1), 0);
    EXPECT_EQ(players.IndexOf(3), 1);
    players.ExpectDataArrives();

    players.Remove(1);
    EXPECT_TRUE(Eventually([&] { return players.AreTogether(1); }));
    EXPECT_EQ(players.IndexOf(3), 0);
}

// All wait for the name of who has just joined, also those who come then.
TEST_P(LanTopologies, GoOnWhenSomebodyDiesWhileJoining) {
    FourPlayers players(GetParam());
    const auto joinWithoutName = [&] {
        Socket socket;
        const NetAddress server = {thisMachine, players.Node(0).port};
        EXPECT_EQ(ConnectStream(socket, server, {}, thisMachine + 99), NetResult::Done);
        std::vector<uint8_t> joining;
        AppendLanFrame(joining, {.type = LanType::Join});
        EXPECT_EQ(Send(socket, joining), NetResult::Done);
        EXPECT_TRUE(Eventually([&] { return LanPlayerCount(players.Node(0)) == 5; }));
        EXPECT_FALSE(IsLanReady(players.Node(0)));
        return socket;
    };
    joinWithoutName();
    EXPECT_TRUE(Eventually([&] { return players.AreTogether(4); }));

    Socket dying = joinWithoutName();
    players.Add(GetParam());
    dying = Socket();
    EXPECT_TRUE(Eventually([&] { return players.AreTogether(5); }));
    players.ExpectDataArrives();
}

// As a game whose process is stopped. Those who come later aren't held up by it either.
TEST_P(LanTopologies, GoOnWithoutTheNameOfASilentPlayer) {
    FourPlayers players(GetParam());
    {
        const std::lock_guard guard(players.Node(0).lock);
        players.Node(0).joinPatience = 0.2;
    }
    Socket silent;
    const NetAddress server = {thisMachine, players.Node(0).port};
    ASSERT_EQ(ConnectStream(silent, server, {}, thisMachine + 99), NetResult::Done);
    std::vector<uint8_t> joining;
    AppendLanFrame(joining, {.type = LanType::Join});
    ASSERT_EQ(Send(silent, joining), NetResult::Done);
    const auto goOn = [&](int count) {
        return std::ranges::all_of(players.nodes, [&](const auto& node) {
            const std::lock_guard guard(node->lock);
            return node->ready && node->playerCount == count;
        });
    };
    EXPECT_TRUE(Eventually([&] { return goOn(5); }));
    players.Add(GetParam());
    EXPECT_TRUE(Eventually([&] { return goOn(6); }));
    // Other versions of the game ask for the names as long as one is "UNKNOWN".
    EXPECT_TRUE(Eventually([&] {
        const std::lock_guard guard(players.Node(4).lock);
        return players.Node(4).players[4].name.empty();
    }));
}

// Nobody asks for the names then.
TEST_P(LanTopologies, GoOnWhenSomebodyDiesWithAName) {
    const FourPlayers players(GetParam());
    Socket socket;
    const NetAddress server = {thisMachine, players.Node(0).port};
    ASSERT_EQ(ConnectStream(socket, server, {}, thisMachine + 99), NetResult::Done);
    std::vector<uint8_t> bytes;
    for (const LanType type : {LanType::Join, LanType::PlayerName}) {
        AppendLanFrame(bytes, {type, LanNameOf("short"), {}});
    }
    ASSERT_EQ(Send(socket, bytes), NetResult::Done);
    ASSERT_TRUE(Eventually([&] { return !IsLanReady(players.Node(0)); }));
    socket = Socket();
    for (const auto& node : players.nodes) {
        EXPECT_TRUE(Eventually([&] {
            const std::lock_guard guard(node->lock);
            return node->ready;
        }));
    }
}

// What they send each other would be lost before. This one is known to the server only.
TEST(LanSessions, AMeshWaitsUntilAllHaveMet) {
    const FourPlayers players(true);
    Socket socket;
    const NetAddress server = {thisMachine, players.Node(0).port};
    ASSERT_EQ(ConnectStream(socket, server, {}, thisMachine + 99), NetResult::Done);
    std::vector<uint8_t> bytes;
    for (const LanType type : {LanType::Join, LanType::PlayerName, LanType::NameRequest}) {
        AppendLanFrame(bytes, {type, LanNameOf("late"), {}});
    }
    ASSERT_EQ(Send(socket, bytes), NetResult::Done);
    LanSession& node = players.Node(1);
    EXPECT_TRUE(Eventually([&] {
        const std::lock_guard guard(node.lock);
        return node.playerCount == 5 && node.ready;
    }));
    EXPECT_TRUE(IsLanReady(players.Node(0)));
    EXPECT_FALSE(IsLanReady(node));
}

// Nobody waits for him when others join, and he is no successor.
TEST(LanSessions, AMeshGoesOnWithoutADeadPlayer) {
    FourPlayers players(true);
    players.nodes[1].reset();
    const double start = ClockSeconds();
    for (int count = 5; count <= 6; count++) {
        players.Add(true);
        EXPECT_TRUE(Eventually([&] {
            return std::ranges::all_of(players.nodes, [&](const auto& node) {
                return !node || (IsLanReady(*node) && LanPlayerCount(*node) == count);
            });
        }));
    }
    EXPECT_LT(ClockSeconds() - start, lanPatience);

    players.Remove(0);
    EXPECT_TRUE(Eventually([&] { return players.AreTogether(4); }));
    EXPECT_EQ(players.IndexOf(2), 0);
    players.ExpectDataArrives();
}

// As a new server that leaves before all have followed it.
TEST(LanSessions, AServerLeavesToSomebodyWhoIsThere) {
    FourPlayers players(false);
    {
        const std::lock_guard guard(players.Node(0).lock);
        players.nodes[1].reset();
        std::erase_if(players.Node(0).connections, [](auto& c) { return c->remoteIndex == 1; });
    }
    const double start = ClockSeconds();
    players.Remove(0);
    EXPECT_TRUE(Eventually([&] { return players.AreTogether(2); }));
    EXPECT_LT(ClockSeconds() - start, lanPatience);
    EXPECT_EQ(players.IndexOf(2), 0);
    players.ExpectDataArrives();
}

// Without a word of goodbye.
TEST(LanSessions, AServerThatDiesIsReplaced) {
    FourPlayers players(false);
    players.nodes[0].reset();
    EXPECT_TRUE(Eventually([&] { return players.AreTogether(3); }));
    players.ExpectDataArrives();
    players.nodes[1].reset();
    EXPECT_TRUE(Eventually([&] { return players.AreTogether(2); }));
    players.ExpectDataArrives();
}

TEST(LanSessions, AnswerARawClientAndIgnoreItsLies) {
    LanSession server;
    server.machine = thisMachine;
    server.port = 0;
    ASSERT_TRUE(StartLanSession(server, std::nullopt));
    ASSERT_TRUE(LanAnnounceName(server, "host"));

    Socket socket;
    ASSERT_EQ(ConnectStream(socket, {thisMachine, server.port}), NetResult::Done);
    const auto send = [&](LanType type, std::vector<uint8_t> data) {
        std::vector<uint8_t> bytes;
        AppendLanFrame(bytes, {type, LanNameOf("raw"), std::move(data)});
        for (const uint8_t byte : bytes) {
            ASSERT_EQ(Send(socket, std::span(&byte, 1)), NetResult::Done);
        }
    };
    // Nobody who has not joined can say anything, and nobody can tell a server what to do.
    const std::vector<uint8_t> lie = {200, 0, 0, 0, 0};
    for (const LanType type : {LanType::Data, LanType::TakeOver, LanType::MoveToServer,
                               LanType::PlayerCount, LanType::PlayerRemoved, LanType::PeerList}) {
        send(type, lie);
    }
    send(LanType::Join, {'x', 0});
    for (const LanType type : {LanType::TakeOver, LanType::PlayerCount, LanType::PlayerRemoved,
                               LanType::AddressEntry, LanType::AssignIndex}) {
        send(type, lie);
    }

    LanFrameReader reader;
    std::vector<std::string> answers;
    while (answers.size() < 4) {
        uint8_t bytes[100];
        size_t received = 0;
        ASSERT_EQ(Receive(socket, bytes, received, {.seconds = 5}), NetResult::Done);
        AddLanBytes(reader, std::span(bytes).first(received));
        LanMessage message;
        while (ReadLanFrame(reader, message) == LanRead::Frame) {
            answers.push_back(std::to_string(static_cast<int>(message.type)) + ":" +
                              std::to_string(LanIntAt(message.data, 0).value_or(-1)) + ":" +
                              std::to_string(message.data.size()));
        }
    }
    EXPECT_THAT(answers, ElementsAre("7:1:8", "9:2:4", "20:0:14", "20:1:14"));
    EXPECT_EQ(LanPlayerCount(server), 2);
    socket = Socket();
    EXPECT_TRUE(Eventually([&] { return LanPlayerCount(server) == 1; }));
    EXPECT_TRUE(server.incoming.records.empty());
}

// A short request has a long answer for everybody, and here nobody reads any.
TEST(LanSessions, KeepTheirMemoryInAFloodOfRequests) {
    LanSession server;
    server.machine = thisMachine;
    server.port = 0;
    ASSERT_TRUE(StartLanSession(server, std::nullopt));
    ASSERT_TRUE(LanAnnounceName(server, "host"));
    std::vector<uint8_t> joining, flood;
    AppendLanFrame(joining, {.type = LanType::Join});
    AppendLanFrame(joining, {.type = LanType::PlayerName});
    while (flood.size() < 1 << 20) {
        AppendLanFrame(flood, {.type = LanType::NameRequest});
    }
    std::array<Socket, 62> clients;
    for (Socket& client : clients) {
        ASSERT_EQ(ConnectStream(client, {thisMachine, server.port}), NetResult::Done);
        ASSERT_EQ(Send(client, joining), NetResult::Done);
    }
    ASSERT_TRUE(Eventually([&] { return LanPlayerCount(server) == 63; }));
    static_cast<void>(Send(clients[0], flood, {.seconds = 1}));

    // A few MB may wait, and the vector grows by doubling.
    constexpr size_t most = 32 << 20;
    const std::lock_guard guard(server.lock);
    for (const auto& connection : server.connections) {
        EXPECT_LT(connection->outgoing.capacity(), most);
    }
}

// As on a slow line, while a picture of a megabyte is on its way.
TEST(LanSessions, KeepPlayersWhoReadSlowly) {
    LanSession server;
    server.machine = thisMachine;
    server.port = 0;
    ASSERT_TRUE(StartLanSession(server, std::nullopt));
    Socket client;
    ASSERT_EQ(ConnectStream(client, {thisMachine, server.port}), NetResult::Done);
    std::vector<uint8_t> joining;
    AppendLanFrame(joining, {.type = LanType::Join});
    ASSERT_EQ(Send(client, joining), NetResult::Done);
    ASSERT_TRUE(Eventually([&] { return LanPlayerCount(server) == 2; }));
    {
        const std::lock_guard guard(server.lock);
        const int fewBytes = 1 << 15; // for the system to take at once
        const int sender = server.connections.at(0)->socket.Handle();
        ASSERT_EQ(setsockopt(sender, SOL_SOCKET, SO_SNDBUF, &fewBytes, sizeof fewBytes), 0);
        ASSERT_EQ(setsockopt(client.Handle(), SOL_SOCKET, SO_RCVBUF, &fewBytes, sizeof fewBytes),
                  0);
    }
    const std::vector<uint8_t> piece(longestLanData);
    const auto unsent = [&] {
        const std::lock_guard guard(server.lock);
        const LanConnection& connection = *server.connections.at(0);
        return connection.outgoing.size() - connection.sentBytes;
    };
    while (unsent() < (1 << 20)) { // what the system has taken doesn't count
        ASSERT_TRUE(LanSendToAll(server, piece, "me"));
        std::this_thread::sleep_for(std::chrono::microseconds(100));
    }

    constexpr double rest = 2; // of the time in which it has to read
    {
        const std::lock_guard guard(server.lock);
        server.connections.at(0)->movedTime -= lanPatience - rest;
    }
    std::vector<uint8_t> bytes(10000);
    const size_t before = unsent();
    while (unsent() == before) {
        size_t read = 0;
        ASSERT_EQ(Receive(client, bytes, read, {.seconds = rest}), NetResult::Done);
    }
    std::this_thread::sleep_for(std::chrono::duration<double>(rest + 0.5));
    EXPECT_EQ(LanPlayerCount(server), 2);
}

TEST(LanSessions, FailInTimeWithoutAServer) {
    LanSession client;
    client.machine = thisMachine;
    client.port = 1; // nobody listens there
    ASSERT_TRUE(StartLanSession(client, "127.0.0.1"));
    EXPECT_TRUE(Eventually([&] { return StateOfLan(client) == LanState::Failed; }));
    EXPECT_FALSE(IsLanReady(client));
}

TEST(LanDiscovery, SeveralListenersHearAServerOnThisMachine) {
    LanDiscovery announcer;
    announcer.machine = thisMachine + 76;
    announcer.port = ListenForStreams({thisMachine, 0})->LocalAddress().port; // games use the other
    announcer.sessionName = "Arena of the North";
    std::array<LanDiscovery, 3> listeners;
    for (LanDiscovery& listener : listeners) {
        listener.port = announcer.port;
        ASSERT_TRUE(StartLanDiscovery(listener, LanDiscoveryMode::Listen));
    }
    ASSERT_TRUE(StartLanDiscovery(announcer, LanDiscoveryMode::Announce));
    for (LanDiscovery& listener : listeners) {
        const auto isHeard = [&] {
            const std::lock_guard guard(listener.lock);
            return std::ranges::any_of(listener.heard, [](const LanServerHeard& server) {
                return server.address == "127.0.0.77" && server.name == "Arena of the No";
            });
        };
        EXPECT_TRUE(Eventually(isHeard));
    }
}
