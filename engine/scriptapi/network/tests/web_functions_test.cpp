// A web server of this test, on this machine, answers the script.

#include <numeric>

#include "engine/game/network_access.h"
#include "engine/game/run_shares.h"
#include "engine/scriptapi/testing/tests/test_game.h"
#include "platform/jobs/jobs.h"
#include "platform/net/sockets.h"
#include "platform/net/web.h"

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

// Gives each caller the next of its answers in small pieces, and keeps what they asked.
class WebServer {
public:
    explicit WebServer(std::vector<std::string> answers)
        : listener(*ListenForStreams({thisMachine, 0})), answers(std::move(answers)) {
        thread = StartThread([this](JobControl&) { Serve(); });
    }
    std::string Address() const {
        return "127.0.0.1:" + std::to_string(listener.LocalAddress().port);
    }
    const std::vector<std::string>& Requests() {
        thread.Join();
        return requests;
    }

private:
    void Serve() {
        constexpr NetLimit limit = {.seconds = 10};
        for (std::string_view answer : answers) {
            Socket socket;
            NetAddress peer;
            if (AcceptStream(listener, socket, peer, limit) != NetResult::Done) {
                return;
            }
            std::string& request = requests.emplace_back();
            while (request.find("\r\n\r\n") == std::string::npos) {
                uint8_t bytes[1000];
                size_t received = 0;
                if (Receive(socket, bytes, received, limit) != NetResult::Done) {
                    return;
                }
                request.append(bytes, bytes + received);
            }
            while (!answer.empty()) {
                const std::string_view piece = answer.substr(0, 100);
                const auto* bytes = reinterpret_cast<const uint8_t*>(piece.data());
                static_cast<void>(Send(socket, {bytes, piece.size()}, limit));
                answer.remove_prefix(piece.size());
            }
            FinishStream(socket, limit);
        }
    }

    Socket listener;
    std::vector<std::string> answers, requests;
    Job thread;
};

} // namespace

TEST(WebFunctions, AskTheLobby) {
    WebServer server({"HTTP/1.0 200 OK\r\n\r\nBRACKFEN\n1.2.3.4\n\nalice of Norwich\nbob\n",
                      "HTTP/1.0 200 OK\r\n\r\n"});
    TestGame game;
    SessionShare<NetworkAccess>(game.session).lobbyAddress = server.Address();
    EXPECT_THAT(game.Run(R"(LOGi(webRegisterJoin("my name\r\n&", "lines", 8));
                            LOG(lines);
                            webPublicIP("lines");
                            LOG(lines);
                            LOGi(webUnregister("x", "lines", 8));)",
                         "string lines[100];"),
                ElementsAre("2", "alice o", "1.2.3.4", "0"));
    EXPECT_THAT(server.Requests()[0],
                HasSubstr("/party/party.php?SETIP=1&GETIPS=1&DELIP=0&CREATE=0&NAME=my%20name"));
    EXPECT_THAT(server.Requests()[1], HasSubstr("DELIP=1&CREATE=0&NAME=x "));
}

TEST(WebFunctions, FailWithoutALobbyOrAServer) {
    TestGame game;
    EXPECT_THAT(game.Run(R"(LOGi(webRegisterCreate("me", "lines", 8));
                            LOGi(webUpdateInfo("lines", 8));
                            LOGi(webRequest("127.0.0.1:1", "page", "", "key", "lines", 8));
                            LOGi(webRequestBasic("127.0.0.1:1", "text", "key", "lines", 8));
                            LOGi(webRequest("file:///etc", "hostname", "", "key", "lines", 8));)",
                         "string lines[100];"),
                ElementsAre("-1", "-1", "-1", "-1", "-1"));
}

TEST(WebFunctions, FindKeysInHeadersToo) {
    WebServer server({"HTTP/1.0 200 OK\r\nConnection: close\r\n\r\nfirst\nsecond"});
    TestGame game;
    EXPECT_THAT(
        game.Run("LOGi(webRequest(\"" + server.Address() +
                     "\", \"page\", \"\", \"Connection: close\", \"lines\", 8)); LOG(lines);",
                 "string lines[100];"),
        ElementsAre("2", "first"));
}

TEST(WebFunctions, SendTextsAsTheyAre) {
    WebServer server({"HTTP/1.0 200 OK\r\nContent-Length: 9\r\n\r\nkey\na\nb c"});
    TestGame game;
    const std::string call = "LOGi(webRequestBasic(\"" + server.Address() +
                             "\", request, \"key\", \"lines\", 8)); LOG(lines);";
    EXPECT_THAT(game.Run("sprintf(request, \"POST /x HTTP/1.0%c%c%c%c\", 13, 10, 13, 10);" + call,
                         "string lines[100]; string request[100];"),
                ElementsAre("2", "a"));
    EXPECT_EQ(server.Requests()[0], "POST /x HTTP/1.0\r\n\r\n");
}

// It takes the connection, and says nothing.
TEST(WebFunctions, GiveUpSilentServers) {
    const Socket silent = *ListenForStreams({thisMachine, 0});
    const std::string address = "127.0.0.1:" + std::to_string(silent.LocalAddress().port);
    EXPECT_FALSE(GetWebPage(WebAddress(address, "file"), {.seconds = 0, .silentSeconds = 1}));
}

TEST(WebFunctions, DownloadWholeFilesOnly) {
    std::string file(300000, ' ');
    std::iota(file.begin(), file.end(), '\0');
    const std::string ok = "HTTP/1.0 200 OK\r\n";
    WebServer server({ok + "Content-Length: 300000\r\n\r\n" + file, ok + "\r\n" + file,
                      ok + "Content-Length: 400000\r\n\r\n" + file,
                      "HTTP/1.0 404 Not Found\r\nContent-Length: 4\r\n\r\nGone",
                      "HTTP/1.0 302 Found\r\nLocation: file:///etc/hostname\r\n\r\n"});
    TestGame game;
    std::string calls;
    for (int i = 0; i < 5; i++) {
        calls += "LOGi(downloadWEBFile(\"" + server.Address() + "\", \"a file\", \"data\"));";
    }
    EXPECT_THAT(game.Run(calls + "LOGi(downloadWEBFile(\"127.0.0.1\", \"x\", \"missing\"));",
                         "string data[4];"),
                ElementsAre("300000", "-1", "-1", "-1", "-1", "-1"));
    EXPECT_THAT(server.Requests()[0], HasSubstr("GET /a%20file HTTP"));
}
