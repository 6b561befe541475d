#pragma once

// The global variables of a script in stored form, as games save them.
//
//     i32 count | for each: 128 bytes name | i32 kind, or -1 and no more | i32 size | data
//
// Packed, the data of all but ints and floats is: i32 length | zlib stream.

#include "engine/io/memory_stream.h"
#include "engine/script/values.h"

struct StoredVariable {
    std::string name;
    ScriptKind kind = ScriptKind::None;
    std::vector<uint8_t> data; // empty: only its name is stored
};

enum class StateForm { Plain, Packed };

std::vector<uint8_t> WriteMachineState(std::span<const StoredVariable> variables, StateForm form);
size_t PlainStateSize(std::span<const StoredVariable> variables);

// Those that have data. No value: it is cut or damaged.
std::optional<std::vector<StoredVariable>> ReadMachineState(MemoryReadStream& stream,
                                                            StateForm form);

// Whole zlib streams. What doesn't unpack leaves zeros.
std::vector<uint8_t> PackZlibStream(std::span<const uint8_t> bytes);
[[nodiscard]] bool UnpackZlibStream(std::span<const uint8_t> packed, std::span<uint8_t> target);
