#include "engine/script/script_file.h"

#include "engine/io/delta_blocks.h"
#include "engine/io/memory_stream.h"
#include "platform/basics/utf8.h"
#include "platform/files/files.h"

namespace {

std::string DecodeText(std::span<const uint8_t> bytes) {
    return ToScriptText(
        WithoutUtf8Mark({reinterpret_cast<const char*>(bytes.data()), bytes.size()}));
}

} // namespace

// A packed file:
//
//   "zzz" or, with its even and odd bytes apart, "zzw" | 0 | u32 size | u32 packed size | bytes
std::optional<std::string> DecodeScriptFile(std::vector<uint8_t> bytes) {
    MemoryReadStream stream;
    stream.data = std::move(bytes);
    std::array<uint8_t, 4> magic = {};
    if (stream.data.size() >= magic.size()) {
        ReadBytes(stream, magic);
    }
    const bool isSplit = magic == std::array<uint8_t, 4>{'z', 'z', 'w', 0};
    if (!isSplit && magic != std::array<uint8_t, 4>{'z', 'z', 'z', 0}) {
        return DecodeText(stream.data);
    }
    CompressedBlock block;
    block.kind = isSplit ? Prefilter::HalvesDelta2 : Prefilter::None;
    block.size = ReadLittleEndian<4>(stream);
    block.data = ReadBytesAlloc(stream, ReadLittleEndian<4>(stream));
    if (stream.failed) {
        return std::nullopt;
    }
    const std::optional<std::vector<uint8_t>> text = InflateDeltaBlock(block);
    return text ? std::optional(DecodeText(*text)) : std::nullopt;
}

std::optional<std::string> ReadScriptFile(std::string_view path) {
    std::optional<std::vector<uint8_t>> file = ReadWholeFile(path);
    return file ? DecodeScriptFile(std::move(*file)) : std::nullopt;
}

ScriptCompiler MakeScriptCompiler(ScriptState& state, std::string_view folder) {
    ScriptCompiler compiler;
    compiler.api = &state.api;
    compiler.names = &state.names;
    compiler.debugMode = state.debugMode;
    compiler.readInclude =
        [folder = std::string(folder)](std::string_view name) -> std::optional<std::string> {
        const std::string path = ResolvePathInside(folder, name);
        return path.empty() ? std::nullopt : ReadScriptFile(path);
    };
    return compiler;
}
