#include "engine/runtime/lan/lan_control.h"

#include <algorithm>

#include "platform/system/machine.h"

namespace {

constexpr size_t mostEvents = 64;
constexpr size_t longestAddress = 127;
constexpr double nameRequestSeconds = 0.02;
constexpr double greetingSeconds = 1; // until a new player has found the others of a mesh

std::vector<uint8_t> Ints(std::initializer_list<int32_t> values) {
    std::vector<uint8_t> bytes;
    for (const int32_t value : values) {
        AppendLanInt(bytes, value);
    }
    return bytes;
}

void AddEvent(LanSession& session, int event) {
    if (session.events.size() < mostEvents) {
        session.events.push_back(event);
    }
}

bool IsPlayer(const LanSession& session, int index) {
    return index >= 0 && index < session.playerCount;
}

std::string AddressIn(const LanMessage& message, size_t position = 0) {
    return LanTextAt(message.data, position).substr(0, longestAddress);
}

void SendAddressTable(LanSession& session) {
    for (int i = 0; i < session.playerCount; i++) {
        std::vector<uint8_t> data = Ints({i});
        AppendLanText(data, session.players[i].address);
        LanQueueToAll(session, LanType::AddressEntry, data);
    }
}

// Those behind the player move down by one, wherever they are named.
void RemovePlayer(LanSession& session, int player) {
    session.players.erase(session.players.begin() + player);
    session.players.emplace_back();
    session.playerCount = std::max(session.playerCount - 1, 1);
    const auto moveDown = [&](int& index) { index -= index > player ? 1 : 0; };
    moveDown(session.myIndex);
    for (const auto& connection : session.connections) {
        moveDown(connection->remoteIndex);
    }
    std::erase_if(session.dials, [&](const LanDial& dial) {
        return dial.purpose == LanDial::Peer && dial.player == player;
    });
    for (LanDial& dial : session.dials) {
        moveDown(dial.player);
    }
}

void RemoveConnection(LanSession& session, const LanConnection& connection) {
    std::erase_if(session.connections, [&](const auto& c) { return c.get() == &connection; });
}

void ForgetWhoIsKnown(LanSession& session) {
    for (LanPlayerEntry& player : session.players) {
        player.known = false;
    }
}

void AwaitNames(LanSession& session) {
    for (LanPlayerEntry& player : session.players) {
        player.nameEndTime = ClockSeconds() + session.joinPatience;
    }
}

// A new server tells the others to go on when all are there.
void FinishRejoining(LanSession& session) {
    const auto rejoined =
        std::ranges::count_if(session.connections, [](const auto& c) { return c->hasRejoined; });
    if (session.rejoinEndTime > 0 && rejoined >= session.playerCount - 1) {
        session.rejoinEndTime = 0;
        session.ready = true;
        LanQueueToAll(session, LanType::SessionReady);
        SendAddressTable(session);
    }
}

// In a mesh they find each other, while the server already tells all to go on.
void AwaitNewPlayers(LanSession& session) {
    session.meetingEndTime = session.meshMode ? ClockSeconds() + lanPatience : 0;
}

// Or don't wait for them any longer.
bool HaveAllNames(const LanSession& session) {
    return std::all_of(session.players.begin(), session.players.begin() + session.playerCount,
                       [now = ClockSeconds()](const LanPlayerEntry& player) {
                           return player.hasName || now > player.nameEndTime;
                       });
}

bool WaitsForNoName(const LanSession& session) {
    return !session.ready && session.rejoinEndTime == 0 && HaveAllNames(session);
}

void LetAllGoOn(LanSession& session) {
    session.ready = true;
    LanQueueToAll(session, LanType::SessionReady);
}

// `saidGoodbye`: in a mesh all have heard it.
void TellOfRemovedPlayer(LanSession& session, int player, bool saidGoodbye) {
    if (!session.meshMode || !saidGoodbye) {
        LanQueueToAll(session, LanType::PlayerRemoved, Ints({player}));
    }
    LanQueueToAll(session, LanType::PlayerCount, Ints({session.playerCount}));
    SendAddressTable(session);
    FinishRejoining(session);
    // Those who are left may have waited for the name of this player only.
    if (WaitsForNoName(session)) {
        LetAllGoOn(session);
    }
}

// ---- The server's role goes to player 1, whose address this is.

void TakeOver(LanSession& session, const std::string& address) {
    if (LanConnection* server = ConnectionOfPlayer(session, 0)) {
        RemoveConnection(session, *server);
    }
    RemovePlayer(session, 0);
    session.isServer = true;
    AwaitNames(session);
    ForgetWhoIsKnown(session);
    session.players[0].address = address;
    session.players[0].known = true;
    const double end = ClockSeconds() + lanPatience;
    session.rejoinEndTime = end;
    if (session.meshMode) {
        LanQueueToAll(session, LanType::PlayerCount, Ints({session.playerCount}));
    } else {
        session.ready = false;
        session.connections.clear();
        session.listenEndTime = end; // the old server may still have the port
    }
    AddEvent(session, becameServer);
    FinishRejoining(session);
}

void MoveToServer(LanSession& session, const std::string& address) {
    if (LanConnection* server = ConnectionOfPlayer(session, 0)) {
        RemoveConnection(session, *server);
    }
    RemovePlayer(session, 0);
    AddEvent(session, movedToServer);
    ForgetWhoIsKnown(session);
    session.players[0].address = address;
    session.ready = false;
    if (session.meshMode) {
        if (LanConnection* server = ConnectionOfPlayer(session, 0)) {
            LanQueueMessage(session, *server, LanType::Rejoined);
        }
    } else {
        session.connections.clear();
        session.rejoining = {.purpose = LanDial::Rejoin,
                             .address = address,
                             .endTime = ClockSeconds() + lanPatience};
        session.dials = {*session.rejoining};
    }
}

void LoseServer(LanSession& session) {
    if (!session.indexAssigned || session.playerCount < 2) {
        session.state = LanState::Failed; // it was still joining
        session.ready = false;
        session.connections.clear();
        return;
    }
    if (session.rejoining && ClockSeconds() < session.rejoining->endTime) {
        session.dials = {*session.rejoining}; // it has met the old server's end
        return;
    }
    const std::string successor = session.players[1].address;
    if (session.myIndex == 1) {
        TakeOver(session, successor);
    } else {
        MoveToServer(session, successor);
    }
}

// ---- Players come and go

void LetPlayerIn(LanSession& session, LanConnection& connection) {
    if (connection.remoteIndex >= 0) {
        return;
    }
    if (session.playerCount >= mostLanPlayers) {
        RemoveConnection(session, connection);
        return;
    }
    for (LanPlayerEntry& other : session.players) {
        other.lostTime = other.lostTime > 0 ? ClockSeconds() : 0; // not before this one is settled
    }
    const int player = session.playerCount;
    std::vector<LanPeer> peers;
    for (const auto& other : session.connections) {
        if (other->remoteIndex > 0) {
            peers.push_back({other->peerText, other->remoteIndex});
        }
    }
    connection.remoteIndex = player;
    connection.hasRejoined = true;
    session.players[player] = {.known = true,
                               .address = connection.peerText,
                               .nameEndTime = ClockSeconds() + session.joinPatience};
    session.ready = false;
    LanQueueMessage(session, connection, LanType::AssignIndex, Ints({player, session.myIndex}));
    LanQueueToAll(session, LanType::PlayerCount, Ints({player + 1}));
    if (session.meshMode) {
        std::vector<uint8_t> list;
        AppendLanPeerList(list, peers);
        LanQueueMessage(session, connection, LanType::PeerList, list);
    }
    session.playerCount++;
    SendAddressTable(session);
}

// A node that is a player already: another one of a mesh, or one that follows the server's role.
void LetNodeIn(LanSession& session, LanConnection& connection, const LanMessage& message) {
    const int theirs = LanIntAt(message.data, 4).value_or(-1);
    if (connection.remoteIndex >= 0) {
        return;
    }
    // In a mesh the server's word of the new player may still be on its way.
    const int highest = session.meshMode ? mostLanPlayers : session.playerCount;
    // The number 0 would make it this node's server.
    if (theirs <= 0 || theirs >= highest || theirs == session.myIndex ||
        ConnectionOfPlayer(session, theirs) != nullptr) {
        RemoveConnection(session, connection);
        return;
    }
    connection.remoteIndex = theirs;
    session.players[theirs].known = true;
    session.players[theirs].address = connection.peerText;
    LanQueueMessage(session, connection, LanType::AssignIndex, Ints({theirs, session.myIndex}));
}

void LetPlayerGo(LanSession& session, LanConnection& connection) {
    const int player = connection.remoteIndex;
    RemoveConnection(session, connection);
    if (player < 0) {
        return; // it had not joined
    }
    if (session.isServer) {
        AddEvent(session, player);
        RemovePlayer(session, player);
        TellOfRemovedPlayer(session, player, true);
        return;
    }
    // In a mesh all hear it from the player, and the server's new count may have come before.
    const int count = session.playerCount;
    RemovePlayer(session, player);
    if (ConnectionOfPlayer(session, 0) != nullptr) {
        session.playerCount = count;
    }
    for (const auto& other : session.connections) {
        if (other->remoteIndex >= 0) {
            session.players[other->remoteIndex].address = other->peerText;
        }
    }
    session.players[session.myIndex].address = session.hostText;
}

void AnswerNameRequest(LanSession& session, LanConnection& connection) {
    if (!HaveAllNames(session) || session.rejoinEndTime > 0) {
        return; // it asks again
    }
    for (int i = session.playerCount - 1; i >= 0; i--) {
        if (i != connection.remoteIndex) {
            // Other versions ask again as long as they know a name that is "UNKNOWN".
            const LanPlayerEntry& player = session.players[i];
            LanQueueMessage(session, connection, LanType::PlayerName, Ints({i}),
                            player.hasName ? player.name : "");
        }
    }
    LanQueueToAll(session, LanType::SessionReady);
    SendAddressTable(session);
    session.ready = true;
}

void NamePlayer(LanSession& session, int player, const LanName& name) {
    if (player >= 0 && player < mostLanPlayers) {
        session.players[player].name = TextOfLanName(name);
        session.players[player].hasName = session.players[player].known = true;
    }
}

// ---- Messages to the server. Whatever number a client gives as its own, the connection says who
// it is: its number may just have changed.

void HandleClientMessage(LanSession& session, LanConnection& connection,
                         const LanMessage& message) {
    const std::string name = TextOfLanName(message.name);
    const int player = connection.remoteIndex;
    switch (message.type) {
        case LanType::Join:
            LetPlayerIn(session, connection);
            return;
        case LanType::Introduce:
            LetNodeIn(session, connection, message);
            return;
        case LanType::Leave:
            LetPlayerGo(session, connection);
            return;
        default:
            break;
    }
    if (player < 0) {
        return; // the rest is for players
    }
    switch (message.type) {
        case LanType::RelayToAll:
            LanQueueToAll(session, LanType::Data, message.data, name, &connection);
            TakeLanData(session.incoming, message.data, {&connection, name});
            break;
        case LanType::RelayToPlayer:
            if (const auto target = LanIntAt(message.data, 0)) {
                if (LanConnection* other = ConnectionOfPlayer(session, *target)) {
                    LanQueueMessage(session, *other, LanType::Data,
                                    std::span(message.data).subspan(4), name);
                }
            }
            break;
        case LanType::PlayerName:
            NamePlayer(session, player, message.name);
            LanQueueToAll(session, LanType::PlayerName, Ints({player}), name, &connection);
            break;
        case LanType::NameRequest:
            AnswerNameRequest(session, connection);
            break;
        case LanType::Synchronised:
            session.players[player].known = true;
            LanQueueToAll(session, LanType::Synchronised, Ints({player}), {}, &connection);
            LanQueueMessage(session, connection, LanType::Synchronised, Ints({session.myIndex}));
            break;
        case LanType::Rejoined:
            connection.hasRejoined = true;
            FinishRejoining(session);
            break;
        default:
            break;
    }
}

// ---- Messages from the server

void HandleServerMessage(LanSession& session, const LanMessage& message) {
    const int value = LanIntAt(message.data, 0).value_or(-1);
    switch (message.type) {
        case LanType::TakeOver:
            if (session.indexAssigned) {
                TakeOver(session, AddressIn(message));
            }
            break;
        case LanType::MoveToServer:
            if (session.indexAssigned) {
                MoveToServer(session, AddressIn(message));
            }
            break;
        case LanType::AssignIndex:
            if (value > 0 && value < mostLanPlayers) {
                AwaitNewPlayers(session);
                session.myIndex = value;
                session.indexAssigned = true;
                session.state = LanState::Open;
                session.rejoining.reset();
                session.playerCount = std::max(session.playerCount, value + 1);
            }
            break;
        case LanType::PlayerName:
            NamePlayer(session, value, message.name);
            break;
        case LanType::PlayerCount:
            if (value > 0 && value <= mostLanPlayers) {
                // Somebody new has yet to be named. When one has gone all others can go on.
                if (value > session.playerCount) {
                    session.ready = false;
                    AwaitNewPlayers(session);
                    for (int i = session.playerCount; i < value; i++) {
                        session.players[i].isUnreachable = false;
                    }
                }
                session.playerCount = value;
            }
            break;
        case LanType::PeerList:
            // Those who died aren't in the list, but keep their numbers.
            for (int i = 1; i < session.playerCount; i++) {
                session.players[i].isUnreachable = i != session.myIndex;
            }
            for (const LanPeer& peer : ReadLanPeerList(message.data)) {
                if (IsPlayer(session, peer.player)) {
                    session.players[peer.player].isUnreachable = false;
                }
                const bool isDialled = std::ranges::any_of(
                    session.dials, [&](const LanDial& dial) { return dial.player == peer.player; });
                if (session.meshMode && peer.player > 0 && peer.player < mostLanPlayers &&
                    !isDialled && ConnectionOfPlayer(session, peer.player) == nullptr) {
                    session.dials.push_back(
                        {.purpose = LanDial::Peer, .address = peer.address, .player = peer.player});
                }
            }
            session.players[session.myIndex].known = true;
            break;
        case LanType::SessionReady:
            session.ready = session.indexAssigned;
            break;
        case LanType::Synchronised:
            if (IsPlayer(session, value)) {
                session.players[value].known = true;
            }
            break;
        case LanType::PlayerRemoved:
            if (IsPlayer(session, value) && value != 0 && value != session.myIndex) {
                if (const LanConnection* peer = ConnectionOfPlayer(session, value)) {
                    RemoveConnection(session, *peer);
                }
                RemovePlayer(session, value);
            }
            break;
        case LanType::AddressEntry:
            if (value >= 0 && value < mostLanPlayers) {
                session.players[value].address = AddressIn(message, 4);
            }
            break;
        default:
            break;
    }
}

// ---- Messages between the clients of a mesh

void HandlePeerMessage(LanSession& session, LanConnection& connection, const LanMessage& message) {
    if (message.type == LanType::Introduce) {
        LetNodeIn(session, connection, message);
    } else if (message.type == LanType::Leave) {
        LetPlayerGo(session, connection);
    } else if (message.type == LanType::Rejoined) {
        connection.hasRejoined = true; // it knows already that this node becomes the server
    }
}

} // namespace

void LanQueueMessage(LanSession&, LanConnection& connection, LanType type,
                     std::span<const uint8_t> data, std::string_view name) {
    if (connection.outgoing.empty()) {
        connection.movedTime = ClockSeconds();
    }
    AppendLanFrame(connection.outgoing,
                   {.type = type, .name = LanNameOf(name), .data = {data.begin(), data.end()}});
}

void LanQueueToAll(LanSession& session, LanType type, std::span<const uint8_t> data,
                   std::string_view name, const LanConnection* except) {
    for (const auto& connection : session.connections) {
        if (connection.get() != except && connection->remoteIndex >= 0) {
            LanQueueMessage(session, *connection, type, data, name);
        }
    }
}

LanConnection* ConnectionOfPlayer(LanSession& session, int player) {
    const auto found = std::ranges::find_if(
        session.connections, [&](const auto& c) { return c->remoteIndex == player; });
    return player >= 0 && found != session.connections.end() ? found->get() : nullptr;
}

void HandleLanMessage(LanSession& session, LanConnection& connection, const LanMessage& message) {
    if (message.type == LanType::Data || message.type == LanType::DirectData) {
        if (connection.remoteIndex >= 0) {
            TakeLanData(session.incoming, message.data, {&connection, TextOfLanName(message.name)});
        }
    } else if (session.isServer) {
        HandleClientMessage(session, connection, message);
    } else if (connection.remoteIndex == 0) {
        HandleServerMessage(session, message);
    } else {
        HandlePeerMessage(session, connection, message);
    }
}

void LoseLanConnection(LanSession& session, LanConnection& connection) {
    const int player = connection.remoteIndex;
    if (!session.lossDetection || session.meshMode) {
        // One node of a mesh can't know whether the others still have that player. But all wait
        // for the name of who was joining.
        if (session.isServer && player > 0 && !session.players[player].hasName) {
            session.players[player].lostTime = ClockSeconds();
        }
        if (player >= 0) {
            session.players[player].isUnreachable = true;
        }
        RemoveConnection(session, connection);
    } else if (session.isServer) {
        LetPlayerGo(session, connection);
    } else {
        RemoveConnection(session, connection);
        LoseServer(session);
    }
}

void GreetLanPeer(LanSession& session, LanConnection& connection, const LanDial& dial) {
    connection.remoteIndex = dial.player;
    if (dial.purpose == LanDial::Join) {
        std::vector<uint8_t> address;
        AppendLanText(address, session.hostText);
        LanQueueMessage(session, connection, LanType::Join, address);
        return;
    }
    const bool isRejoining = dial.purpose == LanDial::Rejoin;
    LanQueueMessage(session, connection, LanType::Introduce,
                    Ints({isRejoining ? -1 : dial.player, session.myIndex}));
    if (isRejoining) {
        // The new server may not have heard the name yet, and without it nobody else could join.
        LanQueueMessage(session, connection, LanType::PlayerName, Ints({session.myIndex}),
                        session.players[session.myIndex].name);
        LanQueueMessage(session, connection, LanType::Rejoined);
    }
}

void GiveUpLanDial(LanSession& session, const LanDial& dial) {
    if (dial.purpose == LanDial::Peer) {
        session.players[dial.player].isUnreachable = true;
    } else {
        LoseServer(session);
    }
}

void RemoveAbsentPlayers(LanSession& session) {
    for (int i = session.playerCount - 1; i > 0; i--) {
        if (ConnectionOfPlayer(session, i) == nullptr) {
            AddEvent(session, i);
            RemovePlayer(session, i);
            TellOfRemovedPlayer(session, i, false);
        }
    }
}

void KeepLanHouse(LanSession& session, double now) {
    if (session.meetingEndTime > 0 && now > session.meetingEndTime) {
        session.meetingEndTime = 0;
        for (int i = 0; i < session.playerCount; i++) {
            session.players[i].isUnreachable = ConnectionOfPlayer(session, i) == nullptr;
        }
    }
    if (session.isServer) {
        // Who joins asks for the names, and then all go on. One that was lost before never asks.
        if (!WaitsForNoName(session)) {
            session.unaskedTime = now;
        } else if (now > session.unaskedTime + greetingSeconds) {
            LetAllGoOn(session);
        }
        // Not at once: a new player tells the others its number, which may be another one then.
        for (int i = session.playerCount - 1; i > 0; i--) {
            const double lost = session.players[i].lostTime;
            if (lost > 0 && now > lost + greetingSeconds) {
                AddEvent(session, i);
                RemovePlayer(session, i);
                TellOfRemovedPlayer(session, i, false);
            }
        }
        if (session.rejoinEndTime > 0 && now > session.rejoinEndTime) {
            // Who has not come by now does not come any more.
            RemoveAbsentPlayers(session);
            for (const auto& connection : session.connections) {
                connection->hasRejoined = true;
            }
            FinishRejoining(session);
        }
        return;
    }
    LanConnection* server = ConnectionOfPlayer(session, 0);
    if (server == nullptr || !session.indexAssigned) {
        return;
    }
    const auto players = std::span(session.players).first(session.playerCount);
    if (!HaveAllNames(session) && now > session.requestTime) {
        session.requestTime = now + nameRequestSeconds;
        LanQueueMessage(session, *server, LanType::NameRequest);
    }
    if (session.ready && std::ranges::none_of(players, &LanPlayerEntry::known)) {
        session.players[session.myIndex].known = true;
        LanQueueMessage(session, *server, LanType::Synchronised, Ints({session.myIndex}));
    }
}
