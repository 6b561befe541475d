#pragma once

// What scripts send each other: named values, and large blocks in pieces. The data of a message:
//
//   i32 kind | i32 count | 16 bytes name with a zero | up to 2048 bytes

#include <cstdint>
#include <deque>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

enum class LanKind : int32_t {
    Int = 0,
    Float = 1,
    IntArray = 2,
    FloatArray = 3,
    Text = 4,
    Structures = 5,
    LargePiece = 6, // count: its bytes; fewer than a whole piece ends the block
    LargeStart = 7, // count: bytes of the block
};

constexpr size_t lanPieceSize = 2048; // the most that a record carries
constexpr size_t largestLanBlock = 256 << 20;

struct LanRecord {
    LanKind kind = LanKind::Int;
    int32_t count = 0;
    std::string name; // up to 15 characters are sent
    std::vector<uint8_t> data;
};

std::vector<uint8_t> WriteLanRecord(const LanRecord& record);
std::optional<LanRecord> ReadLanRecord(std::span<const uint8_t> bytes);

// Blocks of several players may arrive at the same time. A server that hands them on is one
// connection for all of them, so only the names of the frames tell its clients whose a piece is.
struct LanSender {
    const void* connection = nullptr;
    std::string name;

    bool operator==(const LanSender&) const = default;
};

struct LanBlock {
    LanSender sender;
    size_t size = 0; // of the whole block
    std::vector<uint8_t> bytes;
};

// The records that no script has asked for yet. When there are too many the oldest go.
struct LanInbox {
    std::deque<LanRecord> records;
    size_t recordBytes = 0;

    std::deque<LanBlock> arriving;    // in the order in which they began
    std::deque<LanBlock> blocks;      // the last whole one of each player, until its size is asked
    std::vector<uint8_t> largeBuffer; // the one whose size was asked for last
};

void TakeLanData(LanInbox& inbox, std::span<const uint8_t> data, const LanSender& sender = {});
// The size of the next whole block, which largeBuffer then holds. No value: there is none.
std::optional<size_t> TakeLanBlock(LanInbox& inbox);
// The oldest of this kind and name.
std::optional<LanRecord> TakeLanRecord(LanInbox& inbox, LanKind kind, std::string_view name);
