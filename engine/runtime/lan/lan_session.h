#pragma once

// Games on several machines that play together. One opens a session as its server, the others join
// it; then each can send small messages to one player or to all.
//
// Players have numbers: the server 0, the others in the order in which they came. When one goes,
// those behind move down by one, for everybody. When the server goes, player 1 takes its place.
//
// In relay mode each client is connected with the server, which hands on what they send. In mesh
// mode every node is connected with every other.
//
//     LanSession session;
//     session.port = 1111;
//     if (StartLanSession(session, "192.168.1.2")) { ... }
//
// A thread of the session moves the messages. `lock` guards all that stands behind it in the
// record; the functions below take it themselves.

#include <deque>
#include <limits>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

#include "engine/runtime/lan/lan_frames.h"
#include "engine/runtime/lan/lan_inbox.h"
#include "platform/jobs/jobs.h"
#include "platform/net/sockets.h"

constexpr int mostLanPlayers = 64;

struct LanPlayerEntry {
    std::string name = "UNKNOWN";
    bool hasName = false;
    bool known = false; // it has spoken since the session was last put together
    std::string address;
    bool isUnreachable = false; // in a mesh: this node waits for no connection with it
    // Until when a server waits for its name.
    double nameEndTime = std::numeric_limits<double>::infinity();
    double lostTime = 0; // the server of a mesh: of who went while joining; 0: is there
};

struct LanConnection {
    Socket socket;
    std::string peerText;     // the address of the other end
    int remoteIndex = -1;     // the player there; -1: has not joined yet
    bool hasRejoined = false; // after the server's role went to another
    LanFrameReader received;
    std::vector<uint8_t> outgoing; // waits to be sent, from sentBytes on
    size_t sentBytes = 0;
    double movedTime = 0;  // when enough of it had gone last
    size_t movedBytes = 0; // since then
    double openedTime = 0;
    double keepAliveTime = 0; // of the next one
};

// A connection that this node is about to make.
struct LanDial {
    enum Purpose { Join, Rejoin, Peer } purpose = Join;
    std::string address;
    int player = 0;
    double endTime = 0, nextTime = 0;
};

enum class LanState { Closed, Joining, Open, Failed };

struct LanSession {
    // Set before the start.
    uint16_t port = 1111; // 0: a server's system picks one, which then stands here
    bool meshMode = false;
    uint32_t machine = 0;     // the only address of this machine to use; 0: all of its networks
    double joinPatience = 15; // seconds that all wait for the name of a new player at most

    std::mutex lock;
    LanState state = LanState::Closed;
    bool ready = false;
    bool isServer = false;
    bool indexAssigned = false;
    bool lossDetection = true; // off while this node leaves
    int myIndex = 0;
    int playerCount = 0;
    std::vector<LanPlayerEntry> players;
    std::string hostText; // this node's own address
    std::vector<std::unique_ptr<LanConnection>> connections;
    std::deque<int> events; // not yet read; see LanEvent
    LanInbox incoming;

    // Of the thread.
    std::optional<Socket> listenSocket;
    double listenEndTime = 0;  // until when it tries to listen; 0: it need not
    double rejoinEndTime = 0;  // until when a new server waits for the others; 0: it doesn't
    double meetingEndTime = 0; // until when a mesh waits for new players to connect; 0: it doesn't
    double requestTime = 0;    // of the next name request
    double unaskedTime = 0;    // the server: when it last had a reason to wait for a name request
    std::optional<LanDial> rejoining; // a client that the new server has not greeted yet
    std::vector<LanDial> dials;
    NetWaker waker, stopWaker;
    Job thread;

    ~LanSession();
};

// Other events are the numbers of players who left; only the server gets those.
enum LanEvent { becameServer = 666, movedToServer = 555 };

// Opens a session as its server, or joins the one at this address. True: it is open, or the client
// is joining; its state then becomes Open or Failed.
[[nodiscard]] bool StartLanSession(LanSession& session, std::optional<std::string> serverAddress);
// Tells the others, and waits shortly until they have been told.
void LeaveLanSession(LanSession& session);
void CloseLanSession(LanSession& session);

// False: a client has no number yet.
[[nodiscard]] bool LanAnnounceName(LanSession& session, std::string_view name);

// False: so much waits to be sent already that the caller should try again later.
[[nodiscard]] bool LanSendToPlayer(LanSession& session, int player, std::span<const uint8_t> data,
                                   std::string_view name);
[[nodiscard]] bool LanSendToAll(LanSession& session, std::span<const uint8_t> data,
                                std::string_view name);

LanState StateOfLan(LanSession& session);
bool IsLanReady(LanSession& session);
bool HasLanOutput(LanSession& session); // waiting to be sent
int LanPlayerCount(LanSession& session);
// "127.0.0.1" when there is no such player.
std::string GetPlayerAddress(LanSession& session, int player);
std::optional<int> TakeLanEvent(LanSession& session);
