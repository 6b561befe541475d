#pragma once

// What the readers of sound and song files need beyond a memory stream's own reads.

#include <cstddef>
#include <optional>
#include <string>
#include <string_view>

#include "engine/io/memory_stream.h"

// Like a read, going past the end marks the stream as failed.
void SeekTo(MemoryReadStream& stream, size_t position);
inline void SkipBytes(MemoryReadStream& stream, size_t count) {
    SeekTo(stream, stream.position + count);
}

inline uint32_t ReadU32(MemoryReadStream& stream) {
    return ReadLittleEndian<4>(stream);
}

// Takes all of the field; the text ends at its first zero.
std::string ReadTextField(MemoryReadStream& stream, size_t fieldSize);

bool HasTextAt(const SharedBytes& data, size_t position, std::string_view text);

// For `return Refuse(reason, "...")`. A reason goes on from the file's name: "is cut short".
inline std::nullopt_t Refuse(std::string& reason, std::string text) {
    reason = std::move(text);
    return std::nullopt;
}

// False, with a reason, when the file has fewer or more of something than can be.
[[nodiscard]] bool CheckCount(int64_t count, int lowest, int highest, std::string_view things,
                              std::string& reason);
