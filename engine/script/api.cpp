#include "engine/script/api.h"

#include <cassert>
#include <cstdio>
#include <cstdlib>

#include "engine/script/call.h"
#include "engine/script/compiler.h"
#include "engine/script/gate.h"
#include "engine/script/parser.h"

namespace {

int32_t ReturnOneHandler(ScriptCall&) {
    return 1;
}

int32_t ReturnZeroHandler(ScriptCall&) {
    return 0;
}

int32_t MissingHandler(ScriptCall& call) {
    return call.Fail(call.function.name + " is not available.", 0);
}

float MissingFloatHandler(ScriptCall& call) {
    return static_cast<float>(MissingHandler(call));
}

constexpr bool constant = true;
constexpr bool live = false;

constexpr ScriptNameEntry gameNames[] = {
#include "engine/script/game_api_names.inc"
};

// Whose handler a function has: its own, a trivial one, or that of a position in the table.
constexpr int own = 0, one = -1, zero = -2;
constexpr int firstPosition = 201;

struct GameFunction {
    std::string_view signature;
    ScriptCallMode callMode;
    int handler;
};

constexpr GameFunction gameFunctions[] = {
#include "engine/script/game_api_functions.inc"
};

void AddFunction(ScriptApi& api, const ScriptApiEntry& entry) {
    ScriptFunction& function = api.functions.emplace_back();
    const size_t parenthesis = entry.signature.find('(');
    const size_t name = entry.signature.find_last_of(" *", parenthesis) + 1;
    function.name = entry.signature.substr(name, parenthesis - name);
    function.signature = entry.signature;
    function.callMode = entry.callMode;
    function.intHandler = entry.intHandler;
    function.floatHandler = entry.floatHandler;
    if (entry.callMode == ScriptCallMode::Float && function.floatHandler == nullptr) {
        function.floatHandler = MissingFloatHandler;
    } else if (entry.callMode != ScriptCallMode::Float && function.intHandler == nullptr) {
        function.intHandler = MissingHandler;
    }

    const std::string_view list = entry.signature.substr(parenthesis + 1);
    if (list == "...)") {
        function.isVariadic = true;
    } else {
        ScriptCompiler compiler;
        ScriptSourceStream stream;
        ScriptTextToStream(compiler, stream, list);
        size_t position = 0;
        auto parameters = ParseParameterList(stream.source->tokens, position, BuiltInStructs());
        assert(parameters.has_value());
        function.parameters = std::move(*parameters);
    }

    const int index = static_cast<int>(api.functions.size()) - 1;
    api.handlerOwners.push_back(index);
    api.nextOfSameName.push_back(-1);
    const auto [first, isNew] = api.functionIndices.try_emplace(function.name, index);
    if (!isNew) {
        int last = first->second;
        while (api.nextOfSameName[last] >= 0) {
            last = api.nextOfSameName[last];
        }
        api.nextOfSameName[last] = index;
    }
}

// The function with the name and number of parameters, or with the whole signature, which is new
// then. -1: there is none.
int FindHandledFunction(ScriptApi& api, const ScriptHandler& handler) {
    const size_t parenthesis = handler.name.find('(');
    const bool isSignature = parenthesis != std::string_view::npos;
    const size_t start = isSignature ? handler.name.find_last_of(" *", parenthesis) + 1 : 0;
    const auto found = api.functionIndices.find(handler.name.substr(start, parenthesis - start));
    const auto fits = [&](const ScriptFunction& function) {
        return isSignature ? function.signature == handler.name
                           : handler.parameters < 0 ||
                                 std::ssize(function.parameters) == handler.parameters;
    };
    for (int index = found == api.functionIndices.end() ? -1 : found->second; index >= 0;
         index = api.nextOfSameName[index]) {
        if (fits(api.functions[index])) {
            return index;
        }
    }
    if (!isSignature) {
        return -1;
    }
    AddFunction(api, {handler.name, handler.floatHandler != nullptr ? ScriptCallMode::Float
                                                                    : ScriptCallMode::Int});
    return static_cast<int>(api.functions.size()) - 1;
}

[[noreturn]] void RefuseHandler(const ScriptHandler& handler, const char* reason) {
    std::fprintf(stderr, "The handler of %s can't be bound: %s.\n",
                 std::string(handler.name).c_str(), reason);
    std::abort();
}

} // namespace

void AddScriptNames(ScriptApi& api, std::span<const ScriptNameEntry> names) {
    for (const ScriptNameEntry& entry : names) {
        api.nameIndices.try_emplace(entry.name, static_cast<int>(api.names.size()));
        api.names.push_back(entry);
    }
}

void AddScriptFunctions(ScriptApi& api, std::span<const ScriptApiEntry> entries) {
    for (const ScriptApiEntry& entry : entries) {
        AddFunction(api, entry);
    }
}

ScriptApi MakeGameScriptApi() {
    ScriptApi api;
    AddScriptNames(api, gameNames);
    for (const GameFunction& function : gameFunctions) {
        AddFunction(api, {function.signature, function.callMode});
        if (function.handler == one || function.handler == zero) {
            api.functions.back().intHandler =
                function.handler == one ? ReturnOneHandler : ReturnZeroHandler;
        } else if (function.handler != own) {
            api.handlerOwners.back() = api.handlerOwners[function.handler - firstPosition];
        }
    }
    return api;
}

void BindScriptHandlers(ScriptApi& api, std::span<const ScriptHandler> handlers, Gate gate) {
    for (const ScriptHandler& handler : handlers) {
        const int index = FindHandledFunction(api, handler);
        if (index < 0) {
            RefuseHandler(handler, "the table has no such function");
        }
        ScriptFunction& function = api.functions[api.handlerOwners[index]];
        const bool isFloat = function.callMode == ScriptCallMode::Float;
        if (isFloat != (handler.floatHandler != nullptr)) {
            RefuseHandler(handler, isFloat ? "it must return float" : "it must return int32_t");
        }
        function.gatedIntHandler = handler.intHandler;
        function.gatedFloatHandler = handler.floatHandler;
        function.intHandler = isFloat ? nullptr : IntGate(handler.gate.value_or(gate));
        function.floatHandler = isFloat ? FloatGate(handler.gate.value_or(gate)) : nullptr;
    }
    for (size_t i = 0; i < api.functions.size(); i++) {
        if (const auto owner = static_cast<size_t>(api.handlerOwners[i]); owner != i) {
            api.functions[i].intHandler = api.functions[owner].intHandler;
            api.functions[i].floatHandler = api.functions[owner].floatHandler;
            api.functions[i].gatedIntHandler = api.functions[owner].gatedIntHandler;
            api.functions[i].gatedFloatHandler = api.functions[owner].gatedFloatHandler;
        }
    }
}

void InitScriptNames(ScriptNames& names, const ScriptApi& api) {
    names.api = &api;
    names.values.assign(api.names.size(), ScriptCell{});
    names.places.clear();
    for (size_t i = 0; i < api.names.size(); i++) {
        const ScriptNameEntry& entry = api.names[i];
        ScriptCell& cell = names.values[i];
        if (entry.kind == ScriptKind::Float) {
            cell.f = static_cast<float>(entry.value);
        } else {
            cell.i = static_cast<int32_t>(entry.value);
        }
        names.places.push_back(&cell);
    }
    // Two names each for one variable.
    for (const auto& [name, other] :
         {std::pair{"FXYZ", "NURB"}, std::pair{"WATERBUMP", "MULTIPLE"}}) {
        const auto found = api.nameIndices.find(name);
        if (found != api.nameIndices.end() && api.nameIndices.contains(other)) {
            names.places[found->second] = names.places[api.nameIndices.at(other)];
        }
    }
}

int32_t& NamedInt(ScriptNames& names, std::string_view name) {
    return *static_cast<int32_t*>(names.places[names.api->nameIndices.at(name)]);
}

float& NamedFloat(ScriptNames& names, std::string_view name) {
    return *static_cast<float*>(names.places[names.api->nameIndices.at(name)]);
}

void BindScriptName(ScriptNames& names, std::string_view name, int32_t& variable) {
    names.places[names.api->nameIndices.at(name)] = &variable;
}

void RestoreScriptConstants(ScriptNames& names) {
    for (size_t i = 0; i < names.values.size(); i++) {
        const ScriptNameEntry& entry = names.api->names[i];
        if (!entry.isConstant) {
            continue;
        }
        if (entry.kind == ScriptKind::Float) {
            *static_cast<float*>(names.places[i]) = static_cast<float>(entry.value);
        } else {
            *static_cast<int32_t*>(names.places[i]) = static_cast<int32_t>(entry.value);
        }
    }
}
