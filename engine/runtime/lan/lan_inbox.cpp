#include "engine/runtime/lan/lan_inbox.h"

#include <algorithm>

#include "engine/runtime/lan/lan_frames.h"

namespace {

constexpr size_t nameSize = 16, recordHeader = 8 + nameSize;
constexpr size_t mostRecordBytes = 64 << 20;

size_t SizeOf(const LanRecord& record) {
    return sizeof record + record.name.size() + record.data.size();
}

// The oldest go: their senders may have left.
void LimitBlocks(std::deque<LanBlock>& blocks) {
    constexpr size_t mostBlocks = 64;
    size_t bytes = 0;
    for (const LanBlock& block : blocks) {
        bytes += block.bytes.size();
    }
    while (blocks.size() > mostBlocks || (blocks.size() > 1 && bytes > largestLanBlock)) {
        bytes -= blocks.front().bytes.size();
        blocks.pop_front();
    }
}

void RemoveBlockOf(std::deque<LanBlock>& blocks, const LanSender& sender) {
    std::erase_if(blocks, [&](const LanBlock& block) { return block.sender == sender; });
}

void StartLargeBlock(LanInbox& inbox, const LanSender& sender, int32_t size) {
    RemoveBlockOf(inbox.arriving, sender);
    if (size >= 0 && static_cast<size_t>(size) <= largestLanBlock) {
        inbox.arriving.push_back({.sender = sender, .size = static_cast<size_t>(size)});
        LimitBlocks(inbox.arriving);
    }
}

void AddLargePiece(LanInbox& inbox, const LanSender& sender, const LanRecord& piece) {
    const auto count = static_cast<size_t>(std::max(piece.count, 0));
    const auto block = std::ranges::find(inbox.arriving, sender, &LanBlock::sender);
    if (block == inbox.arriving.end() || count > piece.data.size() ||
        count > block->size - block->bytes.size()) {
        return;
    }
    block->bytes.insert(block->bytes.end(), piece.data.begin(),
                        piece.data.begin() + static_cast<ptrdiff_t>(count));
    if (count == lanPieceSize) {
        LimitBlocks(inbox.arriving);
        return;
    }
    if (block->bytes.size() == block->size) {
        RemoveBlockOf(inbox.blocks, sender);
        inbox.blocks.push_back(std::move(*block));
        LimitBlocks(inbox.blocks);
    }
    inbox.arriving.erase(block);
}

} // namespace

std::vector<uint8_t> WriteLanRecord(const LanRecord& record) {
    std::vector<uint8_t> bytes;
    AppendLanInt(bytes, static_cast<int32_t>(record.kind));
    AppendLanInt(bytes, record.count);
    AppendLanText(bytes, std::string_view(record.name).substr(0, nameSize - 1));
    bytes.resize(recordHeader);
    bytes.insert(bytes.end(), record.data.begin(), record.data.end());
    return bytes;
}

std::optional<LanRecord> ReadLanRecord(std::span<const uint8_t> bytes) {
    if (bytes.size() < recordHeader) {
        return std::nullopt;
    }
    const std::span<const uint8_t> data = bytes.subspan(recordHeader);
    return LanRecord{.kind = static_cast<LanKind>(*LanIntAt(bytes, 0)),
                     .count = *LanIntAt(bytes, 4),
                     .name = LanTextAt(bytes.subspan(8, nameSize), 0),
                     .data = {data.begin(), data.begin() + static_cast<ptrdiff_t>(std::min(
                                                               data.size(), lanPieceSize))}};
}

void TakeLanData(LanInbox& inbox, std::span<const uint8_t> data, const LanSender& sender) {
    std::optional<LanRecord> record = ReadLanRecord(data);
    if (!record) {
        return;
    }
    if (record->kind == LanKind::LargeStart) {
        StartLargeBlock(inbox, sender, record->count);
    } else if (record->kind == LanKind::LargePiece) {
        AddLargePiece(inbox, sender, *record);
    } else {
        inbox.recordBytes += SizeOf(*record);
        inbox.records.push_back(std::move(*record));
        while (inbox.recordBytes > mostRecordBytes) {
            inbox.recordBytes -= SizeOf(inbox.records.front());
            inbox.records.pop_front();
        }
    }
}

std::optional<size_t> TakeLanBlock(LanInbox& inbox) {
    if (inbox.blocks.empty()) {
        return std::nullopt;
    }
    inbox.largeBuffer = std::move(inbox.blocks.front().bytes);
    inbox.blocks.pop_front();
    return inbox.largeBuffer.size();
}

std::optional<LanRecord> TakeLanRecord(LanInbox& inbox, LanKind kind, std::string_view name) {
    const auto found = std::ranges::find_if(inbox.records, [&](const LanRecord& record) {
        return record.kind == kind && record.name == name;
    });
    if (found == inbox.records.end()) {
        return std::nullopt;
    }
    LanRecord record = std::move(*found);
    inbox.recordBytes -= SizeOf(record);
    inbox.records.erase(found);
    return record;
}
