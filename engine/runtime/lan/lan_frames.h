#pragma once

// What the nodes of a session send each other over TCP. All numbers are little-endian:
//
//   i16 length L, 0 to 8192 | i16 type | 8 bytes name | L bytes data
//
// Between two frames may stand -666 as an i16 alone: the sender is still there.

#include <array>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

constexpr size_t longestLanData = 8192;

// The data of each type; "text" ends with a zero. All but the data types steer the session.
enum class LanType : int16_t {
    Join = 1,           // to the server: the client's address as a text
    RelayToAll = 2,     // to the server: data for everybody
    TakeOver = 3,       // from the leaving server to its successor: its address as a text
    Leave = 4,          // nothing
    MoveToServer = 5,   // from the leaving server to the others: the successor's address as a text
    Introduce = 6,      // your index, or -1: keep it; my index
    AssignIndex = 7,    // your index, my index
    PlayerName = 8,     // player; the frame's name is that player's
    PlayerCount = 9,    // the new count
    NameRequest = 10,   // nothing
    RelayToPlayer = 11, // to the server: player, data for that player
    PeerList = 12,      // see AddPeerList
    DirectData = 13,    // data, from node to node
    SessionReady = 14,  // nothing
    Synchronised = 15,  // player
    PlayerRemoved = 16, // player; those behind move down by one
    Rejoined = 17,      // nothing
    Data = 19,          // data, from or to the server
    AddressEntry = 20,  // player, its address as a text
};

using LanName = std::array<char, 8>; // ends with a zero only when it is shorter

struct LanMessage {
    LanType type = LanType::Data;
    LanName name = {};
    std::vector<uint8_t> data; // at most longestLanData bytes
};

LanName LanNameOf(std::string_view text);
std::string TextOfLanName(const LanName& name);

void AppendLanInt(std::vector<uint8_t>& bytes, int32_t value);
void AppendLanText(std::vector<uint8_t>& bytes, std::string_view text); // and a zero
// No value: the bytes end before.
std::optional<int32_t> LanIntAt(std::span<const uint8_t> bytes, size_t position);
// Up to the next zero or the end.
std::string LanTextAt(std::span<const uint8_t> bytes, size_t position);

void AppendLanFrame(std::vector<uint8_t>& bytes, const LanMessage& message);
void AppendLanKeepAlive(std::vector<uint8_t>& bytes);

// Puts frames together from the pieces in which they arrive.
struct LanFrameReader {
    std::vector<uint8_t> bytes; // received and not yet read, from position on
    size_t position = 0;
};

enum class LanRead {
    Frame,
    Incomplete, // the rest has yet to come
    Damaged     // nothing behind can be read any more
};

void AddLanBytes(LanFrameReader& reader, std::span<const uint8_t> received);
[[nodiscard]] LanRead ReadLanFrame(LanFrameReader& reader, LanMessage& message);

// ---- The peer list: i32 count, 64 addresses of 16 bytes, 64 i32 with their players. Count is one
// more than the list has peers.

struct LanPeer {
    std::string address;
    int player = 0;
};

void AppendLanPeerList(std::vector<uint8_t>& bytes, std::span<const LanPeer> peers);
std::vector<LanPeer> ReadLanPeerList(std::span<const uint8_t> bytes); // empty: damaged
