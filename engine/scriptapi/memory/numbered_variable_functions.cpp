// Filling and copying variables that a script names by their numbers.

#include <type_traits>
#include <variant>

#include "engine/script/arithmetic.h"
#include "engine/scriptapi/arguments/variable_arguments.h"
#include "engine/scriptapi/memory/element_runs.h"

namespace {

constexpr std::string_view unknownVariable = "Error access unknown variable.";
constexpr std::string_view withoutData = "Error definition variable.";

enum class Owner { Function, Program };

// Of a string, its bytes.
using Elements = std::variant<std::span<int8_t>, std::span<int32_t>, std::span<float>>;

template <class To, class From>
To Converted(From value) {
    if constexpr (std::is_integral_v<To> && std::is_floating_point_v<From>) {
        return static_cast<To>(ToScriptInt(value));
    } else {
        return static_cast<To>(value);
    }
}

template <class T>
T NumberArgument(const ScriptCall& call, int argument) {
    if constexpr (std::is_integral_v<T>) {
        return call.Int(argument);
    } else {
        return call.Float(argument);
    }
}

// ---- Arrays of one kind

// From the offset in the next argument on. No value: an error was reported.
template <class T, Owner owner>
std::optional<std::span<T>> FindArray(const ScriptCall& call, int argument) {
    const int number = call.Int(argument);
    const std::optional<ScriptValue> value =
        owner == Owner::Program ? call.GlobalVariable(number) : call.LocalVariable(number);
    if (!value) {
        call.Fail(number >= 0 && number < maximumVariables ? withoutData : unknownVariable);
        return std::nullopt;
    }
    std::span<T> elements;
    if constexpr (std::is_integral_v<T>) {
        elements = value->Ints();
    } else {
        elements = FloatsOf(call, *value);
    }
    if (elements.empty() || IsFrameScalar(value->kind)) {
        call.Fail(withoutData);
        return std::nullopt;
    }
    return RunOf(elements, call.Int(argument + 1));
}

template <class T, Owner owner>
int32_t FillArray(ScriptCall& call) {
    const auto target = FindArray<T, owner>(call, 0);
    if (!target) {
        return -1;
    }
    std::ranges::fill(RunOf(*target, 0, call.Int(3)), NumberArgument<T>(call, 2));
    return 0;
}

template <class T, Owner owner>
int32_t CopyArray(ScriptCall& call) {
    const auto target = FindArray<T, owner>(call, 0), source = FindArray<T, owner>(call, 2);
    if (!target || !source) {
        return -1;
    }
    CopyAtMost(*target, *source, ByteCount(call.Int(4)));
    return 0;
}

// ---- Any kind, converted

// The same. Single numbers have no offset.
std::optional<Elements> FindElements(const ScriptCall& call, int argument) {
    const ScriptValue value = NumberedVariable(call, argument);
    const int offset = IsFrameScalar(value.kind) ? 0 : call.Int(argument + 1);
    const std::span<uint8_t> bytes = BytesOf(call, value);
    if (value.kind == ScriptKind::None || value.kind == ScriptKind::Structure) {
        call.Fail(unknownVariable);
    } else if (bytes.empty()) {
        call.Fail(withoutData);
    } else if (value.kind == ScriptKind::String) {
        return RunOf(std::span(reinterpret_cast<int8_t*>(bytes.data()), bytes.size()), offset);
    } else if (!value.Ints().empty()) {
        return RunOf(value.Ints(), offset);
    } else {
        return RunOf(value.Floats(), offset);
    }
    return std::nullopt;
}

template <class Number>
int32_t FillAnyKind(ScriptCall& call) {
    const std::optional<Elements> target = FindElements(call, 0);
    if (!target) {
        return -1;
    }
    const int count = IsFrameScalar(NumberedVariable(call, 0).kind) ? 1 : call.Int(3);
    std::visit(
        [&]<class T>(std::span<T> elements) {
            std::ranges::fill(RunOf(elements, 0, count),
                              Converted<T>(NumberArgument<Number>(call, 2)));
        },
        *target);
    return 0;
}

template <class To, class From>
void CopyConverted(std::span<To> target, std::span<From> source, size_t count) {
    if constexpr (std::is_same_v<To, From>) {
        CopyAtMost(target, source, count);
    } else {
        count = std::min({count, target.size(), source.size()});
        std::ranges::transform(source.first(count), target.begin(), Converted<To, From>);
    }
}

int32_t CopyAnyKind(ScriptCall& call) {
    const std::optional<Elements> target = FindElements(call, 0), source = FindElements(call, 2);
    if (!target || !source) {
        return -1;
    }
    std::visit([&](auto to, auto from) { CopyConverted(to, from, ByteCount(call.Int(4))); },
               *target, *source);
    return 0;
}

constexpr ScriptHandler handlers[] = {
    {"setMemi", FillArray<int32_t, Owner::Function>},
    {"setMemf", FillArray<float, Owner::Function>},
    {"setgMemi", FillArray<int32_t, Owner::Program>},
    {"setgMemf", FillArray<float, Owner::Program>},
    {"copyMemi", CopyArray<int32_t, Owner::Function>},
    {"copyMemf", CopyArray<float, Owner::Function>},
    {"copygMemi", CopyArray<int32_t, Owner::Program>},
    {"copygMemf", CopyArray<float, Owner::Program>},
    {"setMemoryi", FillAnyKind<int32_t>},
    {"setMemoryf", FillAnyKind<float>},
    {"copyMemory", CopyAnyKind},
};

} // namespace

void BindMemoryNumberedVariableFunctions(Session& session) {
    BindHandlers(session, handlers);
}
