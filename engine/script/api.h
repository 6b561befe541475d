#pragma once

// The tables through which scripts see the engine: named variables, and functions with their
// handlers. A table is built once and shared by all programs that use it.

#include <deque>
#include <optional>
#include <span>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "engine/script/program.h"

struct ScriptNameEntry {
    std::string_view name;
    ScriptKind kind = ScriptKind::Int; // or Float
    double value = 0;                  // at the start
    bool isConstant = true;            // only scripts ever write it
};

// A signature like "int setZoom(float zoom)" with its handler, which may be bound later.
struct ScriptApiEntry {
    constexpr ScriptApiEntry(std::string_view signature, ScriptIntHandler handler)
        : signature(signature), intHandler(handler) {}
    constexpr ScriptApiEntry(std::string_view signature, ScriptFloatHandler handler)
        : signature(signature), callMode(ScriptCallMode::Float), floatHandler(handler) {}
    constexpr ScriptApiEntry(std::string_view signature, ScriptCallMode mode)
        : signature(signature), callMode(mode) {}

    std::string_view signature;
    ScriptCallMode callMode = ScriptCallMode::Int;
    ScriptIntHandler intHandler = nullptr;
    ScriptFloatHandler floatHandler = nullptr;
};

// The texts of the entries must outlive the table.
struct ScriptApi {
    std::vector<ScriptNameEntry> names;
    std::unordered_map<std::string_view, int> nameIndices; // the first of each name

    std::deque<ScriptFunction> functions;
    std::vector<int> nextOfSameName; // for each function; -1: none
    std::vector<int> handlerOwners;  // for each function: the first one with the same handler
    std::unordered_map<std::string_view, int> functionIndices;
};

void AddScriptNames(ScriptApi& api, std::span<const ScriptNameEntry> names);
void AddScriptFunctions(ScriptApi& api, std::span<const ScriptApiEntry> entries);

// The table of game scripts, without handlers. Calling a function that has none is a script error
// which names it.
ScriptApi MakeGameScriptApi();

// What a handler needs when scripts run on several threads; see gate.h.
enum class Gate : uint8_t {
    Free,   // nothing: it touches only its arguments
    Locked, // the session for itself
    Device, // the same, on the interface thread: it uses the render device or the window
};

struct ScriptHandler {
    constexpr ScriptHandler(std::string_view name, ScriptIntHandler handler, int parameters = -1,
                            std::optional<Gate> gate = {})
        : name(name), parameters(parameters), gate(gate), intHandler(handler) {}
    constexpr ScriptHandler(std::string_view name, ScriptFloatHandler handler, int parameters = -1,
                            std::optional<Gate> gate = {})
        : name(name), parameters(parameters), gate(gate), floatHandler(handler) {}
    constexpr ScriptHandler(std::string_view name, ScriptIntHandler handler, Gate gate)
        : ScriptHandler(name, handler, -1, gate) {}
    constexpr ScriptHandler(std::string_view name, ScriptFloatHandler handler, Gate gate)
        : ScriptHandler(name, handler, -1, gate) {}

    std::string_view name;    // a whole signature, like "int zoomIn(float steps)", declares it
    int parameters = -1;      // tells functions of one name apart; -1: the first one
    std::optional<Gate> gate; // no value: that of its table
    ScriptIntHandler intHandler = nullptr;
    ScriptFloatHandler floatHandler = nullptr;
};

// Also binds the other names of the same functions. A name that the table doesn't have, or a
// handler with the wrong result, is our own mistake: the program names it and ends.
void BindScriptHandlers(ScriptApi& api, std::span<const ScriptHandler> handlers,
                        Gate gate = Gate::Locked);

// The memory behind a table's named variables. Programs are bound to it when they are linked, so it
// outlives them and never moves.
struct ScriptNames {
    const ScriptApi* api = nullptr;
    std::vector<ScriptCell> values;
    std::vector<void*> places; // of each name: in the values, or elsewhere in the engine
};

void InitScriptNames(ScriptNames& names, const ScriptApi& api);

// The variable of that name, which exists.
int32_t& NamedInt(ScriptNames& names, std::string_view name);
float& NamedFloat(ScriptNames& names, std::string_view name);

// Scripts that use the name read and write this variable from the next link on.
void BindScriptName(ScriptNames& names, std::string_view name, int32_t& variable);

// Undoes what a game wrote to constants.
void RestoreScriptConstants(ScriptNames& names);
