// Four games in processes of their own find each other, play together, and go on when one leaves
// and when the server's process is killed. All traffic stays on 127.0.0.0/8.

#include <spawn.h>
#include <sys/wait.h>

#include <chrono>
#include <thread>

#include "engine/game/network_access.h"
#include "engine/game/run_shares.h"
#include "engine/scriptapi/testing/tests/test_game.h"
#include "engine/scriptapi/testing/tests/test_network.h"
#include "platform/files/files.h"
#include "platform/net/sockets.h"
#include "platform/system/machine.h"

namespace {

constexpr double longestGame = 60;

// Each step waits for the others; the log says how far the player has come.
constexpr const char* script = R"(
    int step, heard, i, blocks, sum, value;
    string ip[64]; string names[4096]; string block[2000000];

    void OPEN() {
        if (PLAYER == 0) {
            netbroadcastsetname("Arena");
            netbroadcast();
            netserver(PORT);
        } else {
            netbroadcastclient();
        }
    }

    void Greet() {
        value = 1;
        netsend("hello", "value", 1);
        heard = 0;
        step++;
    }

    void Hear(int others) {
        while (netrecv("hello", "value") == 0) { heard += value; }
        if (heard == others) {
            step++;
            LOG("heard");
        }
    }

    void LOOP() {
        if (step == 0) {
            if (PLAYER == 0) { step = 1; }
            if (PLAYER > 0 && netbroadcastgetlistnames("names") > 0) {
                netbroadcastget(ip);
                netconnect(PORT, ip); // again if its session isn't open yet
                step = netok();
            }
        }
        if (step == 1 && netok() == 1 && netnb() == 4) { Greet(); }
        if (step == 2) {
            Hear(3);
            if (step == 3) { // all at the same time
                for (i = 0; i < 2000000; i++) { block[i] = 'a' + PLAYER; }
                netsendlarge(-1, "block", 2000000);
            }
        }
        if (step == 3 && netgetlargesize() == 2000000) {
            netgetlargedata("block", 2000000);
            for (i = 0; i < 1000; i++) { sum += block[i * 2000] == block[0]; }
            blocks++;
        }
        if (step == 3 && blocks == 3) {
            LOGi(sum);
            step = 4;
            if (PLAYER == 3) {
                netwait();
                netclose();
                LOG("done");
            }
        }
        if (step == 4 && PLAYER < 3 && netnb() == 3) {
            LOG("three");
            step = 5;
        }
        if (step == 5) {
            i = netcheck();
            if (i == 666 || i == 555) {
                LOG("new server");
                step = 6;
            }
        }
        if (step == 6 && netok() == 1 && netnb() == 2) { Greet(); }
        if (step == 7) { Hear(1); }
        if (step == 8) {
            netwait();
            LOG("done");
            step = 9;
        }
    })";

std::string LogPath(const std::string& folder, int player) {
    return folder + "/player" + std::to_string(player) + ".txt";
}

// What one of the four processes does.
void PlayGame(int player) {
    const std::string folder = std::getenv("LAN_FOLDER");
    TestGame game;
    NetworkAccess network = TestNetwork(player);
    network.port = static_cast<uint16_t>(std::atoi(std::getenv("LAN_PORT")));
    SessionShare<NetworkAccess>(game.session) = network;
    std::string text = script;
    for (const auto& [word, number] :
         {std::pair{"PLAYER", std::to_string(player)}, {"PORT", std::getenv("LAN_PORT")}}) {
        for (size_t at = 0; (at = text.find(word, at)) != std::string::npos;) {
            text.replace(at, std::strlen(word), number);
        }
    }
    game.Compile(text);
    game.Start();
    const double end = ClockSeconds() + longestGame;
    std::string log;
    while (ClockSeconds() < end && log.find("done") == std::string::npos) {
        game.Frames();
        for (const std::string& line : std::exchange(game.logged, {})) {
            log += line + "\n";
            ASSERT_TRUE(SaveTextFile(LogPath(folder, player), log));
        }
        std::this_thread::sleep_for(std::chrono::milliseconds(2));
    }
    game.Stop();
}

} // namespace

TEST(LanGame, FourProcessesPlayOnWhenPlayersGo) {
    if (const char* player = std::getenv("LAN_PLAYER")) {
        PlayGame(std::atoi(player)); // this process is one of those that are started below
        return;
    }
    const TemporaryFolder folder(testing::TempDir());
    const std::string options[] = {"LAN_FOLDER=" + folder.Path(),
                                   "LAN_PORT=" + std::to_string(TestNetwork().port)};
    std::vector<pid_t> processes;
    for (int i = 0; i < 4; i++) {
        std::vector<std::string> texts = {"test", "--gtest_filter=LanGame.*"};
        std::vector<std::string> variables = {options[0], options[1],
                                              "LAN_PLAYER=" + std::to_string(i)};
        for (char** variable = environ; *variable != nullptr; variable++) {
            variables.emplace_back(*variable);
        }
        std::vector<char*> arguments, environment;
        for (auto& [from, to] : {std::pair{&texts, &arguments}, {&variables, &environment}}) {
            for (std::string& text : *from) {
                to->push_back(text.data());
            }
            to->push_back(nullptr);
        }
        ASSERT_EQ(posix_spawn(&processes.emplace_back(), "/proc/self/exe", nullptr, nullptr,
                              arguments.data(), environment.data()),
                  0);
    }
    const auto logOf = [&](int player) {
        return ReadTextFile(LogPath(folder.Path(), player)).value_or("");
    };
    const double end = ClockSeconds() + longestGame;
    const auto knowsOfLeaver = [&](int player) {
        return logOf(player).find("three") != std::string::npos;
    };
    while (!(knowsOfLeaver(0) && knowsOfLeaver(1) && knowsOfLeaver(2)) && ClockSeconds() < end) {
        std::this_thread::sleep_for(std::chrono::milliseconds(5));
    }
    kill(processes[0], SIGKILL);
    for (const pid_t process : processes) {
        waitpid(process, nullptr, 0);
    }
    EXPECT_EQ(logOf(0), "heard\n3000\nthree\n");
    EXPECT_EQ(logOf(1), "heard\n3000\nthree\nnew server\nheard\ndone\n");
    EXPECT_EQ(logOf(2), "heard\n3000\nthree\nnew server\nheard\ndone\n");
    EXPECT_EQ(logOf(3), "heard\n3000\ndone\n");
}

// Its machine takes the connection, but its game says nothing. Later it must not find a player who
// has given up.
TEST(LanJoining, LeavesASilentServerWhenTheTimeIsOver) {
    const auto listener = ListenForStreams({thisMachine, 0});
    ASSERT_TRUE(listener);
    TestGame game;
    SessionShare<NetworkAccess>(game.session) = {.machine = thisMachine, .patience = 0.1};
    game.Compile("void OPEN() {} void CLOSE() {} void LOOP() { netconnect(" +
                 std::to_string(listener->LocalAddress().port) +
                 ", \"127.0.0.1\"); LOGi(netok() + netnb()); }");
    game.Start();
    for (int time = 0; time < 2; time++) {
        game.Frames();
        Socket socket;
        NetAddress peer;
        ASSERT_EQ(AcceptStream(*listener, socket, peer, {.seconds = 5}), NetResult::Done);
        uint8_t bytes[1000];
        size_t count = 0;
        NetResult result = NetResult::Done;
        while (result == NetResult::Done) {
            result = Receive(socket, bytes, count, {.seconds = 5});
        }
        EXPECT_EQ(result, NetResult::Closed);
    }
    EXPECT_EQ(game.logged, (std::vector<std::string>{"0", "0"}));
}
