#include "engine/io/shared_bytes.h"

#include <algorithm>
#include <atomic>
#include <cassert>
#include <new>

#include "platform/files/file_streams.h"
#include "platform/jobs/jobs.h"

SharedBytes::SharedBytes(std::vector<uint8_t> bytes) : count(bytes.size()) {
    const auto owner = std::make_shared<std::vector<uint8_t>>(std::move(bytes));
    first = {owner, owner->data()};
}

SharedBytes::SharedBytes(std::shared_ptr<const uint8_t[]> bytes, size_t byteCount)
    : first(std::move(bytes)), count(byteCount) {}

bool SharedBytes::operator==(const SharedBytes& other) const {
    return count == other.count && (first == other.first || std::ranges::equal(*this, other));
}

SharedBytes SharedBytes::Part(size_t start, size_t byteCount) const {
    assert(start <= count && byteCount <= count - start);
    return SharedBytes(std::shared_ptr<const uint8_t[]>(first, data() + start), byteCount);
}

std::optional<SharedBytes> ReadLargeFile(std::string_view path) {
    constexpr size_t pieceSize = 2 << 20; // a large page, so that no two threads wait for one
    const FileReader file(path);
    if (!file.IsOpen()) {
        return std::nullopt;
    }
    const auto size = static_cast<size_t>(file.Size());
    if (size <= pieceSize) {
        std::optional<std::vector<uint8_t>> bytes = ReadWholeFile(path);
        return bytes ? std::optional<SharedBytes>(std::move(*bytes)) : std::nullopt;
    }
    // No vector: filling it with zeros on one thread would take longer than the reading.
    std::unique_ptr<uint8_t[]> bytes;
    try {
        bytes = std::make_unique_for_overwrite<uint8_t[]>(size);
    } catch (const std::bad_alloc&) {
        return std::nullopt;
    }
    std::atomic<bool> failed = false;
    ParallelFor(static_cast<int>((size + pieceSize - 1) / pieceSize), 1, [&](int piece, int) {
        const size_t start = piece * pieceSize;
        if (!failed && !file.ReadAt(static_cast<int64_t>(start), &bytes[start],
                                    std::min(pieceSize, size - start))) {
            failed = true;
        }
    });
    if (failed) {
        return std::nullopt;
    }
    return SharedBytes(std::move(bytes), size);
}
