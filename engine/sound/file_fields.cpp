#include "engine/sound/file_fields.h"

#include <algorithm>

void SeekTo(MemoryReadStream& stream, size_t position) {
    stream.failed |= position > stream.data.size();
    stream.position = std::min(position, stream.data.size());
}

std::string ReadTextField(MemoryReadStream& stream, size_t fieldSize) {
    const uint8_t* start = stream.data.begin() + stream.position;
    SkipBytes(stream, fieldSize);
    return {start, std::find(start, stream.data.begin() + stream.position, 0)};
}

bool HasTextAt(const SharedBytes& data, size_t position, std::string_view text) {
    return position + text.size() <= data.size() &&
           std::equal(text.begin(), text.end(), data.begin() + position);
}

bool CheckCount(int64_t count, int lowest, int highest, std::string_view things,
                std::string& reason) {
    if (count >= lowest && count <= highest) {
        return true;
    }
    reason = "has " + std::to_string(count) + " " + std::string(things) + ", where " +
             std::to_string(lowest) + " to " + std::to_string(highest) + " can be";
    return false;
}
