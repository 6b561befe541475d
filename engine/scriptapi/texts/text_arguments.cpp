#include "engine/scriptapi/texts/text_arguments.h"

std::string_view TextBuffer::TextAt(int64_t offset) const {
    if (offset < 0 || offset >= bytes.size) {
        return {};
    }
    const char* start = bytes.data + offset;
    return {start, strnlen(start, static_cast<size_t>(bytes.size - offset))};
}

void TextBuffer::WriteAt(int64_t offset, std::string_view text) const {
    if (!bytes.writable || offset < 0 || offset >= bytes.size) {
        return;
    }
    const std::span room(bytes.data + offset, static_cast<size_t>(bytes.size - offset));
    room[CopyAtMost(room, text, room.size() - 1)] = 0;
}

void TextBuffer::WriteElement(int64_t number, int size, std::string_view text) const {
    // Elements of one character hold no zero: together they are one text.
    WriteAt(number * size, size > 1 ? text.substr(0, static_cast<size_t>(size - 1)) : text);
}

int TextBuffer::ElementsWithin(int count, int size) const {
    // Without a size all elements are the first one.
    const int within = size > 0 ? static_cast<int>((int64_t{bytes.size} + size - 1) / size) : 1;
    return std::min(count, within);
}

TextBuffer GivenText(const ScriptCall& call, int argument) {
    return {call.Bytes(argument)};
}

TextBuffer TextByName(const ScriptCall& call, int argument) {
    const ScriptValue value = NamedVariable(call, argument);
    if (value.kind != ScriptKind::String) {
        return {.exists = value.kind != ScriptKind::None, .isText = false};
    }
    const std::span<uint8_t> bytes = BytesOf(call, value);
    return {{reinterpret_cast<char*>(bytes.data()), static_cast<int32_t>(bytes.size()), true}};
}
