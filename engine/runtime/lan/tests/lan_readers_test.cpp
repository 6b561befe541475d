#include <gmock/gmock.h>

#include "engine/runtime/lan/lan_discovery.h"
#include "engine/runtime/lan/lan_frames.h"
#include "engine/runtime/lan/lan_inbox.h"
#include "engine/runtime/lan/web_replies.h"

using testing::ElementsAre;

namespace {

std::vector<uint8_t> BytesOfText(std::string_view text) {
    return {text.begin(), text.end()};
}

LanRecord TextRecord(std::string name, std::string_view text) {
    return {LanKind::Text, static_cast<int32_t>(text.size()), std::move(name), BytesOfText(text)};
}

} // namespace

TEST(LanFrames, ArriveByteByByteAmongKeepAlives) {
    std::vector<uint8_t> bytes;
    AppendLanKeepAlive(bytes);
    AppendLanFrame(bytes, {.type = LanType::SessionReady});
    AppendLanKeepAlive(bytes);
    AppendLanFrame(bytes, {LanType::Data, LanNameOf("longer than 8"), {1, 2, 3}});
    EXPECT_EQ(bytes.size(), 2 + 12 + 2 + 15);

    LanFrameReader reader;
    LanMessage message;
    std::vector<LanType> types;
    for (const uint8_t byte : bytes) {
        AddLanBytes(reader, std::span(&byte, 1));
        const LanRead read = ReadLanFrame(reader, message);
        ASSERT_NE(read, LanRead::Damaged);
        if (read == LanRead::Frame) {
            types.push_back(message.type);
        }
    }
    EXPECT_THAT(types, ElementsAre(LanType::SessionReady, LanType::Data));
    EXPECT_EQ(TextOfLanName(message.name), "longer t");
    EXPECT_THAT(message.data, ElementsAre(1, 2, 3));
}

TEST(LanFrames, RefuseImpossibleLengths) {
    for (const int length : {-1, 8193, -32768}) {
        const auto value = static_cast<uint16_t>(length);
        LanFrameReader reader;
        AddLanBytes(reader, std::vector<uint8_t>{static_cast<uint8_t>(value),
                                                 static_cast<uint8_t>(value >> 8)});
        LanMessage message;
        EXPECT_EQ(ReadLanFrame(reader, message), LanRead::Damaged) << length;
    }
}

TEST(LanInbox, FindsRecordsByKindAndWholeName) {
    LanInbox inbox;
    TakeLanData(inbox, WriteLanRecord(TextRecord("pos", "first")));
    TakeLanData(inbox, WriteLanRecord(TextRecord("pos", "second")));
    TakeLanData(inbox, std::vector<uint8_t>(23)); // cut
    EXPECT_FALSE(TakeLanRecord(inbox, LanKind::Text, "po"));
    EXPECT_FALSE(TakeLanRecord(inbox, LanKind::Text, "posx"));
    EXPECT_FALSE(TakeLanRecord(inbox, LanKind::Int, "pos"));
    EXPECT_EQ(TakeLanRecord(inbox, LanKind::Text, "pos")->data, BytesOfText("first"));
    EXPECT_EQ(TakeLanRecord(inbox, LanKind::Text, "pos")->data, BytesOfText("second"));
    EXPECT_EQ(inbox.recordBytes, 0);
}

TEST(LanInbox, KeepsOnlyWholeBlocks) {
    const auto piece = [](int count, size_t size) {
        return WriteLanRecord({LanKind::LargePiece, count, "LARGE", std::vector<uint8_t>(size)});
    };
    const auto start = [](int size) {
        return WriteLanRecord({LanKind::LargeStart, size, "LARGEINIT", {}});
    };
    struct Case {
        const char* name;
        std::vector<std::vector<uint8_t>> data;
        int size; // -1: no block
    };
    const std::vector<Case> cases = {
        {"two pieces", {start(2100), piece(2048, 2048), piece(52, 2048)}, 2100},
        {"an empty last piece", {start(2048), piece(2048, 2048), piece(0, 2048)}, 2048},
        {"no start", {piece(10, 10)}, -1},
        {"more than announced", {start(5), piece(10, 10)}, -1},
        {"less than announced", {start(50), piece(10, 10)}, -1},
        {"a piece without its bytes", {start(10), piece(10, 3)}, -1},
        {"negative sizes", {start(-1), piece(-1, 10)}, -1},
        {"a size beyond all memory", {start(INT32_MAX), piece(10, 10)}, -1},
    };
    for (const Case& c : cases) {
        SCOPED_TRACE(c.name);
        LanInbox inbox;
        for (const auto& data : c.data) {
            TakeLanData(inbox, data);
        }
        const auto size = TakeLanBlock(inbox);
        EXPECT_EQ(size ? static_cast<int>(*size) : -1, c.size);
    }
}

// Pieces of equal size, so that a mixed block would seem whole.
TEST(LanInbox, KeepsTheBlocksOfSeveralPlayersApart) {
    LanInbox inbox;
    const int connections[2] = {};
    const LanSender senders[] = {
        {&connections[0], "A"}, {&connections[0], "B"}, {&connections[1], "A"}};
    for (const int size : {-1, 2048, 10}) {
        for (int i = 0; i < 3; i++) {
            const std::vector<uint8_t> data(std::max(size, 0), static_cast<uint8_t>('a' + i));
            TakeLanData(inbox,
                        WriteLanRecord(size < 0 ? LanRecord{LanKind::LargeStart, 2058, "", {}}
                                                : LanRecord{LanKind::LargePiece, size, "", data}),
                        senders[i]);
        }
    }
    for (int i = 0; i < 3; i++) {
        EXPECT_EQ(TakeLanBlock(inbox), 2058);
        EXPECT_EQ(inbox.largeBuffer, std::vector<uint8_t>(2058, static_cast<uint8_t>('a' + i)));
    }
    EXPECT_FALSE(TakeLanBlock(inbox));
}

TEST(LanDiscovery, ReadsWhatItWrites) {
    EXPECT_EQ(WriteLanAnnouncement(unnamedLanSession).size(), 4);
    EXPECT_EQ(ReadLanAnnouncement(WriteLanAnnouncement(unnamedLanSession)), unnamedLanSession);
    EXPECT_EQ(WriteLanAnnouncement("Arena").size(), 20);
    EXPECT_EQ(ReadLanAnnouncement(WriteLanAnnouncement("Arena")), "Arena");
    EXPECT_FALSE(ReadLanAnnouncement({}));
    EXPECT_FALSE(ReadLanAnnouncement(BytesOfText("other")));
}

TEST(WebReplies, GiveTheLinesBehindTheMarker) {
    const std::string reply = "HTTP/1.0 200 OK\r\n\r\nBRACKFEN\n1.2.3.4\r\n\r\nalice\nbob";
    const LobbyReply lobby = ParseLobbyReply(reply, "BRACKFEN");
    EXPECT_EQ(lobby.publicAddress, "1.2.3.4");
    EXPECT_THAT(lobby.lines, ElementsAre("alice", "bob"));
    EXPECT_THAT(ParseMarkedReply(reply, "BRACKFEN"), ElementsAre("1.2.3.4", "alice", "bob"));
    EXPECT_THAT(ParseMarkedReply(reply, "BRACK"), ElementsAre());
    EXPECT_FALSE(ParseLobbyReply("alice\nbob", "BRACKFEN").hasAddress);
}
