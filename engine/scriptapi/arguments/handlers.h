#pragma once

// What every file of script functions includes. ARCHITECTURE.md tells how to add one.
//
// No argument becomes an index, a size or a path unchecked. The other headers of this folder do
// that for things of a scene, for variables and functions, and for files. All take the position of
// the argument. `Find...` reports the usual message and gives null; `...At` is silent.

#include <algorithm>
#include <cstdint>
#include <cstring>
#include <span>
#include <string_view>

#include "engine/game/thread_shares.h"
#include "engine/script/call.h"

struct GameHost;
struct RenderDevice;

// Rows that name no gate get this one.
void BindHandlers(Session& session, std::span<const ScriptHandler> handlers,
                  Gate gate = Gate::Locked);

template <class T>
T& RunShare(const ScriptCall& call) {
    return RunShare<T>(*call.session);
}
template <class T>
T& SessionShare(const ScriptCall& call) {
    return SessionShare<T>(*call.session);
}

GameHost& HostOf(const ScriptCall& call);
// For handlers behind Gate::Device. So is whatever makes or frees buffers and textures.
RenderDevice& DeviceOf(const ScriptCall& call);

// The handler of a function that does nothing but give this number.
template <int32_t number>
int32_t Answer(ScriptCall&) {
    return number;
}

// ---- Messages that several subjects share, for call.Fail

constexpr std::string_view notInitialized = "Parameters not initialized.";
constexpr std::string_view parametersInvalid = "Parameters Invalid.";
constexpr std::string_view invalidParameter = "Invalid parameter.";
constexpr std::string_view noSuchWorldObject = "Number of -World Objects- is overpassed.";
constexpr std::string_view noSuchAddedObject = "Number of -Additionnals- is overpassed.";

// ---- Numbers

// Three floats from this argument on.
inline Vec3 VectorFrom(const ScriptCall& call, int first) {
    return {call.Float(first), call.Float(first + 1), call.Float(first + 2)};
}

// Whether the argument is from 0 to count - 1. If not, it reports "Overbounds (...)".
[[nodiscard]] bool CheckIndex(const ScriptCall& call, int argument, int64_t count);

// The element of a vector, array or span that the argument numbers.
template <class Table>
auto* ElementAt(const ScriptCall& call, int argument, Table&& table) {
    const auto index = static_cast<size_t>(call.Int(argument));
    return index < std::size(table) ? &table[index] : nullptr;
}
template <class Table>
auto* FindElement(const ScriptCall& call, int argument, Table&& table) {
    return CheckIndex(call, argument, std::ssize(table)) ? &table[call.Int(argument)] : nullptr;
}

// The product of sizes from a script: 0 if one is negative, and never wrapped round.
size_t ByteCount(int64_t a, int64_t b = 1, int64_t c = 1);

// Copies as many of `count` elements as both sides have, and tells how many. They may overlap.
template <class Target, class Source>
size_t CopyAtMost(Target&& target, const Source& source, size_t count = SIZE_MAX) {
    static_assert(sizeof(*std::data(target)) == sizeof(*std::data(source)));
    count = std::min({count, std::size(target), std::size(source)});
    if (count > 0) {
        std::memmove(std::data(target), std::data(source), count * sizeof(*std::data(target)));
    }
    return count;
}
