#include "platform/net/sockets.h"

#include <arpa/inet.h>
#include <netdb.h>
#include <netinet/tcp.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <sys/socket.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <climits>
#include <cmath>
#include <memory>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include "platform/basics/convert.h"
#include "platform/system/machine.h"

namespace {

sockaddr_in ToSystem(const NetAddress& address) {
    sockaddr_in result{};
    result.sin_family = AF_INET;
    result.sin_addr.s_addr = htonl(address.machine);
    result.sin_port = htons(address.port);
    return result;
}

NetAddress FromSystem(const sockaddr_in& address) {
    return {ntohl(address.sin_addr.s_addr), ntohs(address.sin_port)};
}

// All sockets are non-blocking: the waits are ours.
Socket Open(int type) {
    return Socket(socket(AF_INET, type | SOCK_NONBLOCK | SOCK_CLOEXEC, 0));
}

void SetOption(const Socket& socket, int level, int option, int value = 1) {
    setsockopt(socket.Handle(), level, option, &value, sizeof(value));
}

bool Bind(const Socket& socket, const NetAddress& address) {
    const sockaddr_in own = ToSystem(address);
    return bind(socket.Handle(), reinterpret_cast<const sockaddr*>(&own), sizeof(own)) == 0;
}

// A limit whose time runs from its making, however many waits a call takes.
struct Deadline {
    explicit Deadline(const NetLimit& limit)
        : waker(limit.waker), end(limit.seconds < 0 ? INFINITY : ClockSeconds() + limit.seconds) {}

    const NetWaker* waker;
    double end;
};

// Waits for the events that the entries name. The last entry is free for the waker.
NetResult WaitUntil(const Deadline& deadline, std::span<pollfd> entries) {
    pollfd& waker = entries.back();
    waker = {deadline.waker ? deadline.waker->Handle() : -1, POLLIN, 0};
    int count = 0;
    do {
        const double milliseconds = std::ceil((deadline.end - ClockSeconds()) * 1000);
        const int wait = std::isinf(deadline.end) ? -1 : TruncateToRange(milliseconds, 0, INT_MAX);
        count = poll(entries.data(), entries.size(), wait);
    } while (count < 0 && errno == EINTR);
    if (count < 0) {
        return NetResult::Failed;
    }
    return waker.revents != 0 ? NetResult::Woken
           : count > 0        ? NetResult::Done
                              : NetResult::TimedOut;
}

// Repeats the attempt, which gives a negative number and errno, as long as it would have to wait.
template <typename Attempt>
NetResult WhenReady(const Socket& socket, short events, const Deadline& deadline, Attempt attempt) {
    while (attempt() < 0) {
        if (errno != EAGAIN && errno != EWOULDBLOCK && errno != EINTR) {
            return errno == ECONNRESET || errno == EPIPE ? NetResult::Closed : NetResult::Failed;
        }
        pollfd entries[2] = {{socket.Handle(), events, 0}};
        const NetResult wait = WaitUntil(deadline, entries);
        if (wait != NetResult::Done) {
            return wait;
        }
    }
    return NetResult::Done;
}

std::optional<NetAddress> LookUpMachine(const std::string& name, uint16_t port) {
    addrinfo wanted{};
    wanted.ai_family = AF_INET;
    wanted.ai_socktype = SOCK_STREAM;
    addrinfo* found = nullptr;
    if (name.empty() || getaddrinfo(name.c_str(), nullptr, &wanted, &found) != 0) {
        return std::nullopt;
    }
    const NetAddress address = FromSystem(*reinterpret_cast<const sockaddr_in*>(found->ai_addr));
    freeaddrinfo(found);
    return NetAddress{address.machine, port};
}

} // namespace

std::optional<NetAddress> FindMachine(std::string_view name, uint16_t port, const NetLimit& limit) {
    struct LookUp {
        std::optional<NetAddress> address;
        NetWaker done;
    };
    // The system can't be told to stop. What nobody waits for any more ends by itself.
    const auto lookUp = std::make_shared<LookUp>();
    std::thread([lookUp, name = std::string(name), port] {
        lookUp->address = LookUpMachine(name, port);
        lookUp->done.Wake();
    }).detach();
    pollfd entries[2] = {{lookUp->done.Handle(), POLLIN, 0}};
    if (WaitUntil(Deadline(limit), entries) != NetResult::Done) {
        return std::nullopt;
    }
    lookUp->done.Clear();
    return lookUp->address;
}

NetWaker::NetWaker() : handle(eventfd(0, EFD_CLOEXEC | EFD_NONBLOCK)) {}

NetWaker::~NetWaker() {
    close(handle);
}

void NetWaker::Wake() {
    eventfd_write(handle, 1);
}

void NetWaker::Clear() {
    eventfd_t count = 0;
    eventfd_read(handle, &count);
}

Socket::Socket(Socket&& other) noexcept : handle(std::exchange(other.handle, -1)) {}

Socket& Socket::operator=(Socket&& other) noexcept {
    std::swap(handle, other.handle);
    return *this;
}

Socket::~Socket() {
    if (handle >= 0) {
        close(handle);
    }
}

NetAddress Socket::LocalAddress() const {
    sockaddr_in address{};
    socklen_t size = sizeof(address);
    getsockname(handle, reinterpret_cast<sockaddr*>(&address), &size);
    return FromSystem(address);
}

NetResult ConnectStream(Socket& socket, const NetAddress& address, const NetLimit& limit,
                        uint32_t ownMachine) {
    const Deadline deadline(limit);
    Socket connection = Open(SOCK_STREAM);
    SetOption(connection, IPPROTO_TCP, TCP_NODELAY);
    if (ownMachine != 0) {
        // Else the port that the system picks could not be listened to for a minute.
        SetOption(connection, SOL_SOCKET, SO_REUSEADDR);
        SetOption(connection, IPPROTO_IP, IP_BIND_ADDRESS_NO_PORT);
        if (!Bind(connection, {ownMachine, 0})) {
            return NetResult::Failed;
        }
    }
    const sockaddr_in target = ToSystem(address);
    if (connect(connection.Handle(), reinterpret_cast<const sockaddr*>(&target), sizeof(target))) {
        if (errno != EINPROGRESS) {
            return NetResult::Failed;
        }
        pollfd entries[2] = {{connection.Handle(), POLLOUT, 0}};
        const NetResult wait = WaitUntil(deadline, entries);
        if (wait != NetResult::Done) {
            return wait;
        }
        int error = 0;
        socklen_t size = sizeof(error);
        getsockopt(connection.Handle(), SOL_SOCKET, SO_ERROR, &error, &size);
        if (error != 0) {
            return NetResult::Failed;
        }
    }
    socket = std::move(connection);
    return NetResult::Done;
}

std::optional<Socket> ListenForStreams(const NetAddress& address) {
    Socket listener = Open(SOCK_STREAM);
    SetOption(listener, SOL_SOCKET, SO_REUSEADDR); // the port is free again right after a run
    if (!Bind(listener, address) || listen(listener.Handle(), SOMAXCONN) != 0) {
        return std::nullopt;
    }
    return listener;
}

NetResult AcceptStream(const Socket& listener, Socket& connection, NetAddress& peer,
                       const NetLimit& limit) {
    sockaddr_in address{};
    Socket accepted;
    const NetResult result = WhenReady(listener, POLLIN, Deadline(limit), [&] {
        socklen_t size = sizeof(address);
        accepted = Socket(accept4(listener.Handle(), reinterpret_cast<sockaddr*>(&address), &size,
                                  SOCK_NONBLOCK | SOCK_CLOEXEC));
        if (!accepted.IsOpen() && errno == ECONNABORTED) {
            errno = EAGAIN; // that one has given up: wait for the next
        }
        return accepted.Handle();
    });
    if (result == NetResult::Done) {
        SetOption(accepted, IPPROTO_TCP, TCP_NODELAY);
        connection = std::move(accepted);
        peer = FromSystem(address);
    }
    return result;
}

void LimitSilence(const Socket& socket, double seconds) {
    SetOption(socket, IPPROTO_TCP, TCP_USER_TIMEOUT, static_cast<int>(seconds * 1000));
}

NetResult Send(const Socket& socket, std::span<const uint8_t> bytes, const NetLimit& limit) {
    const Deadline deadline(limit);
    while (!bytes.empty()) {
        ssize_t sent = 0;
        const NetResult result = WhenReady(socket, POLLOUT, deadline, [&] {
            return sent = send(socket.Handle(), bytes.data(), bytes.size(), MSG_NOSIGNAL);
        });
        if (result != NetResult::Done) {
            return result;
        }
        bytes = bytes.subspan(static_cast<size_t>(sent));
    }
    return NetResult::Done;
}

NetResult SendSome(const Socket& socket, std::span<const uint8_t> bytes, size_t& sent) {
    ssize_t gone = 0;
    const NetResult result = WhenReady(socket, POLLOUT, Deadline({.seconds = 0}), [&] {
        return gone = send(socket.Handle(), bytes.data(), bytes.size(), MSG_NOSIGNAL);
    });
    sent = static_cast<size_t>(std::max<ssize_t>(gone, 0));
    return result;
}

NetResult Receive(const Socket& socket, std::span<uint8_t> bytes, size_t& received,
                  const NetLimit& limit) {
    ssize_t got = 0;
    const NetResult result = WhenReady(socket, POLLIN, Deadline(limit), [&] {
        return got = recv(socket.Handle(), bytes.data(), bytes.size(), 0);
    });
    received = static_cast<size_t>(std::max<ssize_t>(got, 0));
    return result == NetResult::Done && got == 0 && !bytes.empty() ? NetResult::Closed : result;
}

void FinishStream(Socket& socket, const NetLimit& limit) {
    shutdown(socket.Handle(), SHUT_WR);
    const Deadline deadline(limit);
    uint8_t ignored[4096];
    ssize_t got = 1;
    while (got > 0 && ClockSeconds() < deadline.end) {
        const NetResult result = WhenReady(socket, POLLIN, deadline, [&] {
            return got = recv(socket.Handle(), ignored, sizeof(ignored), 0);
        });
        if (result != NetResult::Done) {
            break;
        }
    }
    socket = Socket();
}

std::optional<Socket> OpenDatagrams(const NetAddress& address) {
    Socket socket = Open(SOCK_DGRAM);
    SetOption(socket, SOL_SOCKET, SO_BROADCAST);
    return Bind(socket, address) ? std::optional(std::move(socket)) : std::nullopt;
}

std::optional<Socket> OpenSharedDatagrams(const NetAddress& address) {
    Socket socket = Open(SOCK_DGRAM);
    SetOption(socket, SOL_SOCKET, SO_BROADCAST);
    SetOption(socket, SOL_SOCKET, SO_REUSEADDR);
    return Bind(socket, address) ? std::optional(std::move(socket)) : std::nullopt;
}

NetResult SendTo(const Socket& socket, const NetAddress& target, std::span<const uint8_t> bytes) {
    const sockaddr_in address = ToSystem(target);
    const ssize_t sent = sendto(socket.Handle(), bytes.data(), bytes.size(), MSG_NOSIGNAL,
                                reinterpret_cast<const sockaddr*>(&address), sizeof(address));
    return sent == static_cast<ssize_t>(bytes.size()) ? NetResult::Done : NetResult::Failed;
}

NetResult ReceiveFrom(const Socket& socket, std::span<uint8_t> bytes, size_t& received,
                      NetAddress& sender, const NetLimit& limit) {
    sockaddr_in address{};
    ssize_t got = 0;
    const NetResult result = WhenReady(socket, POLLIN, Deadline(limit), [&] {
        socklen_t size = sizeof(address);
        return got = recvfrom(socket.Handle(), bytes.data(), bytes.size(), 0,
                              reinterpret_cast<sockaddr*>(&address), &size);
    });
    if (result == NetResult::Done) {
        received = static_cast<size_t>(got);
        sender = FromSystem(address);
    }
    return result;
}

NetResult WaitForAny(std::span<NetWait> waits, const NetLimit& limit) {
    std::vector<pollfd> entries;
    for (const NetWait& wait : waits) {
        const auto events =
            static_cast<short>((wait.toReceive ? POLLIN : 0) | (wait.toSend ? POLLOUT : 0));
        entries.push_back({wait.socket ? wait.socket->Handle() : -1, events, 0});
    }
    entries.push_back({});
    const NetResult result = WaitUntil(Deadline(limit), entries);
    for (size_t i = 0; i < waits.size(); i++) {
        waits[i].ready = entries[i].revents != 0;
    }
    return result;
}
