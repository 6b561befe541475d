#pragma once

// Talking over the network: streams (TCP) and datagrams (UDP). Every call that waits takes a limit
// and says in its result how it ended; nothing throws, and a broken connection raises no signal.

#include <cstdint>
#include <optional>
#include <span>
#include <string_view>

#include "platform/net/addresses.h"

enum class NetResult {
    Done,
    TimedOut,
    Woken,  // by the limit's waker, while the call waited
    Closed, // by the other end
    Failed
};

// Lets another thread end a wait. It stays awake until it is cleared, so a wake between two waits
// is not lost.
class NetWaker {
public:
    NetWaker();
    NetWaker(const NetWaker&) = delete;
    NetWaker& operator=(const NetWaker&) = delete;
    ~NetWaker();

    void Wake();  // from any thread
    void Clear(); // by the thread that waits

    int Handle() const { return handle; }

private:
    int handle;
};

// How long a call may wait.
struct NetLimit {
    double seconds = -1; // 0: only what can be done at once; below 0: for ever
    const NetWaker* waker = nullptr;
};

// The address of a machine given as "192.168.1.2" or by name. Names are asked for in the network,
// which can take many seconds.
std::optional<NetAddress> FindMachine(std::string_view name, uint16_t port,
                                      const NetLimit& limit = {});

// An open connection, listener or datagram socket; closed when it is destroyed.
class Socket {
public:
    Socket() = default;
    explicit Socket(int handle) : handle(handle) {}
    Socket(Socket&& other) noexcept;
    Socket& operator=(Socket&& other) noexcept;
    ~Socket();

    bool IsOpen() const { return handle >= 0; }
    int Handle() const { return handle; }
    // The address at this end; the port is the one the system picked if none was asked for.
    NetAddress LocalAddress() const;

private:
    int handle = -1;
};

// --- Streams. Small pieces are sent at once, not collected. ---

// The socket is open when the result is Done. The other end sees ownMachine as the caller's
// address; 0: the system picks one of this machine's.
[[nodiscard]] NetResult ConnectStream(Socket& socket, const NetAddress& address,
                                      const NetLimit& limit = {}, uint32_t ownMachine = 0);

// Waits for connections to this address; machine 0 accepts them from every network. No value: the
// port is taken or not allowed.
std::optional<Socket> ListenForStreams(const NetAddress& address);

// Takes the next connection and says whose it is.
[[nodiscard]] NetResult AcceptStream(const Socket& listener, Socket& connection, NetAddress& peer,
                                     const NetLimit& limit = {});

// Has the connection fail when the other machine confirms nothing for so long: else one that was
// switched off is noticed after a quarter of an hour.
void LimitSilence(const Socket& socket, double seconds);

// Sends all of the bytes. With any other result than Done an unknown number of them has gone, so
// the connection is of no more use.
[[nodiscard]] NetResult Send(const Socket& socket, std::span<const uint8_t> bytes,
                             const NetLimit& limit = {});

// Sends what goes at once, and says how many bytes that were.
[[nodiscard]] NetResult SendSome(const Socket& socket, std::span<const uint8_t> bytes,
                                 size_t& sent);

// Waits until something has come and takes what fits; received says how many bytes.
[[nodiscard]] NetResult Receive(const Socket& socket, std::span<uint8_t> bytes, size_t& received,
                                const NetLimit& limit = {});

// Ends a connection so that all that was sent arrives: just closing it can take back the last of
// it. Waits until the other end closes, too.
void FinishStream(Socket& socket, const NetLimit& limit);

// --- Datagrams ---

// May send to whole networks, and hears what is sent to them when it is opened for machine 0. Port
// 0: the system picks one.
std::optional<Socket> OpenDatagrams(const NetAddress& address);

// The same, but several programs of this machine can listen at one port: all of them hear what is
// sent to a whole network.
std::optional<Socket> OpenSharedDatagrams(const NetAddress& address);

[[nodiscard]] NetResult SendTo(const Socket& socket, const NetAddress& target,
                               std::span<const uint8_t> bytes);

// What of the datagram does not fit is lost.
[[nodiscard]] NetResult ReceiveFrom(const Socket& socket, std::span<uint8_t> bytes,
                                    size_t& received, NetAddress& sender,
                                    const NetLimit& limit = {});

// --- Many sockets in one thread ---

struct NetWait {
    const Socket* socket = nullptr;
    bool toReceive = true, toSend = false; // what it shall be ready for; accepting is receiving
    bool ready = false;                    // or it was closed
};

// Waits until at least one is ready. Marks all that are, also when the waker ends the wait.
[[nodiscard]] NetResult WaitForAny(std::span<NetWait> waits, const NetLimit& limit = {});
