#include "engine/runtime/lan/lan_session.h"

#include <algorithm>
#include <chrono>
#include <thread>

#include "engine/runtime/lan/lan_addresses.h"
#include "engine/runtime/lan/lan_control.h"
#include "platform/system/machine.h"

namespace {

constexpr double keepAliveSeconds = 0.1;
constexpr double retrySeconds = 0.02;
constexpr double dialSeconds = 2; // for one attempt of several
constexpr double leaveSeconds = 1;
constexpr size_t mostUnsentBytes = 4 << 20; // for one connection
// Of more than this some has to go while lanPatience lasts, or all would soon wait for one.
constexpr size_t manyUnsentBytes = mostUnsentBytes / 2, fewestMovedBytes = 256 << 10;
constexpr size_t readSize = 65536;

size_t UnsentBytes(const LanConnection& connection) {
    return connection.outgoing.size() - connection.sentBytes;
}

bool HasUnsentBytes(const LanSession& session) {
    return std::ranges::any_of(session.connections,
                               [](const auto& c) { return UnsentBytes(*c) > 0; });
}

// A server that can't hand on fast enough stops reading for a while. Its clients never do, so they
// can't wait for each other.
bool IsOverloaded(const LanSession& session) {
    return session.isServer && std::ranges::any_of(session.connections, [](const auto& c) {
               return UnsentBytes(*c) > mostUnsentBytes;
           });
}

bool IsOpen(const LanSession& session, const LanConnection* connection) {
    return std::ranges::any_of(session.connections,
                               [&](const auto& c) { return c.get() == connection; });
}

bool OpenListener(LanSession& session) {
    session.listenSocket = ListenForStreams({session.machine, session.port});
    if (session.listenSocket) {
        session.port = session.listenSocket->LocalAddress().port;
    }
    return session.listenSocket.has_value();
}

LanConnection& AddConnection(LanSession& session, Socket socket, std::string peerText) {
    session.connections.push_back(std::make_unique<LanConnection>());
    LanConnection& connection = *session.connections.back();
    connection.socket = std::move(socket);
    connection.peerText = std::move(peerText);
    connection.openedTime = ClockSeconds();
    LimitSilence(connection.socket, lanPatience);
    return connection;
}

// ---- One round of the thread

// Called without the lock: only the thread changes the dials.
void DialNext(LanSession& session) {
    const double now = ClockSeconds();
    const auto due = std::ranges::find_if(
        session.dials, [&](const LanDial& dial) { return dial.nextTime <= now; });
    if (due == session.dials.end()) {
        return;
    }
    const NetLimit limit = {due->purpose == LanDial::Join ? lanPatience : dialSeconds,
                            &session.stopWaker};
    const auto target = FindMachine(due->address, session.port, limit);
    Socket socket;
    const bool isConnected =
        target && ConnectStream(socket, *target, limit, session.machine) == NetResult::Done;
    const std::lock_guard guard(session.lock);
    const LanDial dial = *due;
    if (isConnected) {
        session.dials.erase(due);
        GreetLanPeer(session, AddConnection(session, std::move(socket), dial.address), dial);
    } else if (ClockSeconds() > dial.endTime) {
        session.dials.erase(due);
        GiveUpLanDial(session, dial);
    } else {
        due->nextTime = ClockSeconds() + retrySeconds; // the new server may not listen yet
    }
}

void WaitForWork(LanSession& session) {
    std::vector<NetWait> waits;
    double seconds = keepAliveSeconds;
    {
        const std::lock_guard guard(session.lock);
        const bool isFull = IsOverloaded(session);
        for (const auto& connection : session.connections) {
            waits.push_back({.socket = &connection->socket,
                             .toReceive = !isFull,
                             .toSend = UnsentBytes(*connection) > 0});
        }
        if (session.listenSocket) {
            waits.push_back({.socket = &*session.listenSocket});
        }
        const bool isSettled = session.dials.empty() && session.listenEndTime == 0 &&
                               (session.ready || session.isServer);
        seconds = isSettled ? keepAliveSeconds : retrySeconds / 4;
    }
    if (WaitForAny(waits, {seconds, &session.waker}) == NetResult::Woken) {
        session.waker.Clear();
    }
}

// False: the connection is lost.
bool SendWaiting(LanConnection& connection, double now) {
    if (UnsentBytes(connection) == 0 && now > connection.keepAliveTime) {
        connection.keepAliveTime = now + keepAliveSeconds;
        connection.movedTime = now;
        AppendLanKeepAlive(connection.outgoing);
    }
    while (UnsentBytes(connection) > 0) {
        size_t sent = 0;
        const auto rest =
            std::span<const uint8_t>(connection.outgoing).subspan(connection.sentBytes);
        const NetResult result = SendSome(connection.socket, rest, sent);
        if (result == NetResult::TimedOut) {
            // The rest moves to the front now and then, so that the memory stays small.
            if (connection.sentBytes > mostUnsentBytes) {
                connection.outgoing.erase(
                    connection.outgoing.begin(),
                    connection.outgoing.begin() + static_cast<ptrdiff_t>(connection.sentBytes));
                connection.sentBytes = 0;
            }
            return now - connection.movedTime < lanPatience;
        }
        if (result != NetResult::Done) {
            return false;
        }
        connection.sentBytes += sent;
        connection.movedBytes += sent;
        if (connection.movedBytes >= fewestMovedBytes ||
            UnsentBytes(connection) < manyUnsentBytes) {
            connection.movedBytes = 0;
            connection.movedTime = now;
        }
    }
    connection.outgoing.clear();
    connection.sentBytes = connection.movedBytes = 0;
    return true;
}

void AcceptNodes(LanSession& session) {
    Socket socket;
    NetAddress peer;
    while (session.listenSocket &&
           AcceptStream(*session.listenSocket, socket, peer, {.seconds = 0}) == NetResult::Done) {
        if (session.connections.size() + 1 < mostLanPlayers) {
            // Others can't reach a player of this machine by the address that only it knows.
            const bool isOwn = peer.machine == thisMachine && session.machine == 0;
            AddConnection(session, std::move(socket), isOwn ? session.hostText : MachineText(peer));
        }
        socket = Socket();
    }
}

// Handles what has come, until a server has to wait for others: a short request can have a long
// answer for everybody. Frame: there may be more.
LanRead HandleFrames(LanSession& session, LanConnection& connection) {
    LanMessage message;
    LanRead read = LanRead::Frame;
    while (read == LanRead::Frame && IsOpen(session, &connection) && !IsOverloaded(session)) {
        read = ReadLanFrame(connection.received, message);
        if (read == LanRead::Frame) {
            HandleLanMessage(session, connection, message);
        }
    }
    return read;
}

// False: the connection is lost. It may also have ended meanwhile.
bool ReceiveFrames(LanSession& session, LanConnection& connection) {
    NetResult result = NetResult::Done;
    LanRead read = HandleFrames(session, connection);
    if (read == LanRead::Incomplete) {
        std::vector<uint8_t> bytes(readSize);
        size_t received = 0;
        result = Receive(connection.socket, bytes, received, {.seconds = 0});
        AddLanBytes(connection.received, std::span(bytes).first(received));
        read = HandleFrames(session, connection);
    }
    return read == LanRead::Frame || (read == LanRead::Incomplete &&
                                      (result == NetResult::Done || result == NetResult::TimedOut));
}

// Somebody has connected and doesn't say who he is.
bool IsStranger(const LanConnection& connection, double now) {
    return connection.remoteIndex < 0 && now - connection.openedTime > lanPatience;
}

void MoveMessages(LanSession& session) {
    const std::lock_guard guard(session.lock);
    const double now = ClockSeconds();
    if (session.listenEndTime > 0 && (OpenListener(session) || now > session.listenEndTime)) {
        session.listenEndTime = 0;
    }
    if (!session.lossDetection) {
        session.listenSocket.reset(); // the successor may need the port on this machine
    }
    AcceptNodes(session);
    std::vector<LanConnection*> connections;
    for (const auto& connection : session.connections) {
        connections.push_back(connection.get());
    }
    for (LanConnection* connection : connections) {
        if (IsOpen(session, connection) &&
            (IsStranger(*connection, now) ||
             (!IsOverloaded(session) && !ReceiveFrames(session, *connection)))) {
            LoseLanConnection(session, *connection);
        }
    }
    KeepLanHouse(session, now);
    for (LanConnection* connection : connections) {
        if (IsOpen(session, connection) && !SendWaiting(*connection, now)) {
            LoseLanConnection(session, *connection);
        }
    }
}

void RunLanSession(LanSession& session, const JobControl& control) {
    while (!control.cancelled) {
        DialNext(session);
        WaitForWork(session);
        MoveMessages(session);
    }
}

// Null: there is nobody to send to.
bool SendData(LanSession& session, LanConnection* connection, LanType type,
              std::span<const uint8_t> data, std::string_view name) {
    if (connection == nullptr || data.size() > longestLanData) {
        return true;
    }
    if (UnsentBytes(*connection) > mostUnsentBytes) {
        return false;
    }
    LanQueueMessage(session, *connection, type, data, name);
    session.waker.Wake();
    return true;
}

bool HasMetAll(LanSession& session) {
    for (int i = 0; i < session.playerCount; i++) {
        if (i != session.myIndex && !session.players[i].isUnreachable &&
            ConnectionOfPlayer(session, i) == nullptr) {
            return false;
        }
    }
    return true;
}

} // namespace

LanSession::~LanSession() {
    CloseLanSession(*this);
}

bool StartLanSession(LanSession& session, std::optional<std::string> serverAddress) {
    session.players.assign(mostLanPlayers, {});
    session.hostText = session.machine != 0 ? MachineText({session.machine, 0}) : GetLocalAddress();
    if (session.hostText.empty()) {
        session.hostText = MachineText({thisMachine, 0});
    }
    session.isServer = !serverAddress;
    if ((session.isServer || session.meshMode) && !OpenListener(session)) {
        session.state = LanState::Failed;
        return false;
    }
    if (session.isServer) {
        session.playerCount = 1;
        session.players[0].known = session.ready = true;
        session.players[0].address = session.hostText;
        session.state = LanState::Open;
    } else {
        session.state = LanState::Joining;
        session.dials = {{.purpose = LanDial::Join, .address = *serverAddress}};
    }
    session.thread = StartThread([&session](JobControl& job) { RunLanSession(session, job); });
    return true;
}

void LeaveLanSession(LanSession& session) {
    const double end = ClockSeconds() + leaveSeconds;
    const auto waitUntilSent = [&] {
        session.waker.Wake();
        while (HasLanOutput(session) && ClockSeconds() < end) {
            std::this_thread::sleep_for(std::chrono::milliseconds(1));
        }
    };
    bool isServer = false;
    {
        const std::lock_guard guard(session.lock);
        if (session.state != LanState::Open) {
            return;
        }
        isServer = session.isServer;
        session.lossDetection = false;
        // Player 1 is the successor, but may have died, or not have followed this server yet.
        if (isServer && (session.meshMode || ConnectionOfPlayer(session, 1) == nullptr)) {
            RemoveAbsentPlayers(session);
        }
        const std::string& successor = session.players[1].address;
        std::vector<uint8_t> address;
        AppendLanText(address, successor);
        LanConnection* first = ConnectionOfPlayer(session, isServer ? 1 : 0);
        if (first != nullptr) {
            LanQueueMessage(session, *first, isServer ? LanType::TakeOver : LanType::Leave,
                            isServer ? address : std::vector<uint8_t>());
        }
        if (!isServer && session.meshMode) {
            LanQueueToAll(session, LanType::Leave, {}, {}, first);
        }
    }
    waitUntilSent();
    if (isServer) {
        {
            const std::lock_guard guard(session.lock);
            std::vector<uint8_t> address;
            AppendLanText(address, session.players[1].address);
            LanQueueToAll(session, LanType::MoveToServer, address, {},
                          ConnectionOfPlayer(session, 1));
        }
        waitUntilSent();
    }
}

void CloseLanSession(LanSession& session) {
    if (session.thread.Started()) {
        session.thread.Cancel();
        session.stopWaker.Wake();
        session.waker.Wake();
        session.thread = Job();
        session.stopWaker.Clear();
    }
    for (const auto& connection : session.connections) {
        FinishStream(connection->socket, {.seconds = 0.02});
    }
    session.connections.clear();
    session.listenSocket.reset();
    session.dials.clear();
    session.state = LanState::Closed;
    session.ready = false;
}

bool LanAnnounceName(LanSession& session, std::string_view name) {
    const std::lock_guard guard(session.lock);
    if (!session.isServer && !session.indexAssigned) {
        return false;
    }
    LanPlayerEntry& own = session.players[session.myIndex];
    own.name = name;
    own.hasName = true;
    std::vector<uint8_t> index;
    AppendLanInt(index, session.myIndex);
    if (session.isServer) {
        LanQueueToAll(session, LanType::PlayerName, index, name);
    } else if (LanConnection* server = ConnectionOfPlayer(session, 0)) {
        LanQueueMessage(session, *server, LanType::PlayerName, index, name);
    }
    session.waker.Wake();
    return true;
}

bool LanSendToPlayer(LanSession& session, int player, std::span<const uint8_t> data,
                     std::string_view name) {
    const std::lock_guard guard(session.lock);
    if (session.meshMode) {
        return SendData(session, ConnectionOfPlayer(session, player), LanType::DirectData, data,
                        name);
    }
    if (session.isServer || player == 0) {
        return SendData(session, ConnectionOfPlayer(session, player), LanType::Data, data, name);
    }
    std::vector<uint8_t> addressed;
    AppendLanInt(addressed, player);
    addressed.insert(addressed.end(), data.begin(), data.end());
    return SendData(session, ConnectionOfPlayer(session, 0), LanType::RelayToPlayer, addressed,
                    name);
}

bool LanSendToAll(LanSession& session, std::span<const uint8_t> data, std::string_view name) {
    const std::lock_guard guard(session.lock);
    if (!session.meshMode && !session.isServer) {
        return SendData(session, ConnectionOfPlayer(session, 0), LanType::RelayToAll, data, name);
    }
    // To all or to none, so that nobody gets it twice.
    if (std::ranges::any_of(session.connections,
                            [](const auto& c) { return UnsentBytes(*c) > mostUnsentBytes; })) {
        return false;
    }
    const LanType type = session.meshMode ? LanType::DirectData : LanType::Data;
    for (const auto& connection : session.connections) {
        if (connection->remoteIndex >= 0) {
            static_cast<void>(SendData(session, connection.get(), type, data, name));
        }
    }
    return true;
}

LanState StateOfLan(LanSession& session) {
    const std::lock_guard guard(session.lock);
    return session.state;
}

bool IsLanReady(LanSession& session) {
    const std::lock_guard guard(session.lock);
    return session.ready && (session.meetingEndTime == 0 || HasMetAll(session));
}

bool HasLanOutput(LanSession& session) {
    const std::lock_guard guard(session.lock);
    return HasUnsentBytes(session);
}

int LanPlayerCount(LanSession& session) {
    const std::lock_guard guard(session.lock);
    return session.playerCount;
}

std::string GetPlayerAddress(LanSession& session, int player) {
    const std::lock_guard guard(session.lock);
    return player >= 0 && player < session.playerCount ? session.players[player].address
                                                       : "127.0.0.1";
}

std::optional<int> TakeLanEvent(LanSession& session) {
    const std::lock_guard guard(session.lock);
    if (session.events.empty()) {
        return std::nullopt;
    }
    const int event = session.events.front();
    session.events.pop_front();
    return event;
}
