#include "engine/runtime/lan/lan_inbox.h"

#include <algorithm>

#include "engine/runtime/lan/lan_frames.h"

namespace {

constexpr size_t nameSize = 16, recordHeader = 8 + nameSize;
constexpr size_t mostRecordBytes = 64 << 20;

size_t SizeOf(const LanRecord& record) {
    return sizeof record + record.name.size() + record.data.size();
}

void StartLargeBlock(LanInbox& inbox, int32_t size) {
    inbox.arriving.clear();
    inbox.largeSize.reset();
    if (size >= 0 && static_cast<size_t>(size) <= largestLanBlock) {
        inbox.largeSize = size;
    }
}

void AddLargePiece(LanInbox& inbox, const LanRecord& piece) {
    const auto count = static_cast<size_t>(std::max(piece.count, 0));
    if (!inbox.largeSize || count > piece.data.size() ||
        count > *inbox.largeSize - inbox.arriving.size()) {
        return;
    }
    inbox.arriving.insert(inbox.arriving.end(), piece.data.begin(),
                          piece.data.begin() + static_cast<ptrdiff_t>(count));
    if (count < lanPieceSize) {
        if (inbox.arriving.size() == *inbox.largeSize) {
            inbox.largeBuffer = std::move(inbox.arriving);
            inbox.hasNewBlock = true;
        }
        inbox.arriving.clear();
        inbox.largeSize.reset();
    }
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

void TakeLanData(LanInbox& inbox, std::span<const uint8_t> data) {
    std::optional<LanRecord> record = ReadLanRecord(data);
    if (!record) {
        return;
    }
    if (record->kind == LanKind::LargeStart) {
        StartLargeBlock(inbox, record->count);
    } else if (record->kind == LanKind::LargePiece) {
        AddLargePiece(inbox, *record);
    } else {
        inbox.recordBytes += SizeOf(*record);
        inbox.records.push_back(std::move(*record));
        while (inbox.recordBytes > mostRecordBytes) {
            inbox.recordBytes -= SizeOf(inbox.records.front());
            inbox.records.pop_front();
        }
    }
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
