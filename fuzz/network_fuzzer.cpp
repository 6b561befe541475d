// What other machines send: frames of a session with the records in them, announcements of servers,
// and answers of web servers.

#include <cstdlib>

#include "engine/runtime/lan/lan_control.h"
#include "engine/runtime/lan/lan_discovery.h"
#include "engine/runtime/lan/web_replies.h"
#include "platform/net/web.h"

namespace {

// Two connections, the first of which says all this. Nothing is sent or dialled.
void PlayFrames(std::span<const uint8_t> bytes, bool isServer, bool meshMode) {
    LanSession session;
    session.isServer = isServer;
    session.meshMode = meshMode;
    session.players.resize(mostLanPlayers);
    session.playerCount = isServer ? 1 : 3;
    session.myIndex = isServer ? 0 : 1;
    session.indexAssigned = true;
    for (const int player : {isServer ? -1 : 0, isServer ? -1 : 2}) {
        session.connections.push_back(std::make_unique<LanConnection>());
        session.connections.back()->remoteIndex = player;
    }
    LanFrameReader reader;
    LanMessage message;
    // In two pieces, so that frames are cut.
    for (const auto piece : {bytes.first(bytes.size() / 2), bytes.subspan(bytes.size() / 2)}) {
        AddLanBytes(reader, piece);
        while (ReadLanFrame(reader, message) == LanRead::Frame) {
            if (session.connections.empty()) {
                return;
            }
            HandleLanMessage(session, *session.connections[0], message);
            KeepLanHouse(session, 1e12);
            if (session.playerCount < 1 || session.playerCount > mostLanPlayers ||
                session.players.size() != mostLanPlayers || session.myIndex < 0 ||
                session.myIndex >= mostLanPlayers) {
                std::abort();
            }
        }
    }
}

} // namespace

extern "C" int LLVMFuzzerTestOneInput(const uint8_t* data, size_t size) {
    if (size == 0) {
        return 0;
    }
    const std::span<const uint8_t> bytes(data + 1, size - 1);
    const std::string text(bytes.begin(), bytes.end());
    switch (data[0] % 8) {
        case 0:
            static_cast<void>(ReadLanAnnouncement(bytes));
            break;
        case 1:
            static_cast<void>(ParseLobbyReply(text, "B"));
            static_cast<void>(ParseMarkedReply(text, "B"));
            static_cast<void>(IsWholeWebReply(text));
        static_cast<void>(ReadOfferedVersion(text));
            break;
        case 2:
        case 3: {
            LanInbox inbox;
            for (size_t start = 0; start < bytes.size(); start += 40) {
                TakeLanData(inbox,
                            bytes.subspan(start, std::min<size_t>(40, bytes.size() - start)));
            }
            static_cast<void>(TakeLanRecord(inbox, LanKind::Int, ""));
            break;
        }
        default:
            PlayFrames(bytes, (data[0] & 1) != 0, (data[0] & 2) != 0);
    }
    return 0;
}
