#include "engine/scriptapi/files/machine_state.h"

#include <algorithm>

#include "engine/io/packing.h"

namespace {

constexpr size_t nameBytes = 128;
constexpr std::array<uint8_t, 2> zlibHeader = {0x78, 0x01};

bool IsPacked(ScriptKind kind, StateForm form) {
    return form == StateForm::Packed && kind != ScriptKind::Int && kind != ScriptKind::Float;
}

bool ReadData(MemoryReadStream& stream, size_t size, bool isPacked, std::vector<uint8_t>& data) {
    if (!isPacked) {
        data = ReadBytesAlloc(stream, size);
        return true;
    }
    constexpr size_t bestRatio = 1032; // that deflate can reach
    const std::vector<uint8_t> packed =
        ReadBytesAlloc(stream, static_cast<uint32_t>(ReadInt32(stream)));
    if (size > packed.size() * bestRatio) {
        return false;
    }
    data.resize(size);
    return UnpackZlibStream(packed, data);
}

} // namespace

std::vector<uint8_t> WriteMachineState(std::span<const StoredVariable> variables, StateForm form) {
    MemoryWriteStream stream;
    WriteInt32(stream, std::ssize(variables));
    for (const StoredVariable& variable : variables) {
        std::array<uint8_t, nameBytes> name = {};
        std::copy_n(variable.name.begin(), std::min(variable.name.size(), nameBytes - 1),
                    name.begin());
        WriteBytes(stream, name);
        if (variable.data.empty()) {
            WriteInt32(stream, -1);
            continue;
        }
        WriteInt32(stream, static_cast<int>(variable.kind));
        WriteInt32(stream, std::ssize(variable.data));
        if (IsPacked(variable.kind, form)) {
            const std::vector<uint8_t> packed = PackZlibStream(variable.data);
            WriteInt32(stream, std::ssize(packed));
            WriteBytes(stream, packed);
        } else {
            WriteBytes(stream, variable.data);
        }
    }
    return std::move(stream.bytes);
}

size_t PlainStateSize(std::span<const StoredVariable> variables) {
    size_t size = 4;
    for (const StoredVariable& variable : variables) {
        size += nameBytes + (variable.data.empty() ? 4 : 8 + variable.data.size());
    }
    return size;
}

std::optional<std::vector<StoredVariable>> ReadMachineState(MemoryReadStream& stream,
                                                            StateForm form) {
    std::vector<StoredVariable> variables;
    stream.failed = false;
    for (int left = ReadInt32(stream); left > 0 && !stream.failed; left--) {
        const std::vector<uint8_t> name = ReadBytesAlloc(stream, nameBytes);
        const int kind = ReadInt32(stream);
        const int size = kind >= 0 ? ReadInt32(stream) : 0;
        if (size < 1) {
            continue;
        }
        StoredVariable& variable = variables.emplace_back();
        variable.name.assign(name.begin(), std::ranges::find(name, 0));
        variable.kind = static_cast<ScriptKind>(std::min(kind, UINT8_MAX));
        if (!ReadData(stream, static_cast<size_t>(size), IsPacked(variable.kind, form),
                      variable.data)) {
            return std::nullopt;
        }
    }
    return stream.failed ? std::nullopt : std::optional(std::move(variables));
}

std::vector<uint8_t> PackZlibStream(std::span<const uint8_t> bytes) {
    std::vector<uint8_t> packed(zlibHeader.begin(), zlibHeader.end());
    AppendPacked(packed, bytes, PackEffort::Fast);
    return packed;
}

bool UnpackZlibStream(std::span<const uint8_t> packed, std::span<uint8_t> target) {
    const std::optional<size_t> size = packed.size() > zlibHeader.size()
                                           ? Unpack(packed.subspan(zlibHeader.size()), target)
                                           : std::nullopt;
    std::ranges::fill(target.subspan(size.value_or(0)), 0);
    return size.has_value();
}
